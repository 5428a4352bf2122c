import { useQueryClient } from '@tanstack/react-query'
import type { ProviderConnection, ProviderSummary } from '#common/providers/provider-summary.ts'
import { isSelfHostedProvider } from '#common/providers/provider-ids.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useProvidersQuery } from '#ui/work/hosts/providers-query.ts'

/** Without those that are still being set up. */
export const listUsableConnections = ({ connections }: Pick<ProviderSummary, 'connections'>): ProviderConnection[] =>
  connections.filter(({ status }) => status !== 'pending')

const findGitHub = (providers: readonly ProviderSummary[] | undefined): ProviderSummary | undefined =>
  providers?.find(({ id, connected }) => id === 'github' && connected)

export const useGitHubProvider = (): ProviderSummary | undefined => findGitHub(useProvidersQuery().data)

/** For whoever goes on once the person has connected it. */
export function useReadGitHub(): () => ProviderSummary | undefined {
  const queryClient = useQueryClient()
  return () => findGitHub(queryClient.getQueryData(queryKeys.providers()))
}

/** The account that opens pull requests unless the person chooses another; nothing where none can. */
export function findPullRequestConnection(github: ProviderSummary | undefined): string | undefined {
  const { connections = [], readTokenId } = github ?? {}
  const usable = connections.filter(({ status = 'ok' }) => status === 'ok')
  const chosen = usable.find(({ tokenId }) => tokenId === readTokenId) ?? usable.find(({ primary }) => primary)
  return (chosen ?? usable[0])?.tokenId
}

/** The one to begin with: the wanted one, or the only one. Empty when the person has to choose. */
export function pickConnectionTokenId(connections: readonly ProviderConnection[], wanted: string | undefined): string {
  if (wanted) return connections.some(({ tokenId }) => tokenId === wanted) ? wanted : ''
  return connections.length === 1 ? connections[0]!.tokenId : ''
}

type Account = Pick<ProviderConnection, 'tokenId' | 'accountName' | 'domain' | 'installation' | 'resourceName' | 'type'>

const shortToken = ({ tokenId }: Account) => tokenId.slice(0, 8)

export function providerAccountLabel(account: Account, providerId: ProviderSummary['id']): string {
  const name = account.accountName?.trim()
  const host = isSelfHostedProvider(providerId) ? account.installation?.trim() : undefined
  if (name) return host ? `${name} (${host})` : name
  return host || account.domain?.trim() || shortToken(account)
}

/** One connection as the list of providers names it. One of Linear reads a single workspace, whatever its account. */
export function connectionCaption(t: Translator, account: Account, providerId: ProviderSummary['id']): string {
  const label = providerAccountLabel(account, providerId)
  if (providerId !== 'linear') return label
  const workspace = account.resourceName?.trim()
  if (!workspace) return `${label} (${t('settings.providers.linearWorkspaceUnavailable')})`
  return account.accountName?.trim()
    ? t('settings.providers.linearWorkspaceForAccount', { workspace, account: label })
    : t('settings.providers.linearWorkspace', { workspace })
}

/**
 * Names the account of each token. A name says no more than it takes to tell the accounts apart, and no two are the
 * same.
 */
export function distinctProviderAccountLabels(
  accounts: readonly Account[],
  providerId: ProviderSummary['id'],
): ReadonlyMap<string, string> {
  let labels = accounts.map((account) => providerAccountLabel(account, providerId))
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
      let unique = label
      for (let count = 2; taken.has(unique); count++) unique = `${label} (${count})`
      taken.add(unique)
      return [accounts[index]!.tokenId, unique]
    }),
  )
}
