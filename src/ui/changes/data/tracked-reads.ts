import { keepPreviousData, useQuery, useQueryClient } from '@tanstack/react-query'
import {
  normalizeTrackedFilter,
  type TrackedLevel,
  type TrackedPaths,
  type TrackedRanks,
} from '#common/git/tracked-paths.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { useDebouncedValue } from '#ui/foundation/helpers/use-debounced-value.ts'
import type { ReadOptions } from '#ui/work/git/git-reads.ts'
import { useManyReads, type ManyReads } from '#ui/work/git/many-reads.ts'

/** Such a read is made anew only once the repository has changed. */
const untilChanged = { staleTime: Infinity }
const filterPauseMs = 150
const maxFilterMatches = 500

/** A folder with its entries. */
export type FolderLevel = Extract<TrackedLevel, { files: string[] }>

/** An unchanged folder is not listed again: what was known of it stays. */
export async function readTrackedLevel(
  git: Pick<BackendClient['git'], 'readTrackedLevel'>,
  repoPath: string,
  folder: string,
  known: FolderLevel | undefined,
): Promise<FolderLevel> {
  const level = await git.readTrackedLevel(repoPath, folder, known?.snapshot)
  if (!level.unchanged) return level
  if (known) return level.snapshot === known.snapshot ? known : { ...known, snapshot: level.snapshot }
  const again = await git.readTrackedLevel(repoPath, folder)
  return again.unchanged ? { snapshot: again.snapshot, folder, files: [], folders: [] } : again
}

/** The levels of several folders, each by its folder. */
export function useTrackedLevels(repoPath: string, folders: readonly string[]): ManyReads<FolderLevel> {
  const { git } = useBackendClient()
  const queryClient = useQueryClient()
  return useManyReads(
    folders.map((folder) => {
      const queryKey = queryKeys.gitTrackedLevel(repoPath, folder)
      const known = () => queryClient.getQueryData<FolderLevel>(queryKey)
      return {
        key: folder,
        query: { queryKey, queryFn: () => readTrackedLevel(git, repoPath, folder, known()), ...untilChanged },
      }
    }),
  )
}

export function useTrackedSummary(repoPath: string | undefined) {
  const { git } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.gitTrackedSummary(repoPath ?? ''),
    queryFn: () => git.trackedSummary(repoPath ?? ''),
    enabled: Boolean(repoPath),
    ...untilChanged,
  })
}

export interface FilterState {
  /** `pending`: what is shown belongs to an earlier filter, or nothing is known yet. */
  phase: 'pending' | 'answered' | 'failed'
  shown: number
  total: number
  truncated: boolean
}

/**
 * The tracked files whose paths hold the text, a moment after the last key. `state` is absent without a filter.
 */
export function useTrackedFilter(
  repoPath: string | undefined,
  typed: string,
): { answer?: TrackedPaths; state?: FilterState; error: Error | null; retry: () => void } {
  const { git } = useBackendClient()
  const wanted = normalizeTrackedFilter(typed)
  const filter = normalizeTrackedFilter(useDebouncedValue(typed, filterPauseMs))
  const isRunning = Boolean(repoPath) && wanted !== '' && filter !== ''
  const { data, isFetching, isPlaceholderData, error, refetch } = useQuery({
    queryKey: queryKeys.gitTrackedFilter(repoPath ?? '', filter),
    queryFn: () => git.filterTrackedFiles(repoPath ?? '', filter, maxFilterMatches),
    enabled: isRunning,
    placeholderData: keepPreviousData,
    ...untilChanged,
  })
  const retry = () => void refetch()
  if (wanted === '') return { error: null, retry }
  const answer = isRunning ? data : undefined
  const isPending = wanted !== filter || isFetching || isPlaceholderData || (!answer && !error)
  return {
    answer,
    error: isPending ? null : error,
    retry,
    state: {
      phase: isPending ? 'pending' : error ? 'failed' : 'answered',
      shown: answer?.paths.length ?? 0,
      total: answer?.total ?? 0,
      truncated: answer?.truncated ?? false,
    },
  }
}

/** Brings the paths into one order, as any order of them is the same question. */
const canonical = (paths: readonly string[]) => [...new Set(paths)].sort()

/** Answers which of the paths are tracked, with the paths that were `asked` about. @uncalled */
export function useTrackedLookup(
  repoPath: string | undefined,
  paths: readonly string[],
  { enabled = true }: ReadOptions = {},
) {
  const { git } = useBackendClient()
  const asked = enabled ? canonical(paths) : []
  return useQuery({
    queryKey: queryKeys.gitTrackedLookup(repoPath ?? '', asked),
    queryFn: async () => ({ ...(await git.lookupTrackedPaths(repoPath ?? '', asked)), asked }),
    enabled: Boolean(repoPath) && asked.length > 0,
    ...untilChanged,
  })
}

/** Where files stand in the order of the tree, also those that git doesn't track. */
export interface RankedPaths {
  repoPath: string
  snapshot: string
  asked: readonly string[]
  rankOf: ReadonlyMap<string, number>
  tracked: ReadonlySet<string>
}

export const toRankedPaths = (
  repoPath: string,
  asked: readonly string[],
  { snapshot, ranks, tracked }: TrackedRanks,
): RankedPaths => ({
  repoPath,
  snapshot,
  asked,
  rankOf: new Map(asked.map((path, index) => [path, ranks[index] ?? 0])),
  tracked: new Set(asked.filter((_, index) => tracked[index])),
})

/** @uncalled */
export function useTrackedRank(
  repoPath: string | undefined,
  paths: readonly string[],
  { enabled = true }: ReadOptions = {},
) {
  const { git } = useBackendClient()
  const asked = enabled ? canonical(paths) : []
  return useQuery({
    queryKey: queryKeys.gitTrackedRank(repoPath ?? '', asked),
    queryFn: async () => toRankedPaths(repoPath ?? '', asked, await git.rankTrackedPaths(repoPath ?? '', asked)),
    enabled: Boolean(repoPath) && asked.length > 0,
    placeholderData: keepPreviousData,
    ...untilChanged,
  })
}
