import { keepPreviousData, useInfiniteQuery, useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect, useMemo } from 'react'
import type {
  ArchivePage,
  ArchiveRankRequest,
  ArchiveRequest,
  RankedArchive,
} from '#common/task-query/archive-search.ts'
import type { SearchPlace } from '#common/task-query/search-request.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { readArchiveQuery, rememberArchived } from '#ui/foundation/cache/tasks-query.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { compareTasks } from '#ui/foundation/events/tasks/task-correlations.ts'
import { useTasks } from './tasks.ts'

/** How long archived tasks stay in the cache after the archive was closed: people often open it again. */
const archiveKeptMs = 60_000

/** All tasks that the page knows: the listed ones, and archived ones that it shows or has just shown. */
export function useKnownTasks() {
  const { data: tasks } = useTasks()
  const { data: archive } = useQuery({ ...readArchiveQuery, enabled: false })
  return {
    tasks: useMemo(() => {
      if (!tasks || archive.tasks.length === 0) return tasks
      const listed = new Set(tasks.map(({ id }) => id))
      return [...archive.tasks.filter(({ id }) => !listed.has(id)), ...tasks].toSorted(compareTasks)
    }, [tasks, archive]),
    archivedStages: archive.stages,
  }
}

/** Keeps archived tasks in the cache while `isWanted`, and drops them a while later. */
function useKeptArchive(isWanted: boolean): void {
  const queryClient = useQueryClient()
  useQuery({ ...readArchiveQuery, enabled: isWanted })
  useEffect(() => {
    if (!isWanted) return
    return () =>
      void setTimeout(() => {
        const held = queryClient.getQueryCache().find(readArchiveQuery)
        // Another screen may be using the list by now.
        if (!held || held.isActive()) return
        held.reset()
        queryClient.removeQueries({ queryKey: queryKeys.archiveSearchRoot() })
      }, archiveKeptMs)
  }, [isWanted, queryClient])
}

const searchOptions = { staleTime: Infinity, gcTime: Infinity, placeholderData: keepPreviousData } as const

export interface ArchiveFindings extends Pick<ArchivePage, 'total' | 'hidden'> {
  ids: ReadonlySet<string>
  places: ReadonlyMap<string, readonly SearchPlace[]>
}

interface ArchiveSearchOptions {
  isWanted: boolean
  /** The person is still typing, so the last result stays and no new search starts. */
  isTyping?: boolean
}

/** Searches the archive, page by page. The answer holds the tasks' ids; `useKnownTasks` has the tasks. */
export function useArchiveSearch(
  { search, order }: Pick<ArchiveRequest, 'search' | 'order'>,
  { isWanted, isTyping = false }: ArchiveSearchOptions,
) {
  const { app } = useBackendClient()
  const queryClient = useQueryClient()
  useKeptArchive(isWanted)
  const { data, isFetching, isPlaceholderData, ...query } = useInfiniteQuery({
    ...searchOptions,
    queryKey: queryKeys.archiveSearch(search, order),
    async queryFn({ pageParam: after, signal }) {
      const page = await withAbortSignal(app, { signal }).findArchivedTasks({ search, order, after })
      rememberArchived(queryClient, page)
      const { tasks, total, hidden, places, isLast } = page
      return { ids: tasks.map(({ id }) => id), total, hidden, places, isLast }
    },
    initialPageParam: undefined as string | undefined,
    getNextPageParam: ({ isLast, ids }) => (isLast ? undefined : ids.at(-1)),
    enabled: isWanted && !isTyping,
  })
  const findings = useMemo((): ArchiveFindings | undefined => {
    const last = data?.pages.at(-1)
    return (
      last && {
        total: last.total,
        hidden: last.hidden,
        ids: new Set(data!.pages.flatMap(({ ids }) => ids)),
        places: new Map(data!.pages.flatMap(({ places }) => Object.entries(places))),
      }
    )
  }, [data])
  return {
    findings: isWanted ? findings : undefined,
    /** The findings are missing, or belong to the previous search. */
    isPending: isWanted && (isTyping || isPlaceholderData || (isFetching && !data)),
    isFailed: isWanted && query.isError,
    isReadingMore: query.isFetchingNextPage,
    // After a failure, the end of the list would ask for the same page again and again. And a page that is asked for
    // while the others are read again takes their place.
    hasMore: query.hasNextPage && !query.isFetchNextPageError && !isFetching,
    readMore: query.fetchNextPage,
  }
}

const nothingRanked: RankedArchive = { tasks: [], stages: [], sessionIds: {}, more: 0 }

/** The archived tasks that match a text best. While they are read, those of the previous text stay. */
export function useRankedArchive(request: ArchiveRankRequest): { ranked: RankedArchive; isPending: boolean } {
  const { app } = useBackendClient()
  const queryClient = useQueryClient()
  const isWanted = request.query !== ''
  useKeptArchive(isWanted)
  const {
    data: ranked = nothingRanked,
    isPlaceholderData,
    isLoading,
  } = useQuery({
    ...searchOptions,
    queryKey: queryKeys.rankedArchive(request.query, request.linkedKey),
    async queryFn({ signal }) {
      const found = await withAbortSignal(app, { signal }).rankArchivedTasks(request)
      rememberArchived(queryClient, found)
      return found
    },
    enabled: isWanted,
  })
  return { ranked, isPending: isPlaceholderData || isLoading }
}
