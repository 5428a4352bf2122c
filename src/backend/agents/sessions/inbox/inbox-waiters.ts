/*
 * Lets callers wait until a fitting item reaches a session's inbox, and settles each wait with
 * whichever comes first: the item, the timeout or one of the two signals. An item is offered to
 * all waiters of its session and used up by none. Items stored earlier and signals aborted earlier
 * go unnoticed here, so the caller checks both before it waits.
 */
import type { InboxItem, InboxItemFilter } from '#backend/storage/tables/inbox-items.ts'

export interface InboxWait extends Pick<InboxItemFilter, 'fromSessionId' | 'kinds'> {
  /** Aborted when whoever waits gives up. */
  signal?: AbortSignal
  /** Aborted when the back end is about to end. */
  drain?: AbortSignal
  timeoutMs: number
}

export type InboxWaitOutcome = 'available' | 'timed-out' | 'cancelled' | 'interrupted'

/** Agents that wait for something to come into their inbox. */
export interface InboxWaiters {
  wait(sessionId: string, wait: InboxWait): Promise<InboxWaitOutcome>
  arrived(item: InboxItem): void
  isWaiting(sessionId: string): boolean
}

export function createInboxWaiters(): InboxWaiters {
  const waiting = new Map<string, Set<(item: InboxItem) => void>>()

  return {
    wait(sessionId, { signal, drain, timeoutMs, ...filter }) {
      const { promise, resolve } = Promise.withResolvers<InboxWaitOutcome>()
      // Undoes the steps taken so far if a later one throws. Once all are done, `move` hands them
      // to the promise, which runs them when it settles.
      using cleanup = new DisposableStack()
      const waiters = waiting.get(sessionId) ?? new Set()
      waiting.set(sessionId, waiters)
      const offer = (item: InboxItem) => {
        if (matches(item, filter)) resolve('available')
      }
      waiters.add(offer)
      cleanup.defer(() => {
        waiters.delete(offer)
        // Without this, `isWaiting` would stay true after the last waiter has left.
        if (waiters.size === 0 && waiting.get(sessionId) === waiters) waiting.delete(sessionId)
      })
      // Unreferenced, so that an open wait does not keep the process alive.
      const timer = setTimeout(resolve, timeoutMs, 'timed-out').unref()
      cleanup.defer(() => clearTimeout(timer))
      for (const [source, outcome] of [
        [signal, 'cancelled'],
        [drain, 'interrupted'],
      ] as const) {
        const stop = () => resolve(outcome)
        source?.addEventListener('abort', stop)
        cleanup.defer(() => source?.removeEventListener('abort', stop))
      }
      const waited = cleanup.move()
      return promise.finally(() => waited.dispose())
    },
    arrived(item) {
      for (const offer of waiting.get(item.sessionId) ?? []) offer(item)
    },
    isWaiting: (sessionId) => waiting.has(sessionId),
  }
}

/**
 * An undefined sender fits all items, while null fits only those of the system. An empty `kinds`
 * fits none.
 */
function matches({ kind, fromSessionId: sender }: InboxItem, { fromSessionId, kinds }: InboxItemFilter): boolean {
  return (fromSessionId === undefined || fromSessionId === sender) && (!kinds || kinds.includes(kind))
}
