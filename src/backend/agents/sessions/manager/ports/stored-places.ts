import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { SessionPlaces } from './session-places.ts'

type Places = Pick<
  AppDatabase,
  | 'getFsResource'
  | 'getRepos'
  | 'getTaskFsResourceBindings'
  | 'getTaskWorktreeEntries'
  | 'listFsResources'
  | 'listWorktrees'
>

/** Places as the database knows them. */
export function createStoredPlaces(db: Places): SessionPlaces {
  const pathOf = (worktreeId: string) => db.listWorktrees().find(({ id }) => id === worktreeId)?.path ?? undefined
  const repositoryRootPath = (repoId: string) => db.getRepos().find(({ id }) => id === repoId)?.path
  return {
    repositoryRootPath,
    worktreePathOf: (repoId, worktreeId) => (worktreeId ? pathOf(worktreeId) : repositoryRootPath(repoId)),
    normalizeWorktreeId: (repoId, worktreeId, worktreePath) =>
      worktreeId || (db.listWorktrees(repoId).find(({ path }) => path === worktreePath)?.id ?? ''),
    isTrusted: (repoId) =>
      [...db.getRepos(), ...db.listFsResources()].find(({ id }) => id === repoId)?.trusted ?? false,
    additionalDirectories(taskId, worktreePath) {
      const worktrees = db.getTaskWorktreeEntries(taskId).map(({ worktreeId }) => pathOf(worktreeId))
      const folders = db
        .getTaskFsResourceBindings(taskId)
        .map(({ resourceId }) => db.getFsResource(resourceId))
        .map((resource) => (resource?.kind === 'folder' ? resource.path : undefined))
      return [...new Set([...worktrees, ...folders])].flatMap((path) => (path && path !== worktreePath ? [path] : []))
    },
  }
}
