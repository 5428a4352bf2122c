import type { LaunchedPlace } from '#common/tasks/launch.ts'
import { folderWorktreeId } from '#common/terminal/calls.ts'
import { isFolder } from '#backend/foundation/files/is-folder.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'

/** Where a task's work happens. `gone`: the worktree or folder is no longer on the disk. */
export type TaskPlace = { gone: boolean } & (
  | { kind: 'repo'; repoId: string; worktreeId: string; path: string | null; branch: string | null }
  | { kind: 'folder'; repoId: string; worktreeId: string; path: string; name: string }
  | { kind: 'planned'; repoId: string; branch: string | null }
  | { kind: 'task-folder'; path: string }
)

/** The task's own folder stands in only where it has none of these. */
export type BoundTaskPlace = Exclude<TaskPlace, { kind: 'task-folder' }>

/** Its worktrees, the folders that it has not set aside, then the worktrees that it plans. */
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

/** The first place where a session of the task can work, or the first of one repository. */
export const findHome = (db: AppDatabase, taskId: string, ofRepoId?: string): SessionHome | undefined =>
  listTaskPlaces(db, taskId)
    .filter(({ repoId }) => repoId === (ofRepoId ?? repoId))
    .map(homeOf)
    .find(Boolean)

/** Undefined for a place that is not on the disk, or not yet. */
export function homeOf(place: TaskPlace): SessionHome | undefined {
  if (place.kind === 'planned' || place.gone || !place.path) return undefined
  const { repoId = '', worktreeId = '' } = place.kind === 'task-folder' ? {} : place
  return { repoId, worktreeId, worktreePath: place.path }
}
