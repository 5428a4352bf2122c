/*
 * Stores the folders that the person trusts and answers which of them holds a given path. Paths
 * are compared by their location keys, not by their spelling, both when folders are added or
 * removed and when one is looked up. Changes run in a transaction and mark the catalogs that
 * depend on trust.
 */
import type { TrustedFolder } from '#common/repositories/catalog.ts'
import type { TableContext } from '../table-context.ts'
import { holdsLocation, locationKey, normalizeLocation } from './location-keys.ts'

/** Answers the most specific trusted folder that holds a path, or null. */
export type TrustedFolderFinder = (path: string) => string | null

export interface TrustedFolderStore {
  listTrustedFolders(): TrustedFolder[]
  /** `realPath` is the folder with its links resolved. False when the folder is trusted already. */
  addTrustedFolder(path: string, realPath: string | null): boolean
  removeTrustedFolder(path: string): boolean
  /**
   * Makes a function that finds the trusted folder of a path. Repositories and folders look up their trust with it at
   * every read.
   */
  createTrustedFolderFinder: () => TrustedFolderFinder
}

interface Row {
  path: string
  realPath: string | null
}

export function createTrustedFolderStore({ db, transaction, markCatalog }: TableContext): TrustedFolderStore {
  const selectAll = db.prepare<TrustedFolder & Row>(
    'SELECT path, real_path AS realPath, added_at AS addedAt FROM trusted_folders ORDER BY added_at, path',
  )
  const insert = db.prepare('INSERT INTO trusted_folders (path, real_path, added_at) VALUES (?, ?, ?)')
  const deleteOne = db.prepare('DELETE FROM trusted_folders WHERE path = ?')

  // The table holds paths and not keys, so the comparison happens here, over all rows.
  const spellingsOf = (path: string) => {
    const key = locationKey(path)
    return selectAll.all().filter((folder) => locationKey(folder.path) === key)
  }

  // Repositories and file system resources show trust that they look up at read time, so they
  // change along with the list itself.
  function markTrust() {
    markCatalog('trustedFolders')
    markCatalog('repos')
    markCatalog('fsResources')
  }

  return {
    listTrustedFolders: () => selectAll.all().map(({ path, addedAt }) => ({ path, addedAt })),
    addTrustedFolder: (path, realPath) =>
      transaction(() => {
        if (spellingsOf(path).length > 0) return false
        insert.run(normalizeLocation(path), realPath && normalizeLocation(realPath), new Date().toISOString())
        markTrust()
        return true
      }),
    removeTrustedFolder: (path) =>
      transaction(() => {
        const found = spellingsOf(path)
        // Deletes by the stored spelling, which may differ from the path that was asked for.
        for (const folder of found) deleteOne.run(folder.path)
        if (found.length > 0) markTrust()
        return found.length > 0
      }),
    // Reads the rows once. A finder doesn't see later changes, so make a new one after them.
    createTrustedFolderFinder: () => trustedFolderFinder(selectAll.all()),
  }
}

export function trustedFolderFinder(folders: Row[]): TrustedFolderFinder {
  // Longer keys come first, so that `find` meets /work/app before /work. Equal lengths are ordered
  // by path to keep the answer stable.
  const byDepth = folders
    .map(({ path, realPath }) => ({ path, key: locationKey(path), realKey: realPath && locationKey(realPath) }))
    .toSorted((a, b) => b.key.length - a.key.length || a.path.localeCompare(b.path))

  return (path) => {
    if (byDepth.length === 0) return null
    const key = locationKey(path)
    const holder = byDepth.find(
      (folder) => holdsLocation(folder.key, key) || (folder.realKey && holdsLocation(folder.realKey, key)),
    )
    // Answers the path as it was stored, even when the folder matched by its resolved path.
    return holder?.path ?? null
  }
}
