/*
 * Watches the transcripts of a changing list of sessions and offers them to React as one map. Each
 * query observer only asks for a frame; in that frame `take` gathers the latest data, keeps the
 * old stream object where the turns are the same, and tells React only if the map differs.
 * `observe` follows the list of ids, and `release` must run at the end to stop the observers.
 */
import { QueryObserver, useQueryClient } from '@tanstack/react-query'
import { useEffect, useState, useSyncExternalStore } from 'react'
import type { CacheKey } from '#ui/foundation/cache/key-family.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'
import { sessionStreamQuery, type HistoryReader } from '#ui/session/transcript/stream/history/live-stream.ts'
import { hasSameTurns } from '../model/session-turns.ts'
import type { SessionStreamState } from '#ui/session/transcript/stream/stream-state.ts'

export type StreamsBySession = ReadonlyMap<string, SessionStreamState>

/**
 * The transcripts of these sessions. However fast agents write, the result changes at most once per frame, and only
 * when the graph would look different.
 */
export function useObservedStreams(sessionIds: readonly string[]): StreamsBySession {
  const queryClient = useQueryClient()
  const { agent } = useBackendClient()
  const [reads] = useState(() => createStreamReads({ queryClient, agent }))
  // A string compares by content, so a new array with the same ids doesn't run the effect again.
  const key = sessionIds.join('\n')
  useEffect(() => reads.observe(key ? key.split('\n') : []), [reads, key])
  useEffect(() => () => reads.release(), [reads])
  return useSyncExternalStore(reads.subscribe, reads.read)
}

type StreamObserver = QueryObserver<SessionStreamState, Error, SessionStreamState, SessionStreamState, CacheKey>

function createStreamReads(source: Omit<HistoryReader, 'sessionId'>) {
  const observers = new Map<string, StreamObserver>()
  const unsubscribes = new Map<string, () => void>()
  const changes = new ListenerSet<void>((err) => reportError(err))
  let streams: StreamsBySession = new Map()
  let frame: number | undefined

  // Clears `frame` first so that later changes can ask for another one. Sessions without data yet
  // are left out of the map.
  const take = () => {
    frame = undefined
    const next = [...observers].flatMap(([id, observer]): [string, SessionStreamState][] => {
      const { data } = observer.getCurrentResult()
      if (!data) return []
      const known = streams.get(id)
      return [[id, known && hasSameTurns(known, data) ? known : data]]
    })
    // Keeping the old map matters: `useSyncExternalStore` compares by identity, and so do the
    // memos built on it.
    if (next.length === streams.size && next.every(([id, stream]) => streams.get(id) === stream)) return
    streams = new Map(next)
    changes.call()
  }
  // Many changes before the next frame share one request.
  const takeSoon = () => void (frame ??= requestAnimationFrame(take))
  const drop = (id: string) => {
    unsubscribes.get(id)?.()
    unsubscribes.delete(id)
    observers.delete(id)
  }

  return {
    observe(sessionIds: readonly string[]) {
      for (const id of [...observers.keys()].filter((known) => !sessionIds.includes(known))) drop(id)
      for (const sessionId of sessionIds.filter((id) => !observers.has(id))) {
        const observer: StreamObserver = new QueryObserver(
          source.queryClient,
          sessionStreamQuery({ ...source, sessionId }),
        )
        observers.set(sessionId, observer)
        unsubscribes.set(sessionId, observer.subscribe(takeSoon))
      }
      // Needed even without new data: it removes dropped sessions and picks up streams that were
      // already cached.
      takeSoon()
    },
    release() {
      for (const id of observers.keys()) drop(id)
      // Without this, a waiting frame would run `take` after the observers are gone.
      if (frame !== undefined) cancelAnimationFrame(frame)
      frame = undefined
    },
    read: () => streams,
    subscribe: changes.add,
  }
}
