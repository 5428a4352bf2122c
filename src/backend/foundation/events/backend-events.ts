import { EventEmitter } from 'node:events'
import type { BackendEventPayloads } from '#contract/events.ts'
import { isCancellation } from '#common/async/cancellation.ts'
import type { FsResourceRecord, RepoRecord } from '#common/repositories/catalog.ts'
import { errorKey } from '#backend/foundation/crash-privacy/fingerprint.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'

/** Events that services announce to each other and that never leave the back end. */
export interface InternalEventPayloads {
  /** Each list is present only when it changed, and then whole. */
  'catalog-changed': {
    repos?: readonly RepoRecord[]
    fsResources?: readonly FsResourceRecord[]
    projects?: readonly unknown[]
  }
}

export type BusPayloads = BackendEventPayloads & InternalEventPayloads
export type BusEventName = keyof BusPayloads

interface TypedEmitter extends Pick<
  EventEmitter,
  'setMaxListeners' | 'listenerCount' | 'rawListeners' | 'removeAllListeners'
> {
  on<Name extends BusEventName>(eventName: Name, listener: (payload: BusPayloads[Name]) => unknown): this
  once<Name extends BusEventName>(eventName: Name, listener: (payload: BusPayloads[Name]) => unknown): this
  off<Name extends BusEventName>(eventName: Name, listener: (payload: BusPayloads[Name]) => unknown): this
  emit<Name extends BusEventName>(eventName: Name, payload: BusPayloads[Name]): boolean
}

/** Node's own types would let any event name pass, also a misspelt one. */
const TypedEmitter = EventEmitter as new () => TypedEmitter

/** More listeners of one event than this are taken for a leak. */
const maxListenersPerEvent = 100
/** A listener that keeps failing the same way is an `error` line once per so many failures or so much time. */
const repeatedFailuresPerReport = 100
const reportWindowMs = 10 * 60_000
const maxFailureKinds = 500

/**
 * The one event bus of the back end, handed to every service as `events`. A listener's failure is logged and never
 * reaches the service that announced the event; the other listeners still run.
 */
export class BackendEventEmitter extends TypedEmitter {
  readonly #logger: ScopedLogger | undefined
  readonly #now: () => number
  readonly #listenerNumbers = new WeakMap<object, number>()
  #nextListenerNumber = 0
  /** How often each listener failed, from the least to the most recently failed one. */
  readonly #failures = new Map<string, { count: number; reportedAt: number }>()

  constructor({ logger, now = Date.now }: { logger?: ScopedLogger; now?: () => number } = {}) {
    super()
    this.#logger = logger
    this.#now = now
    this.setMaxListeners(maxListenersPerEvent)
  }

  override emit<Name extends BusEventName>(eventName: Name, payload: BusPayloads[Name]): boolean {
    // A copy, with the wrappers through which one-time listeners remove themselves.
    const listeners = this.rawListeners(eventName) as RawListener[]
    const uncaught: unknown[] = []
    for (const listener of listeners) {
      const registered = listener.listener ?? listener
      try {
        const result = listener.call(this, payload)
        if (this.#logger && result instanceof Promise) {
          result.catch((err: unknown) => this.#reportFailure(registered, eventName, err))
        }
      } catch (err) {
        if (this.#logger) this.#reportFailure(registered, eventName, err)
        else uncaught.push(err)
      }
    }
    if (uncaught.length > 0) throw uncaught[0]
    return listeners.length > 0
  }

  #reportFailure(listener: object, event: string, err: unknown) {
    if (isCancellation(err)) {
      this.#logger?.debug('backend event listener was cancelled', { event, err })
      return
    }
    const key = [this.#numberOf(listener), event, errorKey(err)].join('\0')
    const now = this.#now()
    const known = this.#failures.get(key)
    const failure = known ?? { count: 0, reportedAt: now }
    failure.count++
    this.#failures.delete(key)
    this.#failures.set(key, failure)
    if (this.#failures.size > maxFailureKinds) this.#failures.delete(this.#failures.keys().next().value!)

    const fields = { event, count: failure.count, err }
    const due = failure.count % repeatedFailuresPerReport === 0 || now - failure.reportedAt >= reportWindowMs
    if (known && !due) {
      this.#logger?.debug('backend event listener failed again', fields)
      return
    }
    failure.reportedAt = now
    this.#logger?.error('backend event listener failed', fields)
  }

  #numberOf(listener: object): number {
    const number = this.#listenerNumbers.get(listener) ?? this.#nextListenerNumber++
    this.#listenerNumbers.set(listener, number)
    return number
  }
}

type RawListener = ((payload: unknown) => unknown) & { listener?: object }
