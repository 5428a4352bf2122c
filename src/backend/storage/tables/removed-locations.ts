/*
 * Keeps a set of paths in `removed_locations`, stored in the form that `locationKey` gives them.
 * Recording and clearing convert the paths they get, but listing returns the stored keys, so a
 * path has to go through `locationKey` before it is looked up in that set.
 */
import type { TableContext } from '../table-context.ts'
import { locationKey } from './location-keys.ts'

/** Places that the person removed from the catalogue, so that discovery doesn't add them again. */
export interface RemovedLocationStore {
  recordRemovedLocations(paths: string[]): void
  clearRemovedLocations(paths: string[]): void
  /** The places by their `locationKey`. */
  listRemovedLocations(): Set<string>
}

export function createRemovedLocationStore({ db, transaction }: TableContext): RemovedLocationStore {
  const save = db.prepare(`
    INSERT INTO removed_locations (path, removed_at) VALUES (?, ?)
    ON CONFLICT DO UPDATE SET removed_at = excluded.removed_at`)
  const deleteOne = db.prepare('DELETE FROM removed_locations WHERE path = ?')
  const selectAll = db.prepare<{ path: string }>('SELECT path FROM removed_locations')

  return {
    recordRemovedLocations(paths) {
      if (paths.length === 0) return
      const now = new Date().toISOString()
      // Two paths with the same key end as one row, because the upsert only renews `removed_at`.
      transaction(() => paths.forEach((path) => save.run(locationKey(path), now)))
    },
    clearRemovedLocations(paths) {
      if (paths.length > 0) transaction(() => paths.forEach((path) => deleteOne.run(locationKey(path))))
    },
    listRemovedLocations: () => new Set(selectAll.all().map(({ path }) => path)),
  }
}
