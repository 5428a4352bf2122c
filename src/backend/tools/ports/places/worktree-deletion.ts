/*
 * Reads what deleting a worktree would cost, and carries out the deletion. The two methods are
 * separate steps: the read changes no worktree and gives a caller the facts to ask about, and the
 * deletion then runs the task cleanup on that one worktree. A deletion that doesn't happen is
 * returned as kept with a reason, not thrown.
 */
import type { WorktreeDeletionGuard } from '#common/git/deletion-guard.ts'
import { summarizeWorktreeRemovalImpact, type WorktreeRemovalImpact } from '#common/tasks/removal-impact.ts'
import type { ArchiveOptions } from '#common/tasks/cleanup.ts'
import { isFolder } from '#backend/foundation/files/is-folder.ts'
import type { GitLibrary } from '#backend/repos/library/git-library.ts'
import { planWorktreeCleanup } from '#backend/tasks/cleanup/cleanup-plan.ts'
import { runWorktreeCleanup } from '#backend/tasks/cleanup/cleanup-runner.ts'
import type { LaunchParts } from '#backend/tasks/launch/launch-parts.ts'
import { findRepo } from '#backend/tasks/service/task-parts.ts'
import type { ResolvedFamily } from '#backend/tools/family/family.ts'
import { typedId } from '#backend/tools/text/tool-ids.ts'
import { readRepoNames, worktreePlaceName } from '../creation/place-names.ts'

export interface DeletionRead {
  branch: string | null
  headSha: string | null
  loss: WorktreeRemovalImpact
  /** Whether the branch is merged into the worktree's base. */
  merged: boolean
  guard: WorktreeDeletionGuard
}

export type WorktreeDeletion = { kind: 'deleted'; row: object } | { kind: 'kept'; reason: string }

export function createWorktreeDeletion(parts: LaunchParts, lib: GitLibrary) {
  const { db, git, pullRequests } = parts
  return {
    /**
     * What is known of a worktree before it is deleted. Null when the worktree, its repository or its folder is gone.
     */
    async worktreeDeletionRead(
      worktreeId: string,
      taskId: string,
      deleteBranch: boolean,
    ): Promise<DeletionRead | null> {
      const worktree = db.getWorktree(worktreeId)
      const repo = worktree && findRepo(db, worktree.repoId)
      // The folder is checked on disk as well, because the record may not yet say that it is gone.
      // Git's inspection below needs a real folder.
      if (!repo || worktree.goneAt || !worktree.path || !isFolder(worktree.path)) return null
      const read = await git.worktreeInspectDeletion(repo.path, repo.id, worktree.path, taskId)
      // The call takes and gives a list, here of one. If the list comes back empty, the plain
      // reading from Git is used, without a pull request.
      const [guard = read] = await pullRequests.withBranchPullRequests([read])
      const { branch, headSha } = guard
      // Kept as a function so that Git is searched only when no merged pull request has settled
      // the question. Without a base or a head commit there is nothing to compare, and the answer
      // is no.
      const isLanded = async () =>
        worktree.base !== null &&
        headSha !== null &&
        (await lib.forRepo(repo.path).landed.findUnlanded(headSha, worktree.base)).is === 'landed'
      // A detached worktree has no branch, so it never counts as merged, even if its commit has
      // landed.
      const merged = branch !== null && (guard.mergedPullRequest !== undefined || (await isLanded()))
      // With no branch there is none to delete, so the request is dropped before the loss is
      // summed up.
      const loss = summarizeWorktreeRemovalImpact(guard, { deleteBranch: deleteBranch && branch !== null })
      return { branch, headSha, loss, merged, guard }
    },

    /**
     * Deletes a worktree on behalf of a task of `family`. Without `confirmed`, a worktree is kept when work in it would
     * be lost.
     */
    async worktreeDelete(
      {
        worktreeId,
        deleteBranch,
        confirmed,
      }: { worktreeId: string; deleteBranch: boolean } & Required<Pick<ArchiveOptions, 'confirmed'>>,
      family: Pick<ResolvedFamily, 'taskIds'>,
    ): Promise<WorktreeDeletion> {
      // The cleanup runs in the name of one task, so the first holder within the family is taken.
      // A worktree that only tasks outside the family hold is kept.
      const taskId = db.getTasksForWorktree(worktreeId).find((holder) => family.taskIds.has(holder.taskId))?.taskId
      const worktree = db.getWorktree(worktreeId)
      if (!taskId || !worktree) return { kind: 'kept', reason: 'The task no longer holds it.' }
      const plan = planWorktreeCleanup(db, taskId)
      const { deleted, kept, failures } = await runWorktreeCleanup(
        parts,
        { ...plan, targets: plan.targets.filter((target) => target.worktreeId === worktreeId) },
        {
          origin: 'worktreeDelete',
          ownerTaskId: taskId,
          detachDeleted: true,
          confirmed,
          deleteBranches: deleteBranch,
          announceKept: false,
        },
      )
      // An error doesn't mean that nothing was deleted. When the worktree is gone but an error
      // remains, the row says deleted and carries the error beside it.
      const error = (kept[0] ?? failures[0])?.error
      if (!deleted[0]) return { kind: 'kept', reason: error ?? 'It is gone, or is the repository itself.' }
      const { repoId, branch, path } = worktree
      // Built from the record read before the cleanup, so the name, path and branch don't depend
      // on what the cleanup leaves in the database.
      const row = {
        id: typedId('worktree', worktreeId),
        action: 'delete',
        name: worktreePlaceName(readRepoNames(db).get(repoId) ?? repoId, branch),
        path,
        branch,
        branchDeleted: deleted[0].branchDeleted,
        ...(error && { errors: [{ branch, error }] }),
      }
      return { kind: 'deleted', row }
    },
  }
}
