import { comparePaths } from './path-order.ts'

/** What stands in a folder, as names relative to it. */
export interface FolderListing {
  files: readonly string[]
  folders: readonly string[]
  symlinks: readonly string[]
  truncated?: boolean
  errorCode?: string
}

/** What is known of a folder that is listed on demand. */
export interface ListingEntry {
  listing?: FolderListing
  /** The read failed. */
  threw?: boolean
  fetching?: boolean
}

export type FolderPhase = 'unloaded' | 'loading' | 'failed' | 'loaded'

export interface FolderState {
  state: FolderPhase
  /** The listing failed before. */
  retrying?: true
  outcome?: 'cut-off' | 'empty'
  /** How many entries a listing names that was cut off. */
  cutOffCount?: number
}

export interface FolderRecord extends FolderState {
  /** Ends in a slash. */
  path: string
  /** Not found in another folder's listing. */
  topmost: boolean
  /** The folder whose listing named it. */
  listedIn?: string
}

export interface ExpandedFolders {
  /** The path of every file. */
  paths: readonly string[]
  folders: readonly FolderRecord[]
  /** Files that no folder's listing named. */
  flatPaths: readonly string[]
  symlinks: readonly string[]
  /** Folders whose files aren't known. */
  unread: readonly string[]
}

/** Which entries of a listing are shown. */
export type KeepRule = (path: string) => boolean

function readListing(folder: string, { files, folders, symlinks }: FolderListing, keep: KeepRule) {
  const inside = (names: readonly string[], end = '') => names.map((name) => `${folder}${name}${end}`).filter(keep)
  return { files: inside(files), folders: inside(folders, '/'), symlinks: inside(symlinks) }
}

export function readFolderState(folder: string, entry: ListingEntry | undefined, keep: KeepRule): FolderState {
  if (!entry) return { state: 'unloaded' }
  const { listing, threw, fetching } = entry
  if (threw || listing?.errorCode !== undefined) {
    return fetching ? { state: 'loading', retrying: true } : { state: 'failed' }
  }
  if (!listing) return { state: 'loading' }
  const { files, folders, symlinks, truncated } = listing
  if (truncated) {
    return { state: 'loaded', outcome: 'cut-off', cutOffCount: files.length + folders.length + symlinks.length }
  }
  const kept = readListing(folder, listing, keep)
  return { state: 'loaded', ...(kept.files.length + kept.folders.length === 0 && { outcome: 'empty' as const }) }
}

interface ExpandOptions {
  keep?: KeepRule
  /** Has folders say where they were listed; names the level of those that were not listed in a folder. */
  seedLevel?: string
  /** Files that are known from elsewhere. */
  extraPaths?: readonly string[]
}

/** Follows the listings from the entries down. A folder among them ends in a slash. */
export function expandListedFolders(
  entries: readonly string[],
  listings: ReadonlyMap<string, ListingEntry>,
  { keep = () => true, seedLevel, extraPaths = [] }: ExpandOptions = {},
): ExpandedFolders {
  const paths = new Set<string>()
  const flatPaths: string[] = []
  const folders: FolderRecord[] = []
  const symlinks: string[] = []
  const unread: string[] = []

  function visit(path: string, listedIn: string | undefined, topmost: boolean) {
    const entry = listings.get(path)
    const state = readFolderState(path, entry, keep)
    folders.push({ path, topmost, ...state, ...(listedIn !== undefined && { listedIn }) })
    if (state.state !== 'loaded') return void unread.push(path)
    const listed = readListing(path, entry!.listing!, keep)
    for (const file of listed.files) paths.add(file)
    symlinks.push(...listed.symlinks)
    for (const folder of listed.folders) visit(folder, seedLevel === undefined ? undefined : path, false)
  }
  for (const entry of entries) {
    if (entry.endsWith('/')) visit(entry, seedLevel, true)
    else {
      paths.add(entry)
      flatPaths.push(entry)
    }
  }
  for (const path of extraPaths) if (!unread.some((folder) => path.startsWith(folder))) paths.add(path)
  return { paths: [...paths], folders, flatPaths, symlinks, unread }
}

export type FlatEntry<Row, Folder> =
  | { kind: 'file'; path: string; row: Row }
  | { kind: 'folder'; path: string; folder: Folder }

/** Files as a list, each folder before the first file that comes after it. */
export function placeFoldersInList<Row extends { path: string }, Folder extends { path: string }>(
  rows: readonly Row[],
  folders: readonly Folder[],
): FlatEntry<Row, Folder>[] {
  const waiting = folders.toSorted((one, other) => comparePaths(one.path, other.path))
  const list: FlatEntry<Row, Folder>[] = []
  let next = 0
  const place = (folder: Folder) => list.push({ kind: 'folder', path: folder.path, folder })
  for (const row of rows) {
    while (next < waiting.length && comparePaths(waiting[next]!.path, row.path) < 0) place(waiting[next++]!)
    list.push({ kind: 'file', path: row.path, row })
  }
  waiting.slice(next).forEach(place)
  return list
}
