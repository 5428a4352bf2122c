/*
 * Answers the queries of a palette over several folders and worktrees. A request opens or reuses
 * the palette of its `openId`: its sources are described with their ignore configuration, read by
 * the finder threads, and then watched, so that a later palette hands over just the changes. A
 * query waits briefly for that reading and otherwise searches what is known so far. The described
 * worktrees and the watches belong together and are dropped together, when the finder goes idle or
 * the search is disposed.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import { LruCache } from '#common/collections/lru-cache.ts'
import type { FileSearchAnswer, FileSearchRequest, FileSearchSource } from '#common/git/file-search.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { IgnoreConfig } from '#backend/git/config/types.ts'
import type { WatchingProvider } from '../watch/watching-provider.ts'
import type { SearchedPlace } from './file-finder.ts'
import { createFinderThreads } from './finder-threads.ts'
import { createPlaceWatches } from './place-watches.ts'

/** The search of the go-to-file palette. */
export interface FileSearch {
  /** While the files are still being read, it answers with what is known of them as soon as something is found. */
  searchFiles(request: FileSearchRequest): Promise<FileSearchAnswer>
  /**
   * Waits until everything is read, unlike a search, and rejects when the reading fails.
   */
  warmFileSearch(request: FileSearchRequest): Promise<{ truncated: boolean }>
  dispose(): void
}

interface Palette {
  sourcesKey: string
  described: Promise<readonly SearchedPlace[]>
  prepared: Promise<{ places: readonly SearchedPlace[]; truncated: boolean }>
  /**
   * Whether `prepared` has been fulfilled, for code that has to know it without waiting.
   */
  isPrepared: boolean
  /**
   * Number of the latest search. A palette that replaces another one under the same id goes on
   * counting from there, so searches begun on the old one still notice that they are outdated.
   */
  searches: number
}

/** Only their places are kept. */
const maxPalettes = 16
/** Mostly all has been read by then, and whoever searches once is answered in full. */
const patienceMs = 300

export function createFileSearch({
  readIgnoreConfig,
  listWorktreeFiles,
  watchingProvider,
  logger,
}: {
  /** Fails where no git may run, or for what is no worktree. */
  readIgnoreConfig: (root: string) => Promise<IgnoreConfig>
  listWorktreeFiles: (root: string) => Promise<string[]>
  watchingProvider: WatchingProvider
  logger: ScopedLogger
}): FileSearch {
  const palettes = new LruCache<string, Palette>({ maxEntries: maxPalettes })
  /** The worktrees by their roots, as they were described last. */
  const worktrees = new Map<string, SearchedPlace & { repository: string }>()
  const watches = createPlaceWatches({ watchingProvider, onStarted: (root) => void readWatched(root) })
  const finder = createFinderThreads({ onIdle: stopWatching })

  // `describeAll` trusts a remembered description only while its root is watched, so neither is
  // kept without the other.
  function stopWatching() {
    watches.stop()
    worktrees.clear()
  }

  /** What changed before it was watched. The next search has to ask for nothing but the changes since. */
  async function readWatched(root: string) {
    const place = worktrees.get(root)
    try {
      // The place may be gone by now, if the watching was stopped in the meantime.
      if (place) await readChanges([place], true)
    } catch (err) {
      logger.debug('a watched worktree could not be read for the file search', { root, err })
    }
  }

  async function describe({ id, kind, root }: FileSearchSource): Promise<SearchedPlace> {
    try {
      // The `await` inside the `try` is what lets a failed read end in the plain description
      // below, without an ignore configuration.
      if (kind === 'worktree') return { id, kind, root, ignoreConfig: await readIgnoreConfig(root) }
    } catch (err) {
      logger.debug('a searched worktree is not read with git; reading the folder', { root, err })
    }
    return { id, kind, root }
  }

  /** Worktrees of a repository share their configuration: that of one tells whether all are as they were. */
  async function describeAll(sources: readonly FileSearchSource[]): Promise<SearchedPlace[]> {
    const unchanged = new Map<string, Promise<boolean>>()
    return Promise.all(
      sources.map(async (source) => {
        const before = watches.isWatched(source.root) ? worktrees.get(source.root) : undefined
        if (source.kind !== 'worktree' || !before) return describe(source)
        // The first source of a repository starts the check and the others wait for the same
        // promise. With five watched worktrees of one repository, an unchanged configuration is
        // read once; a changed one is read again for each of the five.
        const isSame = unchanged.getOrInsertComputed(before.repository, async () => {
          const { ignoreConfig } = await describe(source)
          return isDeepStrictEqual(ignoreConfig, before.ignoreConfig)
        })
        return (await isSame) ? { ...source, ignoreConfig: before.ignoreConfig } : describe(source)
      }),
    )
  }

  async function listByGit({ id, kind, root }: SearchedPlace): Promise<SearchedPlace> {
    try {
      return { id, kind, root, files: await listWorktreeFiles(root) }
    } catch (err) {
      logger.debug('git could not list a searched worktree; reading the folder', { root, err })
      return { id, kind, root }
    }
  }

  // `isTold` says whether the watches can tell what changed. If not, `changed` stays undefined for
  // each place.
  async function readChanges(places: readonly SearchedPlace[], isTold: boolean) {
    try {
      // Nothing may wait between the two: changes that were taken later must not be read first.
      return await finder.prepare(
        places.map((place) => ({ ...place, changed: isTold ? watches.take(place.root) : undefined })),
      )
    } catch (err) {
      // Some of what was taken may not have been read.
      watches.stop()
      throw err
    }
  }

  // Reads the places with the finder first, and asks git only for the roots that it reports as
  // unread. The returned places carry git's lists, so later searches of the palette pass them
  // along.
  async function prepare(described: readonly SearchedPlace[], isTold: boolean) {
    const { truncated, unread, read } = await readChanges(described, isTold)
    const repositories = new Map(read.map(({ root, repository }) => [root, repository]))
    for (const place of described) {
      const repository = repositories.get(place.root)
      if (repository) worktrees.set(place.root, { ...place, repository })
    }
    // Watching starts after the reading. What changes in between is caught by `readWatched`, once
    // the watch of a root has started.
    watches.watch(read)
    if (unread.length === 0) return { places: described, truncated }
    const others = new Set(unread)
    const places = await Promise.all(
      described.map(async (place) => (others.has(place.root) ? listByGit(place) : place)),
    )
    const answer = await finder.prepare(places.filter(({ root }) => others.has(root)))
    return { places, truncated: truncated || answer.truncated }
  }

  function open({ openId, sources }: FileSearchRequest): Palette {
    // Only these three fields decide whether the sources are the same. Their order counts too,
    // because the finder gives a file found twice to the first place.
    const sourcesKey = JSON.stringify(sources.map(({ id, kind, root }) => [id, kind, root]))
    const known = palettes.get(openId)
    if (known?.sourcesKey === sourcesKey) return known
    const described = describeAll(sources)
    // `found` is the pair of the descriptions and what `settle` answered, which becomes `isTold`.
    const prepared = Promise.all([described, watches.settle()]).then((found) => prepare(...found))
    const palette: Palette = { sourcesKey, described, prepared, isPrepared: false, searches: known?.searches ?? 0 }
    palettes.set(openId, palette)
    // Registered before any search waits for the same promise, so the flag is set by the time such
    // a wait ends. A failed palette is forgotten and the next request tries anew, but a newer
    // palette under the same id must stay.
    prepared.then(
      () => (palette.isPrepared = true),
      () => palettes.get(openId) === palette && palettes.delete(openId),
    )
    return palette
  }

  return {
    warmFileSearch: async (request) => ({ truncated: (await open(request).prepared).truncated }),

    async searchFiles(request) {
      const palette = open(request)
      const search = ++palette.searches
      // The palette may have been pushed out of the cache, and then its own count is compared. If
      // search 2 begins while search 1 waits, search 1 sees a count of 2 and gives up.
      const isSuperseded = () => search !== (palettes.get(request.openId) ?? palette).searches
      for (;;) {
        await Promise.race([palette.prepared, sleep(patienceMs, undefined, { ref: false })])
        // Taken once per round: the reading may finish during the search below, and an empty
        // result of a partial search must still lead to another round.
        const isWhole = palette.isPrepared
        const { places, truncated } = isWhole
          ? await palette.prepared
          : { places: await palette.described, truncated: true }
        if (isSuperseded()) return { matches: [], truncated, superseded: true }
        const found = await finder.search(places, request.query ?? '', { onlyKnown: !isWhole })
        if (isSuperseded()) return { matches: [], truncated, superseded: true }
        // Nothing found yet is no answer while files are still being read. The loop ends when
        // something turns up, the reading completes or fails, or a newer search begins.
        if (!isWhole && found.matches.length === 0) continue
        return { matches: found.matches, truncated: truncated || found.truncated, superseded: false }
      }
    },

    dispose() {
      palettes.clear()
      stopWatching()
      finder.dispose()
    },
  }
}
