import { lstatSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { sequentialize } from '#common/async/sequentialize.ts'
import { ChunkIterator } from '#common/collections/iterators.ts'
import type { FileSearchAnswer, FileSearchEntry, FileSearchSource } from '#common/git/file-search.ts'
import { listFolderFiles } from '#backend/foundation/utilities/folder-files.ts'
import type { IgnoreConfig } from '#backend/git/config/types.ts'
import { commonGitDirOf, resolveGitDirUris } from '#backend/git/process/git-dir-files.ts'
import { locationKey, nameKey } from '#backend/storage/tables/location-keys.ts'
import { PathTable, type PathFolder } from './path-table.ts'
import { searchIndex } from './search-index.ts'
import { WorktreePaths } from './worktree-paths.ts'

/** A place with what only the back end's main thread can tell of it. */
export interface SearchedPlace extends FileSearchSource {
  /** The ignore rules of a worktree that may be read as one. */
  ignoreConfig?: IgnoreConfig
  /** Where names came or went since the last `prepare`, when all of it was watched. */
  changed?: readonly string[]
  /** What git has listed of a worktree that can't be read without it. */
  files?: readonly string[]
}

/** A worktree that was read and can be watched, with what a watcher has to know. */
export interface ReadPlace {
  root: string
  /** The common git directory. */
  repository: string
  /** How many there are to watch. */
  folders: number
  /** The ignored paths, which needn't be watched. */
  ignored: string[]
}

export interface PreparedPlaces {
  truncated: boolean
  /** Worktrees that only git can read. */
  unread: string[]
  read: ReadPlace[]
}

export interface FileFinder {
  /** Reads what has changed in the places. */
  prepare(places: readonly SearchedPlace[]): Promise<PreparedPlaces>
  /** The best matches in the places, or in those that are known already. All are on the disk. */
  search(
    places: readonly SearchedPlace[],
    query: string,
    options?: { onlyKnown?: boolean },
  ): Promise<{ matches: FoundFile[]; truncated: boolean }>
}

export type FoundFile = FileSearchAnswer['matches'][number]

interface KnownPlace {
  table: PathTable
  paths: Pick<WorktreePaths, 'has' | 'addTo' | 'drop' | 'truncated'>
}

export const maxFoundFiles = 100

/** While one waits for the disk, another is worked on. */
const readsAtOnce = 8
/** What a place takes beside the paths of its repository, in paths. */
const pathsPerPlace = 100

/** `maxPaths` is the limit on what is held of all repositories together. */
export function createFileFinder({ maxPaths }: { maxPaths: number }): FileFinder {
  /** The tables of paths by the common git directory, those used last at the end. */
  const repositories = new Map<string, PathTable>()
  /** The known places by their root. */
  const known = new Map<string, KnownPlace>()

  const held = { paths: 0 }
  /** How many paths a repository had when somebody last looked which of them are still there. */
  const lengths = new WeakMap<PathTable, number>()

  const hasRoom = () => held.paths + known.size * pathsPerPlace < maxPaths
  function countPaths(): void {
    const tables = new Set([...repositories.values(), ...known.values().map(({ table }) => table)])
    held.paths = tables.values().reduce((sum, { files }) => sum + files.length, 0)
  }

  const refresh = sequentialize(
    async ({ root, ignoreConfig, changed }: SearchedPlace): Promise<void> => {
      const before = known.get(root)
      const readBefore = before?.paths instanceof WorktreePaths ? before.paths : undefined
      const isSame = changed !== undefined && !changed.includes('.git')
      const gitDir = (isSame ? readBefore?.gitDir : undefined) ?? (await resolveGitDirUris(root))
      if (!gitDir) throw new Error(`${root} is not a worktree`)
      const key = commonGitDirOf(gitDir)
      const table = repositories.get(key) ?? new PathTable(key, held)
      repositories.delete(key)
      repositories.set(key, table)
      const paths =
        before?.table === table && readBefore?.gitDir.uri === gitDir.uri
          ? readBefore
          : new WorktreePaths({ table, root, gitDir, hasRoom })
      // Whoever types meanwhile is answered between two worktrees that are read whole.
      if (!changed) await nextTurn()
      await paths.refresh(ignoreConfig ?? {}, changed)
      known.set(root, { table, paths })
    },
    { queueKey: ({ root }) => root },
  )

  async function list({ root, files }: SearchedPlace): Promise<void> {
    const listing = files ? { files, truncated: false } : await listFolderFiles(root)
    const table = new PathTable(root, held)
    for (const file of listing.files) {
      const folder = table.folderOf(file)
      table.fileIn(folder, file.slice(folder.path.length))
    }
    const gone = new Set<number>()
    known.set(root, {
      table,
      paths: {
        truncated: listing.truncated,
        has: (file) => file < table.files.length && !gone.has(file),
        addTo: (marks) => table.files.forEach((_, file) => gone.has(file) || (marks[file] = 1)),
        drop: (file) => void gone.add(file),
      },
    })
  }

  /** Makes room by forgetting what is not searched now. */
  function forgetOthers(places: readonly SearchedPlace[]): void {
    const searched = new Set(places.map(({ root }) => root))
    for (const root of known.keys()) if (!searched.has(root)) known.delete(root)
    const used = new Set(known.values().map(({ table }) => table))
    for (const [key, table] of repositories) if (!used.has(table)) repositories.delete(key)
    countPaths()
  }

  /** A table keeps the paths of files that went. Once they are most of it, the repository is read anew. */
  function forgetGoneFiles(): void {
    for (const [key, table] of repositories) {
      const { length } = table.files
      if (length < 2 * lengths.getOrInsertComputed(table, () => length)) continue
      lengths.set(table, length)
      const files = new Uint8Array(length)
      const places = [...known].filter(([, place]) => place.table === table)
      for (const [, { paths }] of places) paths.addTo(files)
      if (files.filter(Boolean).length > length / 2) continue
      repositories.delete(key)
      for (const [root] of places) known.delete(root)
    }
    countPaths()
  }

  /** Answers whether the place was read, or only git can do that. */
  async function read(place: SearchedPlace): Promise<boolean> {
    if (!place.ignoreConfig) return list(place).then(() => true)
    return refresh(place).then(
      () => true,
      () => {
        known.delete(place.root)
        return false
      },
    )
  }

  /** Reads some of the places that are searched. */
  async function prepare(places: readonly SearchedPlace[], searched = places) {
    forgetGoneFiles()
    const unread = new Set<string>()
    const readAll = async (wanted: readonly SearchedPlace[]) => {
      for (const group of new ChunkIterator(wanted, readsAtOnce)) {
        await Promise.all(
          group.map(async (place) => {
            if (!known.has(place.root) && !hasRoom()) return
            if (!(await read(place))) unread.add(place.root)
          }),
        )
      }
    }
    const isCut = ({ root }: SearchedPlace) => known.get(root)?.paths.truncated ?? !unread.has(root)

    await readAll(places)
    if (!hasRoom() && places.some(isCut)) {
      forgetOthers(searched)
      if (hasRoom()) await readAll(places.filter(isCut))
    }
    const readPlaces = places.flatMap(({ root }): ReadPlace[] => {
      const paths = known.get(root)?.paths
      return paths instanceof WorktreePaths && !paths.isShared
        ? [{ root, repository: commonGitDirOf(paths.gitDir), ...paths.describeFolders() }]
        : []
    })
    return { truncated: places.some(isCut), unread: [...unread], read: readPlaces }
  }

  return {
    prepare: (places) => prepare(places),
    async search(places, query, { onlyKnown = false } = {}) {
      const forgotten = onlyKnown ? [] : places.filter(({ root }) => !known.has(root))
      if (forgotten.length > 0) await prepare(forgotten, places)
      const searched = places.flatMap((place) => ({ ...place, ...known.get(place.root) })).filter(isKnown)
      const truncated = searched.length < places.length || searched.some(({ paths }) => paths.truncated)
      for (;;) {
        const { matches, isCut } = findIn(searched, query)
        if (!isCut) return { matches, truncated }
      }
    },
  }
}

type KnownSource = SearchedPlace & KnownPlace
const isKnown = (place: SearchedPlace & Partial<KnownPlace>): place is KnownSource => place.table !== undefined

/** `isCut`: some files were gone, so that others have their places in the answer. */
function findIn(places: readonly KnownSource[], query: string): { matches: FoundFile[]; isCut: boolean } {
  const found = [...Map.groupBy(places, ({ table }) => table)].flatMap(([table, group]) =>
    findTexts(table, group, query),
  )
  found.sort((a, b) => compareFound({ ...a.item, score: a.score }, { ...b.item, score: b.score }))
  const matches: FoundFile[] = []
  const seen = new Set<string>()
  let hasGone = false
  for (const { item, score, indices, target, group, table } of found) {
    for (const { id, root, paths } of group) {
      if (matches.length === maxFoundFiles) return { matches, isCut: false }
      if (!(target < 0 ? holdsAny(paths, table.folders[-1 - target]!) : paths.has(target))) continue
      const absPath = join(root, item.relPath)
      const key = locationKey(absPath)
      if (seen.has(key)) continue
      if (isThere(absPath)) {
        seen.add(key)
        matches.push({ sourceId: id, kind: item.kind, relPath: item.relPath, absPath, score, indices })
      } else if (target >= 0) {
        paths.drop(target)
        hasGone = true
      }
    }
  }
  return { matches, isCut: hasGone && found.length >= maxFoundFiles }
}

/** What can't be reached costs a search nothing but itself. */
function isThere(path: string): boolean {
  try {
    return lstatSync(path, { throwIfNoEntry: false }) !== undefined
  } catch {
    return false
  }
}

/** Each text once, however many of the places have it. */
function findTexts(table: PathTable, group: readonly KnownSource[], query: string) {
  const files = new Uint8Array(table.files.length)
  for (const { paths } of group) paths.addTo(files)
  const folders = new Uint8Array(table.folders.length)
  // A folder comes after its parent.
  for (let at = table.folders.length - 1; at >= 0; at--) {
    const folder = table.folders[at]!
    if (!folders[at] && !folder.files.values().some((file) => files[file])) continue
    folders[at] = 1
    if (folder.parent) folders[folder.parent.number] = 1
  }
  return table.lists().flatMap(({ entries, index, targets }) => {
    const within: number[] = []
    targets.forEach((target, at) => (target < 0 ? folders[-1 - target] : files[target]) && within.push(at))
    const { ranked } = searchIndex(query, entries, index, {
      tier: tierOf,
      within,
      limit: maxFoundFiles,
    })
    return ranked.map((match) => ({ ...match, target: findTarget(table, match.item), group, table }))
  })
}

/** As in `PathList`. */
function findTarget(table: PathTable, { kind, relPath }: FileSearchEntry): number {
  if (kind === 'folder') return -1 - table.folderOf(`${relPath}/`).number
  const folder = table.folderOf(relPath)
  return folder.files.get(nameKey(relPath.slice(folder.path.length)))!
}

const tierOf = ({ kind }: Pick<FileSearchEntry, 'kind'>): number => (kind === 'file' ? 0 : 1)

/** The order of `FuzzyTopK`. */
export const compareFound = (a: Ranked, b: Ranked): number =>
  b.score - a.score || tierOf(a) - tierOf(b) || a.relPath.length - b.relPath.length

type Ranked = Pick<FoundFile, 'kind' | 'relPath' | 'score'>

const holdsAny = (paths: KnownPlace['paths'], folder: PathFolder): boolean =>
  folder.files.values().some((file) => paths.has(file)) ||
  folder.folders.values().some((child) => holdsAny(paths, child))
