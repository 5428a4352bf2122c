/*
 * Searches files in the places of one task, or of all that aren't archived. `useFileSearchSources`
 * turns task resources into unique places and makes an `openId` for this opening, under which
 * `useFileSearchWarmup` has the back end list them and `useFileSearch` asks for matches. The
 * `openId` is part of the query keys written here, which keeps one opening apart from the next.
 * While the warm-up runs, a search is repeated every second, and the end of the warm-up
 * invalidates what was found so far.
 */
import { keepPreviousData, useQuery, useQueryClient } from '@tanstack/react-query'
import { useMemo, useState } from 'react'
import type { FileSearchAnswer, FileSearchSource } from '#common/git/file-search.ts'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { baseName } from '#common/text/base-name.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTaskResources } from '#ui/work/tasks/task-resources.ts'
import { useTasks } from '#ui/work/tasks/tasks.ts'

/** A searchable place of a task, with what its heading says. */
export interface FilePlace extends FileSearchSource {
  title: string
  branch?: string
}

export interface FileGroup {
  place: FilePlace
  matches: FileSearchAnswer['matches']
}

const keepSearchMs = 30_000
const searchAgainMs = 1000
/** Somebody may have thousands of tasks. One request for each keeps everybody waiting, and one for all the back end. */
const tasksPerRead = 100

/**
 * Gives a place only for a live resource that can be searched: a folder on disk, or a worktree
 * that has a path and is neither gone nor reclaimed. The path serves as the id, which is what
 * makes duplicates recognizable.
 */
function placeOf(resource: TaskResourceRecord): FilePlace | undefined {
  if (resource.bindingState !== 'live') return undefined
  if (resource.kind === 'folder' && resource.onDisk) {
    return { id: resource.path, kind: 'folder', root: resource.path, title: resource.name || baseName(resource.path) }
  }
  if (resource.kind !== 'worktree' || !resource.path || resource.goneAt || resource.reclaimedAt) return undefined
  const { path, repo, branch } = resource
  return { id: path, kind: 'worktree', root: path, title: repo.name, ...(branch && { branch }) }
}

/** Worktrees first, then folders, each place once. */
export function fileSearchPlaces(resources: readonly TaskResourceRecord[]): FilePlace[] {
  // Tasks that share a path give one place. On a duplicate the `Map` keeps the position of the
  // first but the value of the last, so the title comes from the later resource. The `?? []` lets
  // `flatMap` drop resources without a place.
  const places = new Map(resources.flatMap((resource) => placeOf(resource) ?? []).map((place) => [place.id, place]))
  const ofKind = (kind: FilePlace['kind']) => [...places.values()].filter((place) => place.kind === kind)
  return [...ofKind('worktree'), ...ofKind('folder')]
}

/** Where files are searched for: in the places of one task, or of all that aren't archived. */
export function useFileSearchSources(taskId: string | null) {
  const { app } = useBackendClient()
  // Made once per mount, so it stays the same while somebody types and is new at the next opening.
  const [openId] = useState(() => crypto.randomUUID())
  const { data: tasks } = useTasks({ enabled: taskId === null })
  const searchable = (tasks ?? []).filter(({ status }) => status !== 'archived').map(({ id }) => id)
  const ofTask = useTaskResources(taskId ?? undefined)
  const ofAll = useQuery({
    queryKey: ['go-to-file', 'places', openId, searchable],
    async queryFn({ signal }) {
      const resources: TaskResourceRecord[] = []
      // Reads one batch after the other: 250 tasks take three requests, for 100, 100 and 50. An
      // error in one of them fails the whole read.
      for (let start = 0; start < searchable.length; start += tasksPerRead) {
        const taskIds = searchable.slice(start, start + tasksPerRead)
        resources.push(...(await withAbortSignal(app, { signal }).listTasksResources(taskIds)))
      }
      return resources
    },
    enabled: taskId === null && tasks !== undefined,
    placeholderData: keepPreviousData,
    staleTime: Infinity,
    gcTime: 0,
  })
  // Both hooks are called on every render, as React requires, and `taskId` picks the answer that
  // counts.
  const { data, isPending, isError } = taskId === null ? ofAll : ofTask
  const sources = useMemo(() => fileSearchPlaces(data ?? []), [data])
  // An error counts as failed only where there is no data; places that were read before stay in
  // use.
  return { sources, openId, pending: isPending, failed: isError && !data }
}

/**
 * Follows the order of the list, so the key changes when a place is added, removed or moved, but
 * not when only a title does.
 */
const sourcesKey = (sources: readonly FileSearchSource[]) => sources.map(({ id }) => id).join('\n')
const toSource = ({ id, kind, root }: FilePlace): FileSearchSource => ({ id, kind, root })

/** Has the back end list the files before the first key is pressed. Until it has, a search finds what was listed so far. */
export function useFileSearchWarmup(openId: string, sources: readonly FilePlace[], enabled: boolean) {
  const { app } = useBackendClient()
  const queryClient = useQueryClient()
  const { data, isFetching } = useQuery({
    queryKey: ['go-to-file', 'warm', openId, sourcesKey(sources)],
    async queryFn() {
      try {
        return await app.warmFileSearch({ openId, sources: sources.map(toSource) })
      } finally {
        // Done after a failure too, since searches may have been answered from a partial listing
        // either way. The key is a prefix, so it reaches every query text of this opening.
        void queryClient.invalidateQueries({ queryKey: ['go-to-file', 'search', openId] })
      }
    },
    enabled: enabled && sources.length > 0,
    staleTime: Infinity,
    gcTime: 0,
    retry: false,
  })
  return { truncated: data?.truncated === true, isReading: isFetching }
}

/** `isReading`: there will be more to find. */
export function useFileSearch(
  openId: string,
  sources: readonly FilePlace[],
  query: string,
  { enabled, isReading }: { enabled: boolean; isReading: boolean },
) {
  const { app } = useBackendClient()
  const key = sourcesKey(sources)
  const isAsked = enabled && sources.length > 0 && query.trim() !== ''
  const { data, isPlaceholderData, isError, isFetching } = useQuery({
    queryKey: ['go-to-file', 'search', openId, key, query],
    async queryFn({ signal }) {
      const answer = await withAbortSignal(app, { signal }).searchFiles({
        openId,
        sources: sources.map(toSource),
        query,
      })
      // Thrown, so that an answer cut short by a newer search isn't cached as the result for its
      // text.
      if (answer.superseded) throw new Error('Superseded by a newer search')
      return { key, query, answer }
    },
    // Keeps the last answer while the next is on its way, but only for the same places: after a
    // change of sources its matches could belong to places that are no longer listed.
    placeholderData: (previous) => (previous?.key === key ? keepPreviousData(previous) : undefined),
    enabled: isAsked,
    gcTime: keepSearchMs,
    retry: false,
    refetchInterval: isReading && searchAgainMs,
  })
  const found = isAsked && data ? data.answer : undefined
  // Groups follow the order of `sources`, not that of the matches, and a place without matches
  // gets no group.
  const groups = sources.flatMap((place): FileGroup[] => {
    const matches = found?.matches.filter(({ sourceId }) => sourceId === place.id) ?? []
    return matches.length > 0 ? [{ place, matches }] : []
  })
  // With a blank query or no sources, all four flags are false. `pending` and `failed` both need
  // missing data, so an error in a repeated search leaves the results standing. `truncated` waits
  // until no request is running.
  return {
    groups,
    pending: isAsked && !data && !isError,
    failed: isAsked && !data && isError,
    stale: isAsked && isPlaceholderData,
    truncated: found?.truncated === true && !isFetching,
  }
}
