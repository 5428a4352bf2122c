/*
 * Sorts places into those that the catalogue has, those that aren't offered for a reason, and the
 * rest. The catalogue is read once when the object is made, and its functions answer from that
 * snapshot, so a new one is needed after a change. Keys passed in must come from the same key
 * function as the stored ones.
 */
import { parse } from 'node:path'
import { repoFolderForPath } from '#backend/repos/catalog/default-roots.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { holdsLocation, locationKey } from '#backend/storage/tables/location-keys.ts'

interface VisibilityContext {
  db: Pick<AppDatabase, 'getRepos' | 'listFsResources' | 'listRemovedLocations'>
  home: string
  tempDirs: readonly string[]
  /** Where Orvane itself puts tasks and worktrees. */
  orvaneRoots: () => readonly string[]
}

export interface CatalogVisibility {
  alreadyAdded: { repos: number; folders: number }
  existingUser: boolean
  inCatalog: (key: string) => boolean
  hiddenReason: (path: string, key: string) => 'removed' | 'excluded' | null
}

/** Tells which places there is no use in offering, by the catalogue as it stands now. */
export function catalogVisibility({ db, home, tempDirs, orvaneRoots }: VisibilityContext): CatalogVisibility {
  const repos = new Set(db.getRepos().map(({ path }) => locationKey(path)))
  // Folders that belong to a task don't make somebody an existing user, and they aren't taken as
  // already added.
  const ownFolders = db.listFsResources().filter(({ kind, ownerTaskId }) => kind === 'folder' && !ownerTaskId)
  const folders = new Set(ownFolders.map(({ path }) => locationKey(path)))
  const removed = db.listRemovedLocations()
  const homeKey = locationKey(home)
  const excluded = [...tempDirs, ...orvaneRoots().flatMap((root) => repoFolderForPath(root).folder ?? [])].map((path) =>
    locationKey(path),
  )
  return {
    alreadyAdded: { repos: repos.size, folders: folders.size },
    existingUser: repos.size + folders.size > 0,
    inCatalog: (key) => repos.has(key) || folders.has(key),
    hiddenReason(path, key) {
      // Tested first, so a place that is both removed and excluded counts as removed, which the
      // listing lets back in when its folder is asked for.
      if (removed.has(key)) return 'removed'
      const isExcluded =
        key === homeKey || path === parse(path).root || excluded.some((folder) => holdsLocation(folder, key))
      return isExcluded ? 'excluded' : null
    },
  }
}
