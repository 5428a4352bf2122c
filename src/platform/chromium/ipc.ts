/*
 * Routes messages from pages to functions registered under a channel name. Invoke and sync
 * channels have at most one handler each, whose result or error goes back through `answer` as an
 * outcome; a message of another kind goes to a set of listeners and gets no answer. `take` looks
 * registrations up when a message comes, so a handler has to be there before the first message for
 * it.
 */
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { MessageFromPage } from '#bridge/page-channels.ts'
import type { Page } from '../page.ts'
import type { Ipc } from '../shell.ts'
import { writeAhead, type Outcome } from './outcome-text.ts'

type Handler = (sender: Page, ...args: unknown[]) => unknown

/** The channels of the main process, and how a page's message finds its way to them. */
export interface IpcHost extends Ipc {
  /** `answer` is called once for an `invoke` or `sync` message, for the latter before this returns. */
  take(sender: Page, message: MessageFromPage, answer: (outcome: Outcome) => void): void
}

export function createIpc(logger: ScopedLogger): IpcHost {
  const handlers = { invoke: new Map<string, Handler>(), sync: new Map<string, Handler>() }
  const listeners = new Map<string, Set<Handler>>()

  // The kinds have separate maps, so one channel name may have a handler of each.
  const register = (kind: 'invoke' | 'sync', channel: string, handler: Handler) => {
    if (handlers[kind].has(channel)) throw new Error(`The channel "${channel}" already has a handler`)
    handlers[kind].set(channel, handler)
  }
  const fail = (err: unknown): Outcome => [false, err instanceof Error ? err : new Error(String(err))]

  return {
    handle: (channel, handler) => register('invoke', channel, handler),
    handleSync: (channel, handler) => register('sync', channel, handler),
    remove(channel) {
      handlers.invoke.delete(channel)
      handlers.sync.delete(channel)
    },
    on(channel, listener) {
      const known = listeners.get(channel) ?? new Set()
      listeners.set(channel, known.add(listener))
      // A listener added twice is in the set once, so either returned function ends it.
      return () => void known.delete(listener)
    },
    writeAhead,
    take(sender, [kind, , channel, args], answer) {
      if (kind === 'invoke' || kind === 'sync') {
        const handler = handlers[kind].get(channel)
        if (!handler) return answer(fail(new Error(`Nothing answers the channel "${channel}"`)))
        if (kind === 'invoke') {
          // `Promise.try` makes a rejection of a handler that throws at once, so both ways to fail
          // reach `fail`.
          void Promise.try(handler, sender, ...args).then(
            (value) => answer([true, value]),
            (err) => answer(fail(err)),
          )
          return
        }
        try {
          // A promise is not awaited here: it would itself become the value.
          answer([true, handler(sender, ...args)])
        } catch (err) {
          answer(fail(err))
        }
        return
      }
      for (const listener of listeners.get(channel) ?? []) {
        try {
          listener(sender, ...args)
        } catch (err) {
          logger.error('a listener failed on a message of a page', { channel, err })
        }
      }
    },
  }
}
