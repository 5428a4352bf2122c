/*
 * Answers questions about places from the database alone. Ids of folders can stand where those of
 * repositories and worktrees do, so the lookups tell them apart by the form of the id or by
 * finding a folder resource. A path that isn't known is undefined and not an error.
 */
import { folderIdOfWorktreeId, folderWorktreeId } from '#common/terminal/calls.ts'
import { locationKey } from '#backend/storage/tables/location-keys.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { SessionPlaces } from './session-places.ts'

type Places = Pick<
  AppDatabase,
  | 'getFsResource'
  | 'getRepos'
  | 'getTaskFsResourceBindings'
  | 'getTaskWorktreeEntries'
  | 'getWorktree'
  | 'findWorktreesAround'
  | 'listFsResources'
  | 'listLiveWorktrees'
>

/** Places as the database knows them. */
export function createStoredPlaces(db: Places): SessionPlaces {
  function folderPath(resourceId: string) {
    const resource = db.getFsResource(resourceId)
    return resource?.kind === 'folder' ? resource.path : undefined
  }

  function pathOf(worktreeId: string) {
    const folderId = folderIdOfWorktreeId(worktreeId)
    if (folderId !== undefined) return folderPath(folderId)
    return db.getWorktree(worktreeId)?.path ?? undefined
  }

  const repositoryRootPath = (repoId: string) => db.getRepos().find(({ id }) => id === repoId)?.path
  return {
    repositoryRootPath,
    // Without a worktree the first id is tried as a repository, then as a folder.
    worktreePathOf: (repoId, worktreeId) =>
      worktreeId ? pathOf(worktreeId) : (repositoryRootPath(repoId) ?? folderPath(repoId)),
    normalizeWorktreeId(repoId, worktreeId, worktreePath) {
      if (worktreeId) return worktreeId
      // A folder's place has the folder's id where that of a worktree has its repository's.
      if (folderPath(repoId)) return folderWorktreeId(repoId)
      // The search around the path isn't limited to one repository, so the match below checks the
      // repository as well as the location.
      const known = [...db.listLiveWorktrees(repoId), ...db.findWorktreesAround(worktreePath)]
      const isThere = ({ repoId: ofRepo, path }: (typeof known)[number]) =>
        ofRepo === repoId && path !== null && locationKey(path) === locationKey(worktreePath)
      return known.find(isThere)?.id ?? ''
    },
    // An id that is found in neither list counts as not trusted.
    isTrusted: (repoId) =>
      [...db.getRepos(), ...db.listFsResources()].find(({ id }) => id === repoId)?.trusted ?? false,
    additionalDirectories(taskId, worktreePath) {
      const worktrees = db.getTaskWorktreeEntries(taskId).map(({ worktreeId }) => pathOf(worktreeId))
      const folders = db
        .getTaskFsResourceBindings(taskId)
        .map(({ resourceId, bindingState }) => (bindingState === 'live' ? folderPath(resourceId) : undefined))
      // With `/a` and `/b` as worktrees, `/b` as a folder and `/a` as the session's own path, only
      // `/b` is left, once. Unknown places and bindings that aren't live drop out here as
      // undefined.
      return [...new Set([...worktrees, ...folders])].flatMap((path) => (path && path !== worktreePath ? [path] : []))
    },
  }
}
