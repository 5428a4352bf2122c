import type { Query, QueryClient } from '@tanstack/react-query'
import { queryKeyMatchers, queryKeys } from '#ui/foundation/cache/query-keys.ts'
import type { SessionStreamChannel } from '#ui/foundation/client/backend-client.ts'
import { requestSessionStreamRefetch } from './history/live-stream.ts'
import { forgetSessionReads } from './history/read-state.ts'

export interface SessionStreamSubscriptions {
  isReceiving(sessionId: string): boolean
  readonly receiving: ReadonlySet<string>
  dispose(): void
}

/**
 * How long a session's frames are received after its last view has closed: longer than a short look into another
 * session.
 */
const releaseDelayMs = 30_000

let current: SessionStreamSubscriptions | undefined

export const isSessionStreamReceiving = (sessionId: string): boolean => current?.isReceiving(sessionId) ?? false

/**
 * Receives the frames of the sessions that the page shows. A page has only one such subscription: starting another one
 * ends it.
 */
export function startSessionStreamSubscriptions(
  queryClient: QueryClient,
  channel: SessionStreamChannel,
): SessionStreamSubscriptions {
  current?.dispose()
  const cache = queryClient.getQueryCache()
  const wanted = new Set<string>()
  const receiving = new Map<string, () => void>()
  const timers = new Map<string, ReturnType<typeof setTimeout>>()
  const staleOnReturn = new Set<string>()
  const markStale = (queryKey: Query['queryKey']) =>
    void queryClient.invalidateQueries({ queryKey, exact: true, refetchType: 'none' })

  function want(sessionId: string, { queryKey }: Query) {
    wanted.add(sessionId)
    if (timers.has(sessionId)) {
      clearTimeout(timers.get(sessionId))
      timers.delete(sessionId)
    } else receiving.set(sessionId, channel.acquire(sessionId))
    if (staleOnReturn.delete(sessionId)) markStale(queryKey)
  }

  function release(sessionId: string) {
    timers.delete(sessionId)
    const end = receiving.get(sessionId)
    receiving.delete(sessionId)
    forgetSessionReads(sessionId)
    // The panels of subagents grow by the same frames, and miss them from now on.
    void queryClient.invalidateQueries({ queryKey: queryKeys.subagentPanels(sessionId), refetchType: 'none' })
    const queryKey = queryKeys.sessionStream(sessionId)
    if (cache.find({ queryKey })) {
      staleOnReturn.add(sessionId)
      markStale(queryKey)
    }
    end?.()
  }

  function classify(query: Query, isRemoved = false) {
    const sessionId = queryKeyMatchers.sessionStream.parse(query.queryKey)?.sessionId
    if (typeof sessionId !== 'string') return
    if (isRemoved) staleOnReturn.delete(sessionId)
    const isActive = !isRemoved && query.isActive()
    if (isActive === wanted.has(sessionId)) return
    if (isActive) return want(sessionId, query)
    wanted.delete(sessionId)
    timers.set(
      sessionId,
      setTimeout(() => release(sessionId), releaseDelayMs),
    )
  }

  for (const query of cache.getAll()) classify(query)
  const unfollowCache = cache.subscribe(({ type, query }) => {
    if (type === 'observerAdded' || type === 'observerRemoved' || type === 'observerOptionsUpdated') classify(query)
    else if (type === 'removed') classify(query, true)
  })
  const unfollowCursors = channel.onCursor(({ sessionId }) => {
    // Frames may be missing, and if they were the last ones, no later frame would show the gap.
    if (receiving.has(sessionId)) requestSessionStreamRefetch(queryClient, sessionId)
  })

  const subscriptions: SessionStreamSubscriptions = {
    isReceiving: (sessionId) => receiving.has(sessionId),
    get receiving() {
      return new Set(receiving.keys())
    },
    dispose() {
      if (current === subscriptions) current = undefined
      unfollowCache()
      unfollowCursors()
      for (const timer of timers.values()) clearTimeout(timer)
      for (const end of receiving.values()) end()
      timers.clear()
      receiving.clear()
    },
  }
  return (current = subscriptions)
}

/** Drops the transcripts of sessions that are no longer listed, when no view shows them. */
export function dropUnlistedSessionStreams(queryClient: QueryClient): (sessions: readonly { id: string }[]) => void {
  const cache = queryClient.getQueryCache()
  let listed = new Set<string>()
  const toDrop = new Set<string>()
  return (sessions) => {
    const ids = new Set(sessions.map(({ id }) => id))
    for (const id of listed) toDrop.add(id)
    listed = ids
    for (const id of toDrop) {
      const query = ids.has(id) ? undefined : cache.find({ queryKey: queryKeys.sessionStream(id) })
      if (query && query.getObserversCount() > 0) continue
      if (query) cache.remove(query)
      toDrop.delete(id)
    }
  }
}
