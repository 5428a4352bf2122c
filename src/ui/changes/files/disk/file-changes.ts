import type { Query, QueryClient } from '@tanstack/react-query'
import type { FileLocation } from '#contract/requests/directories.ts'
import type { CacheKey } from '#ui/foundation/cache/key-family.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'

/** What a change of a file does to the listings of the worktree that holds it. */
export interface WorktreeFileChange {
  worktreePath: string
  relPath: string
  ignored: boolean
  /** The file came or went. */
  listing: boolean
}

interface ApplierOptions {
  /** Reads a query again: in a hidden page once that is seen, and after a read that is under way. */
  refresh: (query: Query) => void
  /** Whoever watches a worktree hears of its changes anyway. */
  isWatched: (worktreePath: string) => boolean
  onWorktreeChange: (change: WorktreeFileChange) => void
}

/** `viewsOnly`: what the change means for git was announced by itself. */
export type ApplyFileChange = (path: string, exists: boolean, viewsOnly?: boolean) => void

/** Reads what the page shows of a file again. */
export function createFileChangeApplier(
  queryClient: QueryClient,
  { refresh, isWatched, onWorktreeChange }: ApplierOptions,
): ApplyFileChange {
  const cache = queryClient.getQueryCache()
  return (path, exists, viewsOnly = false) => {
    const location = queryClient.getQueryData<FileLocation>(queryKeys.fileLocation(path))
    for (const query of findFileQueries(queryClient, path)) refresh(query)
    const container = location?.container
    if (viewsOnly || container?.kind !== 'worktree') return
    const { rootPath: worktreePath, relPath, ignored } = container
    const listing = !exists || !location?.exists
    const isShown = cache.findAll({ queryKey: queryKeys.gitRoot(worktreePath), type: 'active' }).length > 0
    if (listing || !isWatched(worktreePath) || !isShown) {
      onWorktreeChange({ worktreePath, relPath, ignored, listing })
    }
  }
}

function findFileQueries(queryClient: QueryClient, path: string): Query[] {
  const cache = queryClient.getQueryCache()
  const families = [
    queryKeys.fileViewOf,
    queryKeys.fileLocation,
    queryKeys.filePreviewLocation,
    queryKeys.fileThumbnail,
  ]
  const found = families.flatMap((family) => cache.findAll({ queryKey: family(path) }))
  // Whoever opened the file by a path with links in it has its place under that one.
  const isMeant = ({ state }: Query) => (state.data as FileLocation | undefined)?.path === path
  const anyLocation: CacheKey = queryKeys.fileLocation('').slice(0, 1)
  return [...new Set([...found, ...cache.findAll({ queryKey: anyLocation, predicate: isMeant })])]
}
