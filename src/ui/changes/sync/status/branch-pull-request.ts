import { useQuery } from '@tanstack/react-query'
import type { ProviderPullRequest, ProviderPullRequestRow } from '#common/providers/rows.ts'
import type { WorktreeCorrelations } from '#common/tasks/correlations.ts'
import type { PullRequestCreateRequest, PullRequestManageRequest } from '#ui/providers/dialogs/dialog-requests.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useConnectableByToken } from '#ui/providers/connect/use-connectable.ts'
import { findPullRequestConnection, useGitHubProvider } from '#ui/providers/data/connections/connection-choice.ts'
import { useProvidersQuery } from '#ui/work/hosts/providers-query.ts'
import { githubPullRequestManageTarget } from '#ui/providers/previews/github-actions.ts'
import { worktreeCorrelationsQuery } from '#ui/providers/data/link-correlations.ts'
import type { ChangesWorktree } from '#ui/changes/data/changes-worktree.ts'
import { useTargetRemote } from '#ui/work/git/hosted-repository.ts'
import { useBranchCommits } from '#ui/changes/data/scope-files.ts'
import { isOwnPullRequest } from './own-pull-requests.ts'

/** The open pull request of a branch, or what a new one begins with. */
export type BranchPullRequest =
  | {
      kind: 'none'
      /** Undefined before the person has connected GitHub. */
      connectionId: string | undefined
      branch: NonNullable<PullRequestCreateRequest['branch']>
    }
  | {
      kind: 'open'
      entry: ProviderPullRequestRow
      /** Absent where Orvane can only show it. */
      manage: Omit<PullRequestManageRequest, 'opener' | 'toMerge'> | undefined
      /** The host merges the pull request only once it has what its target has. */
      isBehind: boolean
      /** Nothing that its host has told of is in the way. */
      isMergeable: boolean
    }

const blocked: readonly ProviderPullRequest['mergeability'][] = ['conflicts', 'failing-checks', 'blocked-by-policy']

/** Null where the branch can have none, and until that is known. */
export function useBranchPullRequest(
  { repoId, worktreeId, path }: Pick<ChangesWorktree, 'repoId' | 'worktreeId' | 'path'>,
  taskId: string | null,
  upstream: string | null,
): BranchPullRequest | null {
  const { data, isSuccess } = useQuery(worktreeCorrelationsQuery(useBackendClient(), { repoId, worktreeId, taskId }))
  const github = useGitHubProvider()
  const start = usePullRequestStart(path, upstream)
  const open = data?.pullRequests.find((each) => isOwnPullRequest(each) && each.entry.pullRequest.state === 'open')
  if (!open) {
    // A host that hasn't answered may have one.
    const isKnown = isSuccess && !didHostsFail(data)
    return start && (isKnown || start.connectionId === undefined) ? { kind: 'none', ...start } : null
  }
  const { entry } = open
  const { draft, headSha, baseBranch, mergeability, mergeQueue } = entry.pullRequest
  const target = githubPullRequestManageTarget(entry, github)
  const manage =
    target && headSha && baseBranch
      ? { kind: 'manage' as const, target, visibleHeadSha: headSha, visibleBaseRef: baseBranch }
      : undefined
  const isWaiting = draft || mergeQueue?.status === 'queued' || blocked.includes(mergeability)
  return {
    kind: 'open',
    entry,
    manage,
    isBehind: mergeability === 'behind',
    isMergeable: manage !== undefined && !isWaiting,
  }
}

const didHostsFail = (correlations: WorktreeCorrelations | null | undefined): boolean =>
  correlations?.pullRequestCompleteness?.fetchFailed === true

/** Null where GitHub has no place for a pull request of the published branch. */
function usePullRequestStart(path: string, upstream: string | null) {
  const { isPending } = useProvidersQuery()
  const isConnectable = useConnectableByToken()
  const connectionId = findPullRequestConnection(useGitHubProvider())
  const { hosted, remote, branch } = useTargetRemote(path) ?? {}
  const { data: commits } = useBranchCommits(path)
  if (isPending || !(connectionId || isConnectable('github'))) return null
  if (hosted?.providerId !== 'github' || !branch || !upstream?.startsWith(`${remote}/`)) return null
  const headRef = upstream.slice(`${remote}/`.length)
  const repository = new URL(hosted.webUrl).pathname.slice(1)
  // The first one names the work. Merges only bring the branch up to date.
  const title = commits?.findLast(({ parents }) => parents.length < 2)?.subject ?? ''
  return headRef === branch ? null : { connectionId, branch: { repository, headRef, baseRef: branch, title } }
}
