import { LruCache } from '#common/collections/lru-cache.ts'
import type { FileSearchAnswer, FileSearchRequest, FileSearchSource } from '#common/git/file-search.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { IgnoreConfig } from '#backend/git/config/types.ts'
import type { SearchedPlace } from './file-finder.ts'
import { createFinderThreads } from './finder-threads.ts'

/** The search of the go-to-file palette. */
export interface FileSearch {
  searchFiles(request: FileSearchRequest): Promise<FileSearchAnswer>
  warmFileSearch(request: FileSearchRequest): Promise<{ truncated: boolean }>
  dispose(): void
}

interface Prepared {
  places: readonly SearchedPlace[]
  truncated: boolean
}

interface Palette {
  sourcesKey: string
  prepared: Promise<Prepared>
  searches: number
}

/** Only their places are kept. */
const maxPalettes = 16

export function createFileSearch({
  readIgnoreConfig,
  listWorktreeFiles,
  logger,
}: {
  /** Fails where no git may run, or for what is no worktree. */
  readIgnoreConfig: (root: string) => Promise<IgnoreConfig>
  listWorktreeFiles: (root: string) => Promise<string[]>
  logger: ScopedLogger
}): FileSearch {
  const finder = createFinderThreads()
  const palettes = new LruCache<string, Palette>({ maxEntries: maxPalettes })

  async function describe({ id, kind, root }: FileSearchSource): Promise<SearchedPlace> {
    try {
      if (kind === 'worktree') return { id, kind, root, ignoreConfig: await readIgnoreConfig(root) }
    } catch (err) {
      logger.debug('a searched worktree is not read with git; reading the folder', { root, err })
    }
    return { id, kind, root }
  }

  async function listByGit({ id, kind, root }: SearchedPlace): Promise<SearchedPlace> {
    try {
      return { id, kind, root, files: await listWorktreeFiles(root) }
    } catch (err) {
      logger.debug('git could not list a searched worktree; reading the folder', { root, err })
      return { id, kind, root }
    }
  }

  async function prepare(sources: readonly FileSearchSource[]): Promise<Prepared> {
    const described = await Promise.all(sources.map(describe))
    const { truncated, unread } = await finder.prepare(described)
    if (unread.length === 0) return { places: described, truncated }
    const others = new Set(unread)
    const places = await Promise.all(
      described.map(async (place) => (others.has(place.root) ? listByGit(place) : place)),
    )
    const answer = await finder.prepare(places.filter(({ root }) => others.has(root)))
    return { places, truncated: truncated || answer.truncated }
  }

  function open({ openId, sources }: FileSearchRequest): Palette {
    const sourcesKey = JSON.stringify(sources.map(({ id, kind, root }) => [id, kind, root]))
    const known = palettes.get(openId)
    if (known?.sourcesKey === sourcesKey) return known
    const palette = { sourcesKey, prepared: prepare(sources), searches: known?.searches ?? 0 }
    palettes.set(openId, palette)
    palette.prepared.catch(() => palettes.get(openId) === palette && palettes.delete(openId))
    return palette
  }

  return {
    warmFileSearch: async (request) => ({ truncated: (await open(request).prepared).truncated }),

    async searchFiles(request) {
      const palette = open(request)
      const search = ++palette.searches
      const { places, truncated } = await palette.prepared
      const isSuperseded = () => search !== (palettes.get(request.openId) ?? palette).searches
      if (isSuperseded()) return { matches: [], truncated, superseded: true }
      const found = await finder.search(places, request.query ?? '')
      if (isSuperseded()) return { matches: [], truncated, superseded: true }
      return { matches: found.matches, truncated: truncated || found.truncated, superseded: false }
    },

    dispose() {
      palettes.clear()
      finder.dispose()
    },
  }
}
