/*
 * Resolves a task's repository and worktree ids to a folder path, after checking that the task
 * exists and that the place is bound to it. Plain folders and git worktrees are looked up in
 * different tables, and each failed check throws an invalid request.
 */
import { invalidRequest } from '#common/server/coded-error.ts'
import { folderWorktreeId } from '#common/terminal/calls.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'

/** The folder of one of a task's places; fails for a place that is not the task's. */
export function folderOfTaskPlace(db: AppDatabase, taskId: string, repoId: string, worktreeId: string): string {
  if (!db.getTask(taskId)) throw invalidRequest(`No task: ${taskId}`)
  // For a plain folder, `repoId` holds the resource id, and the worktree id is derived from it.
  if (worktreeId === folderWorktreeId(repoId)) {
    if (!db.getTaskFsResourceBindings(taskId).some(({ resourceId }) => resourceId === repoId)) {
      throw invalidRequest(`Folder ${repoId} does not belong to task ${taskId}`)
    }
    const resource = db.getFsResource(repoId)
    if (resource?.kind !== 'folder') throw invalidRequest(`No folder ${repoId} for task ${taskId}`)
    return resource.path
  }
  if (!db.getTaskWorktreeEntries(taskId).some((entry) => entry.worktreeId === worktreeId && entry.repoId === repoId)) {
    throw invalidRequest(`Worktree ${worktreeId} (repo ${repoId}) does not belong to task ${taskId}`)
  }
  // A task's entry alone doesn't prove that the worktree is still registered.
  const path = db.getWorktree(worktreeId)?.path
  if (!path) throw invalidRequest(`No worktree ${worktreeId} in the registry for repo ${repoId}`)
  return path
}
