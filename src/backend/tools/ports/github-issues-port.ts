/*
 * Lets a caller list GitHub connections and read or write issues through one of them, on GitHub's
 * own service or on an Enterprise Server. `connections` joins the provider list with the current
 * sign-in states. The other methods take an account, which names a connection and mostly a login
 * too, and pass it on to the issue writes. Throughout, the presence of `domain` decides which of
 * the two providers is meant.
 */
import { connectionBaseUrl } from '#common/providers/addresses/base-urls.ts'
import { normalizeDomain, parseDomain } from '#common/providers/addresses/hosts.ts'
import type { IssueWriteIdentity, IssueWriteInput } from '#common/providers/issue-writes.ts'
import type { WriteRepository } from '#common/providers/pull-request-writes.ts'
import type { ConnectionSignIn } from '#common/providers/read-health.ts'
import type { WriteTarget } from '#common/providers/write-requests.ts'
import { listProviders, type ConnectionAccess } from '#backend/providers/data/connections/access.ts'
import type { createIssueWrites } from '#backend/providers/data/writes/issue-writes.ts'

export interface GitHubConnectionRow {
  connectionId: string
  /**
   * Null when the account name is missing or blank. `GitHubAccount` requires a login, so such a
   * row cannot serve as an account as it stands.
   */
  login: string | null
  primary: boolean
  needsReconnect: boolean
  renewing: boolean
  /** The origin of an Enterprise Server; absent for GitHub's own service. */
  domain?: string
}

/**
 * The account as which a request goes to GitHub. The request is refused when the connection is signed in as somebody
 * else by then.
 */
export interface GitHubAccount {
  connectionId: string
  login: string
  domain?: string | undefined
}

/**
 * An Enterprise Server account that loses its `domain` on the way here would be addressed as one
 * of GitHub's own service, with the same connection id.
 */
const targetOf = ({ connectionId, login, domain }: GitHubAccount, { owner, repo }: WriteRepository): WriteTarget => ({
  providerId: domain ? 'githubEnterprise' : 'github',
  connectionId,
  expectedLogin: login,
  domain,
  owner,
  repo,
})

/** Whether an installation is the one that a call names. A bare host fits either scheme. */
const isAt = (origin: string, domain: string) =>
  domain.includes('://') ? parseDomain(domain)?.origin === origin : normalizeDomain(domain) === normalizeDomain(origin)

export function createGitHubIssueToolsPort({
  access,
  signIns,
  issueWrites,
}: {
  access: ConnectionAccess
  signIns: () => readonly ConnectionSignIn[]
  issueWrites: ReturnType<typeof createIssueWrites>
}) {
  const send = (account: GitHubAccount, input: IssueWriteInput) =>
    issueWrites.sendIssueWrite(targetOf(account, input), input)

  return {
    /** The connections to GitHub's own service, or with `domain` to that Enterprise Server. */
    async connections(domain?: string): Promise<GitHubConnectionRow[]> {
      const providerId = domain ? 'githubEnterprise' : 'github'
      // While signed out, the providers are not asked for and the result is an empty list.
      const providers = access.isSignedIn() ? await listProviders(access) : []
      const states = signIns().filter((signIn) => signIn.providerId === providerId)
      return (providers.find(({ id }) => id === providerId)?.connections ?? []).flatMap((connection) => {
        const { tokenId, status, accountName, primary, primaryForHost } = connection
        // A connection whose address gives no origin is dropped only when a domain was asked for,
        // as there is then nothing to compare with it.
        const origin = parseDomain(connectionBaseUrl(connection) ?? '')?.origin
        if (status === 'pending' || (domain && !(origin && isAt(origin, domain)))) return []
        // Either source can report a lost sign-in, so `needsReconnect` looks at both. Without a
        // matching sign-in, the listed status decides alone and `renewing` is false.
        const state = states.find((signIn) => signIn.tokenId === tokenId)?.state
        return {
          connectionId: tokenId,
          login: accountName?.trim() || null,
          primary: domain ? (primaryForHost ?? primary) : primary,
          needsReconnect: status === 'auth-failed' || state === 'refused',
          renewing: state === 'renewing',
          ...(domain && { domain: origin }),
        }
      })
    },
    connectionLogin: ({ connectionId, domain }: GitHubAccount) =>
      issueWrites.readGitHubConnectionLogin(connectionId, domain),
    readIssue: (account: GitHubAccount, issue: WriteRepository & { number: number }) =>
      issueWrites.readIssueForWrite({ ...targetOf(account, issue), number: issue.number }),
    // The target is spread after the issue, so the account's values win over fields of the same
    // name.
    resolveTarget: (account: GitHubAccount, issue: IssueWriteIdentity, intent?: 'delete') =>
      issueWrites.resolveIssueWriteTarget({ ...issue, ...targetOf(account, issue), intent }),
    // The type leaves out deletion, which has to go through `delete` and its `confirmed: true`.
    write: (account: GitHubAccount, input: Extract<IssueWriteInput, { action: 'create' | 'edit' | 'set-state' }>) =>
      send(account, input),
    delete: (account: GitHubAccount, issue: IssueWriteIdentity & { confirmed: true }) => {
      // Fields are picked singly, so `confirmed` is a demand on the caller's types and is not sent
      // along.
      const { owner, repo, number, expectedNodeId } = issue
      return send(account, { action: 'delete', owner, repo, number, expectedNodeId })
    },
  }
}

export type GitHubIssueToolsPort = ReturnType<typeof createGitHubIssueToolsPort>
