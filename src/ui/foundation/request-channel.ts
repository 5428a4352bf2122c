import { use, useEffect, useEffectEvent, type DependencyList } from 'react'
import { ListenerSet } from './client/event-hub.ts'
import { KeptViewContext, whileShown } from './kept-view.ts'

/** Takes a request by answering true. */
type Answer<Payload> = (key: string, payload: Payload) => boolean

/** Carries requests to a part of the page that may not be there yet. */
export interface RequestChannel<Payload> {
  /** A later request with the same key takes the place of one that still waits. */
  request(key: string, payload: Payload): void
  /** Is offered what waits, and whatever comes; each request is taken once. Answers how to stop. */
  answer(answer: Answer<Payload>): () => void
}

interface RequestChannelOptions {
  /** For how long a request waits for somebody to take it. */
  retain: { ttlMs: number }
}

export function createRequestChannel<Payload>({ retain: { ttlMs } }: RequestChannelOptions): RequestChannel<Payload> {
  const waiting = new Map<string, { payload: Payload; until: number }>()
  const arrivals = new ListenerSet<string>()
  return {
    request(key, payload) {
      waiting.set(key, { payload, until: performance.now() + ttlMs })
      arrivals.call(key)
    },
    answer(answer) {
      const offer = (key: string) => {
        const request = waiting.get(key)
        if (!request) return
        if (request.until < performance.now()) waiting.delete(key)
        // Whoever answers may ask for something else at once.
        else if (answer(key, request.payload) && waiting.get(key) === request) waiting.delete(key)
      }
      for (const key of waiting.keys()) offer(key)
      return arrivals.add(offer)
    },
  }
}

/** Takes requests while the component is there and seen. Those that it left are offered again when `deps` change. */
export function useAnswer<Payload>(
  channel: RequestChannel<Payload>,
  answer: Answer<Payload>,
  deps: DependencyList = [],
): void {
  const view = use(KeptViewContext)
  const take = useEffectEvent(answer)
  // oxlint-disable-next-line react-hooks/exhaustive-deps -- the caller says when it may have become ready
  useEffect(() => whileShown(view, () => channel.answer((...request) => take(...request))), [view, channel, ...deps])
}
