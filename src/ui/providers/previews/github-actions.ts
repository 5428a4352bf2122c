import { parseGitHubIssueUrl } from '#common/providers/addresses/github-issue-url.ts'
import { parseItemLink } from '#common/providers/addresses/link-keys.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import type { ProviderIssueRow, ProviderPullRequestRow } from '#common/providers/rows.ts'
import { isValidWriteRepository } from '#common/providers/write-checks.ts'
import type { IssueDialogRequest, PullRequestManageRequest } from '../dialogs/dialog-requests.ts'
import { listUsableConnections, pickConnectionTokenId } from '../data/connections/connection-choice.ts'

type GitHub = Pick<ProviderSummary, 'connections' | 'readTokenId'> | undefined

/** The requests that an issue offers, for the dialog that carries them out. */
export function githubIssueActions(
  { providerId, issue, carried }: ProviderIssueRow,
  github: GitHub,
): Omit<IssueDialogRequest, 'opener'>[] {
  const { githubIssueNodeId: expectedNodeId, state, url } = issue
  const address = parseGitHubIssueUrl(url)
  const connections = github ? listUsableConnections(github) : []
  // What an earlier read has found may have changed since.
  if (providerId !== 'github' || carried || !address || !expectedNodeId || state === 'deleted') return []
  if (connections.length === 0) return []
  const { owner, repo, number } = address
  const request = {
    connectionId: pickConnectionTokenId(connections, github?.readTokenId),
    issue: { owner, repo, number, expectedNodeId },
  }
  const toggle = state === 'closed' ? ('reopen' as const) : ('close' as const)
  return [
    { action: toggle, ...request },
    { action: 'delete', ...request },
  ]
}

/** How a pull request is named in a write; nothing where it may not be changed from here. */
export function githubPullRequestManageTarget(
  { providerId, pullRequest, carried }: ProviderPullRequestRow,
  github: GitHub,
): PullRequestManageRequest['target'] | undefined {
  const { id: expectedNodeId, number, url } = pullRequest
  const { kind, owner = '', repo = '', identifier } = parseItemLink(url, 'github') ?? {}
  const connectionId = github?.readTokenId
  const isNamed = kind === 'pr' && identifier === String(number) && isValidWriteRepository({ owner, repo })
  // Without a node id, another pull request could have taken the number's place.
  if (providerId !== 'github' || carried || !connectionId || !isNamed || /^\d*$/.test(expectedNodeId)) return undefined
  if (URL.parse(url)?.hostname !== 'github.com') return undefined
  return { owner, repo, number, expectedNodeId, providerId: 'github', connectionId }
}
