/*
 * Decides in which folder a new terminal opens, from the task, worktree and repo that a place
 * names. Without ids it is the home folder. With a task, the ids must belong to that task before
 * their path is looked up. A place that doesn't fit is refused with an invalid request, never
 * replaced by a default.
 */
import { invalidRequest } from '#common/server/coded-error.ts'
import { homedir } from 'node:os'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { folderWorktreeId, type TerminalPlace } from '#common/terminal/calls.ts'

export interface FolderSources {
  db: Pick<AppDatabase, 'getFsResource' | 'getTask'>
  places: { worktreePathOf(repoId: string, worktreeId: string): string | undefined }
}

/** The working folder of a new terminal. */
export function resolveTerminalFolder({ db, places }: FolderSources, place: TerminalPlace): string {
  const { taskId, worktreeId = '', repoId = '' } = place
  const isNowhere = worktreeId === '' && repoId === ''
  if (!taskId) {
    if (isNowhere) return homedir()
    if (worktreeId === '' || repoId === '') {
      throw invalidRequest('A terminal without a task must name both a worktree and a repo, or neither')
    }
    return worktreePathOf(places, repoId, worktreeId)
  }
  const task = db.getTask(taskId)
  if (!task) throw invalidRequest(`No task: ${taskId}`)
  // A task without further ids means the task's own folder.
  if (isNowhere) {
    if (!task.folderPath) throw invalidRequest(`Task ${taskId} has no folder path; cannot open a folder terminal`)
    return task.folderPath
  }
  // A plain folder goes by an id derived from its repo id, such as 'direct:f' for 'f'.
  if (worktreeId === folderWorktreeId(repoId)) {
    if (!task.fsResourceIds.includes(repoId)) throw invalidRequest(`Folder ${repoId} does not belong to task ${taskId}`)
    const resource = db.getFsResource(repoId)
    if (!resource) throw invalidRequest(`No fs resource: ${repoId}`)
    if (resource.kind !== 'folder') {
      throw invalidRequest(`fs resource ${repoId} is a ${resource.kind}, not a folder — it cannot host a terminal`)
    }
    return resource.path
  }
  // Both ids must match in the same entry; a worktree paired with another entry's repo is refused.
  const isOfTask = task.worktreeEntries.some((entry) => entry.worktreeId === worktreeId && entry.repoId === repoId)
  if (!isOfTask) throw invalidRequest(`Worktree ${worktreeId} (repo ${repoId}) does not belong to task ${taskId}`)
  return worktreePathOf(places, repoId, worktreeId)
}

function worktreePathOf(places: FolderSources['places'], repoId: string, worktreeId: string): string {
  const path = places.worktreePathOf(repoId, worktreeId)
  if (!path) throw invalidRequest(`Worktree ${worktreeId} (repo ${repoId}) has no folder`)
  return path
}
