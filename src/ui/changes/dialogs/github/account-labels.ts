/*
 * Selects the GitHub connections that can be used and gives accounts distinct labels. A label
 * starts from the name, host or domain and gets more detail only where it repeats.
 */
import { isSelfHostedProvider } from '#common/providers/provider-ids.ts'
import type { ProviderConnection, ProviderSummary } from '#common/providers/provider-summary.ts'

/** The connections with which the person can act on GitHub. */
export const githubConnections = (providers: readonly ProviderSummary[]): ProviderConnection[] =>
  providers
    .filter(({ id, connected }) => id === 'github' && connected)
    .flatMap(({ connections }) => connections.filter(({ status }) => status !== 'pending'))

type Account = Pick<ProviderConnection, 'tokenId' | 'accountName' | 'domain' | 'installation' | 'resourceName' | 'type'>

/** By token. Each says no more than it takes to tell the accounts apart, and no two are the same. */
export function accountLabels(
  providerId: ProviderSummary['id'],
  accounts: readonly Account[],
): ReadonlyMap<string, string> {
  // Eight characters tell most tokens apart but don't guarantee it, hence the numbering at the
  // end.
  const shortToken = ({ tokenId }: Account) => tokenId.slice(0, 8)
  let labels = accounts.map((account) => {
    const name = account.accountName?.trim()
    const host = isSelfHostedProvider(providerId) ? account.installation?.trim() : undefined
    if (name) return host ? `${name} (${host})` : name
    return host || account.domain?.trim() || shortToken(account)
  })
  // Counts before relabelling, so each account in a repeated group gets its detail, not just the
  // later ones. Labels and accounts are paired by index, so their order must stay the same.
  const tellApart = (detailOf: (account: Account) => string) => {
    const counts = Map.groupBy(labels, (label) => label)
    labels = labels.map((label, index) => {
      const detail = counts.get(label)!.length > 1 ? detailOf(accounts[index]!) : ''
      return detail ? `${label} (${detail})` : label
    })
  }
  tellApart(({ resourceName, type }) => [resourceName?.trim(), type?.trim()].filter(Boolean).join(', '))
  tellApart(shortToken)
  const taken = new Set<string>()
  return new Map(
    labels.map((label, index) => {
      // Two accounts "ada" whose tokens both start with "12345678" become "ada (12345678)" and
      // "ada (12345678) (2)".
      let unique = label
      for (let count = 2; taken.has(unique); count++) unique = `${label} (${count})`
      taken.add(unique)
      return [accounts[index]!.tokenId, unique]
    }),
  )
}
