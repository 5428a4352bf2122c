import { skipToken, useQuery, useQueryClient, type QueryClient } from '@tanstack/react-query'
import type { LinkRefreshResult } from '#common/tasks/link-refresh.ts'
import type { CacheKey } from '#ui/foundation/cache/key-family.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { cachedTask } from '#ui/foundation/helpers/place-context.ts'
import { useNextDeadlineNow } from '#ui/shell/hooks/use-next-deadline-now.ts'

interface RelatedRefresh {
  inFlight: boolean
  /** In milliseconds since the epoch. */
  disabledUntil: number | null
}

const atRest: RelatedRefresh = { inFlight: false, disabledUntil: null }

/** What all views of the page know of a task's refresh. */
function useCachedState<State>(queryKey: CacheKey, initial: State) {
  const queryClient = useQueryClient()
  // It is kept when nobody looks: a host that asked us to wait means the whole page.
  const { data = initial, dataUpdatedAt } = useQuery<State>({
    queryKey,
    queryFn: skipToken,
    gcTime: Infinity,
    staleTime: Infinity,
  })
  return {
    state: data,
    writtenAt: dataUpdatedAt,
    read: () => queryClient.getQueryData<State>(queryKey) ?? initial,
    write: (state: State) => void queryClient.setQueryData(queryKey, state),
  }
}

export interface TaskRelatedRefresh {
  busy: boolean
  /** False while the task is being refreshed, or has to wait. */
  start: () => boolean
  finish: (result: Pick<LinkRefreshResult, 'rateLimited'>) => void
  /** How long the providers want to be left alone; null when they don't. */
  cooldownSeconds: number | null
}

/** When a task's links may be read from their providers again. */
export function useTaskRelatedRefresh(taskId: string): TaskRelatedRefresh {
  const { state, writtenAt, read, write } = useCachedState(queryKeys.taskRelatedRefresh(taskId), atRest)
  const until = state.inFlight ? null : state.disabledUntil
  const now = useNextDeadlineNow((time) => (until === null || until <= time ? [] : [nextWholeSecond(until, time)]))
  const left = until === null ? 0 : until - Math.max(now, writtenAt)
  return {
    busy: state.inFlight,
    start() {
      const { inFlight, disabledUntil } = read()
      if (inFlight || (disabledUntil !== null && disabledUntil > Date.now())) return false
      write({ inFlight: true, disabledUntil: null })
      return true
    },
    finish({ rateLimited }) {
      const wait = Math.max(0, ...rateLimited.map(({ retryAfterMs }) => retryAfterMs))
      write({ inFlight: false, disabledUntil: wait > 0 ? Date.now() + wait : null })
    },
    cooldownSeconds: left > 0 ? Math.ceil(left / 1000) : null,
  }
}

/** The next time at which whole seconds are left. */
const nextWholeSecond = (until: number, now: number) => now + ((until - now) % 1000 || 1000)

const noGroups: readonly string[] = []

/** Which groups of a task's links are being read again. A group that is under way is not asked for twice. @uncalled */
export function useTaskLinkRefreshGroups(taskId: string) {
  const { state, read, write } = useCachedState(queryKeys.taskLinkRefreshGroups(taskId), noGroups)
  return {
    refreshingGroups: new Set(state),
    refreshGroup: async (
      group: string,
      run: () => Promise<LinkRefreshResult>,
    ): Promise<Pick<LinkRefreshResult, 'rateLimited'>> => {
      if (read().includes(group)) return { rateLimited: [] }
      write([...read(), group])
      try {
        return await run()
      } finally {
        write(read().filter((each) => each !== group))
      }
    },
  }
}

/** Reads what providers say of a task's links and worktrees anew, while `refresh` asks them. */
export async function refreshTaskCorrelations(
  queryClient: QueryClient,
  taskId: string,
  refresh: (taskId: string) => Promise<unknown>,
): Promise<void> {
  const task = cachedTask(queryClient, taskId)
  const live = task?.worktreeEntries.filter(({ goneAt }) => !goneAt) ?? []
  const keys = [
    ...live.map(({ repoId, worktreeId }) => queryKeys.worktreeCorrelations(repoId, worktreeId, taskId)),
    queryKeys.taskIssueCorrelations(taskId),
    queryKeys.taskPrCorrelations(taskId),
  ]
  await Promise.all([...keys.map((queryKey) => queryClient.invalidateQueries({ queryKey })), refresh(taskId)])
}
