import { setImmediate as nextTurn } from 'node:timers/promises'
import { LruCache } from '#common/collections/lru-cache.ts'
import type { FileSearchAnswer, FileSearchEntry, FileSearchRequest, FileSearchSource } from '#common/git/file-search.ts'
import { needleOf } from '#common/text/fuzzy-score.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { listFolderFiles, type FolderFileListing } from '#backend/foundation/utilities/folder-files.ts'
import { buildSourceIndex, mergedIndexOf, mergeSourceIndexes, searchIndex } from './search-index.ts'

/** The search of the go-to-file palette. */
export interface FileSearch {
  searchFiles(request: FileSearchRequest): Promise<FileSearchAnswer>
  warmFileSearch(request: FileSearchRequest): Promise<{ truncated: boolean }>
  dispose(): void
}

interface Listing {
  entries: readonly FileSearchEntry[]
  truncated: boolean
  /** What matched the last query: a longer one can match nothing else. */
  last?: { needle: string; matched: number[] }
}

interface Palette {
  sourcesKey?: string
  listing?: Promise<Listing>
  searches: number
  expiry: NodeJS.Timeout
}

const maxPalettes = 4
const paletteIdleMs = 2 * 60_000

export function createFileSearch({
  listWorktreeFiles,
  logger,
}: {
  listWorktreeFiles: (root: string) => Promise<FolderFileListing>
  logger: ScopedLogger
}): FileSearch {
  const palettes = new LruCache<string, Palette>({ maxEntries: maxPalettes })

  async function listSource({ kind, root }: FileSearchSource): Promise<FolderFileListing> {
    try {
      if (kind === 'worktree') return await listWorktreeFiles(root)
    } catch (err) {
      logger.debug('git could not list a searched worktree; reading the folder', { root, err })
    }
    return listFolderFiles(root)
  }

  async function listSources(sources: readonly FileSearchSource[]): Promise<Listing> {
    const listed = await Promise.all(sources.map(async (source) => ({ ...source, ...(await listSource(source)) })))
    // The search may cover the worktrees of all tasks, and agents go on meanwhile.
    for (const source of listed) {
      buildSourceIndex(source)
      await nextTurn()
    }
    return { entries: mergeSourceIndexes(listed), truncated: listed.some(({ truncated }) => truncated) }
  }

  function open({ openId, sources }: FileSearchRequest): { palette: Palette; listing: Promise<Listing> } {
    const palette = palettes.get(openId) ?? {
      searches: 0,
      expiry: setTimeout(() => palettes.delete(openId), paletteIdleMs).unref(),
    }
    palettes.set(openId, palette)
    palette.expiry.refresh()
    const sourcesKey = JSON.stringify(sources.map(({ id, kind, root }) => [id, kind, root]))
    if (!palette.listing || palette.sourcesKey !== sourcesKey) {
      palette.sourcesKey = sourcesKey
      palette.listing = listSources(sources)
    }
    return { palette, listing: palette.listing }
  }

  return {
    warmFileSearch: async (request) => ({ truncated: (await open(request).listing).truncated }),

    async searchFiles(request) {
      const { palette, listing: pending } = open(request)
      const search = ++palette.searches
      const listing = await pending
      const { entries, truncated, last } = listing
      if (search !== palette.searches) return { matches: [], truncated, superseded: true }

      const query = request.query ?? ''
      const needle = needleOf(query)
      const { ranked, matched } = searchIndex(query, entries, mergedIndexOf(entries), {
        tier: ({ kind }) => (kind === 'file' ? 0 : 1),
        within: last?.needle && needle.startsWith(last.needle) ? last.matched : undefined,
      })
      listing.last = { needle, matched }
      return { matches: ranked.map(({ item, ...match }) => ({ ...item, ...match })), truncated, superseded: false }
    },

    dispose: () => palettes.clear(),
  }
}
