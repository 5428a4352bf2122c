import type { WorktreeDeletionGuard } from '#common/git/deletion-guard.ts'
import { recordOf } from '#common/json/read.ts'
import type { RemoteBranchKeptReason } from '#common/tasks/cleanup.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { TaskParts } from '../service/task-parts.ts'
import type { CleanupTarget } from './cleanup-plan.ts'

/**
 * What happens to a branch on the remote. `not-published`: there is nothing to delete, and nothing to tell the person.
 */
export type RemoteBranchPlan =
  | { kind: 'delete'; remote: string; branch: string; expected: string }
  | { kind: 'skip'; reason: RemoteBranchKeptReason | 'not-published' }
  | { kind: 'failed'; message: string }

/**
 * Plans the deletion of a branch on the remote, as long as the local branch still has its upstream. It is deleted only
 * when both are at the same commit.
 */
export async function planRemoteBranchDeletion(
  { git, branches, pullRequests }: Pick<TaskParts, 'git' | 'branches' | 'pullRequests'>,
  { repoPath, repoId, base }: CleanupTarget,
  guard: WorktreeDeletionGuard,
): Promise<RemoteBranchPlan> {
  // A branch that merely tracks its base has no counts.
  if (guard.unpushed.kind !== 'counts' || !guard.headSha) return { kind: 'skip', reason: 'not-published' }
  try {
    const local = (await git.branchList(repoPath)).find(({ name, remote }) => !remote && name === guard.branch)
    const { upstreamRemote: remote, upstreamBranch: branch } = local ?? {}
    if (!local || !remote || !branch || local.upstreamMissing) return { kind: 'skip', reason: 'not-published' }
    // A worktree has a base when its branch was started with it.
    const isTaken = (await branches.wasTakenFromRemote(repoId, local.name, `${remote}/${branch}`)) ?? base === null
    if (isTaken) return { kind: 'skip', reason: 'not-from-here' }
    if (guard.openPullRequest) return { kind: 'skip', reason: 'open-pull-request' }
    if (guard.unpushed.aheadBy !== 0) return { kind: 'skip', reason: 'unpushed' }
    if (local.behind > 0) return { kind: 'skip', reason: 'remote-ahead' }
    // Deleting its branch would close an open pull request.
    if (guard.pullRequestsUnknown) return { kind: 'skip', reason: 'pull-requests-unknown' }
    // The local branch may go because this one has its commits. With both gone, they would be nowhere.
    const hasLanded =
      guard.mergedPullRequest !== undefined || (await branches.checkBranchLanded(repoId, local.name))?.landed === true
    if (!hasLanded) return { kind: 'skip', reason: 'not-landed' }
    // One that goes into the branch would be closed, too.
    const isTarget = await pullRequests.isMergeTarget(repoId, branch).catch(() => undefined)
    if (isTarget !== false) return { kind: 'skip', reason: isTarget ? 'open-pull-request' : 'pull-requests-unknown' }
    return { kind: 'delete', remote, branch, expected: guard.headSha }
  } catch (err) {
    return { kind: 'failed', message: errorMessage(err) }
  }
}

/** Deletes the branch as planned, and answers what to tell the person, or null. */
export async function reportRemoteBranchDeletion(
  branches: Pick<TaskParts['branches'], 'deleteRemoteBranch'>,
  repoId: string,
  plan: RemoteBranchPlan,
): Promise<{ reason: RemoteBranchKeptReason; message: string } | null> {
  if (plan.kind === 'failed') return { reason: 'error', message: plan.message }
  if (plan.kind === 'skip') return plan.reason === 'not-published' ? null : { reason: plan.reason, message: '' }
  try {
    await branches.deleteRemoteBranch(repoId, plan.branch, plan.remote, { expected: plan.expected })
    return null
  } catch (err) {
    if (recordOf(err)?.code === 'moved') return { reason: 'moved', message: '' }
    return { reason: 'error', message: errorMessage(err) }
  }
}
