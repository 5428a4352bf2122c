import type { LaunchedPlace } from '#common/tasks/launch.ts'
import { folderWorktreeId } from '#common/terminal/calls.ts'
import { isFolder } from '#backend/foundation/files/is-folder.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'

/** A place in which a task's work happens. `gone`: the worktree or folder no longer exists on the disk. */
export type TaskPlace = { gone: boolean } & (
  | { kind: 'repo'; repoId: string; worktreeId: string; path: string | null; branch: string | null }
  | { kind: 'folder'; repoId: string; worktreeId: string; path: string; name: string }
  | { kind: 'planned'; repoId: string; branch: string | null }
  | { kind: 'task-folder'; path: string }
)

/** A place that was added to the task. Without any, the task's own folder is used. */
export type BoundTaskPlace = Exclude<TaskPlace, { kind: 'task-folder' }>

/**
 * The places of a task: its worktrees, its folders without those that were set aside, and then its planned worktrees.
 */
export function listTaskPlaces(db: AppDatabase, taskId: string): BoundTaskPlace[] {
  const worktrees = db.getTaskWorktreeEntries(taskId).map(({ repoId, worktreeId, goneAt }): BoundTaskPlace => {
    const { path = null, branch = null } = db.getWorktree(worktreeId) ?? {}
    return {
      kind: 'repo',
      repoId,
      worktreeId,
      path,
      branch,
      gone: goneAt !== null || (path !== null && !isFolder(path)),
    }
  })
  const folders = db.getTaskFsResourceBindings(taskId).flatMap(({ resourceId, bindingState }): BoundTaskPlace[] => {
    const folder = db.getFsResource(resourceId)
    if (folder?.kind !== 'folder' || bindingState !== 'live') return []
    const { id: repoId, path, name } = folder
    return [{ kind: 'folder', repoId, worktreeId: folderWorktreeId(repoId), path, name, gone: !isFolder(path) }]
  })
  const planned = db.listTaskPlannedPlaces(taskId).map(({ repoId, config }): BoundTaskPlace => ({
    kind: 'planned',
    repoId,
    branch: config.branchName ?? null,
    gone: false,
  }))
  return [...worktrees, ...folders, ...planned]
}

export type SessionHome = Pick<LaunchedPlace, 'repoId' | 'worktreeId' | 'worktreePath'>

/** The first place in which a session of the task can work, or the first one of a repository. */
export const findHome = (db: AppDatabase, taskId: string, ofRepoId?: string): SessionHome | undefined =>
  listTaskPlaces(db, taskId)
    .filter(({ repoId }) => repoId === (ofRepoId ?? repoId))
    .map(homeOf)
    .find(Boolean)

/** The folder for a session in a place; undefined when it doesn't exist, or not yet. */
export function homeOf(place: TaskPlace): SessionHome | undefined {
  if (place.kind === 'planned' || place.gone || !place.path) return undefined
  const { repoId = '', worktreeId = '' } = place.kind === 'task-folder' ? {} : place
  return { repoId, worktreeId, worktreePath: place.path }
}
