import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { SessionPlaces } from './session-places.ts'

/** Places as the database knows them. */
export function createStoredPlaces(
  db: Pick<
    AppDatabase,
    | 'getRepos'
    | 'listWorktrees'
    | 'getTaskWorktreeEntries'
    | 'getTaskFsResourceBindings'
    | 'getFsResource'
    | 'listFsResources'
  >,
): SessionPlaces {
  const pathOf = (worktreeId: string) => db.listWorktrees().find(({ id }) => id === worktreeId)?.path
  return {
    repositoryRootPath: (repoId) => db.getRepos().find(({ id }) => id === repoId)?.path,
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
      return [...new Set([...worktrees, ...folders])].filter(
        (path) => path != null && path !== worktreePath,
      ) as string[]
    },
  }
}
