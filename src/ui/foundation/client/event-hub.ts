import { eventNames, type BackendEventPayloads, type EventName } from '#contract/events.ts'
import type { BackendEvents, Unsubscribe } from './backend-client.ts'

interface EmitEvent {
  <Name extends EventName>(name: Name, payload: BackendEventPayloads[Name]): void
  (name: 'reconnect'): void
  (name: 'delivery-gap', gap: { all: boolean; events: readonly EventName[] }): void
}

const subscriptionName = (event: string) =>
  `on${event.replace(/(?:^|-)(\w)/g, (_, letter: string) => letter.toUpperCase())}`

/** Subscribes to an event by its name in the catalogue. */
export function hearEvent(events: BackendEvents, name: EventName, listener: (payload: never) => void): Unsubscribe {
  const subscriptions = events as unknown as Record<string, (heard: typeof listener) => Unsubscribe>
  return subscriptions[subscriptionName(name)]!(listener)
}

/** Builds one subscription function for each event of the catalogue. */
export function createEventHub(): { events: BackendEvents; emit: EmitEvent } {
  const listeners = new Map<string, ListenerSet>(
    [...eventNames, 'reconnect', 'delivery-gap'].map((name) => [name, new ListenerSet()]),
  )
  const subscriptions = [...listeners].map(([name, set]) => [subscriptionName(name), set.add])
  return {
    events: Object.fromEntries(subscriptions) as BackendEvents,
    emit: (name: string, payload?: unknown) => listeners.get(name)?.call(payload),
  }
}

/** One listener's failure is reported as the page's own, and never keeps anything from the others. */
export class ListenerSet<Value = unknown> {
  /** Replaced by each change, so that a call reaches those who listened when it began. */
  #listeners: readonly { listener: (value: Value) => void }[] = []
  readonly #report: (err: unknown) => void

  constructor(report: (err: unknown) => void = (err) => reportError(err)) {
    this.#report = report
  }

  get size(): number {
    return this.#listeners.length
  }

  readonly add = (listener: (value: Value) => void): Unsubscribe => {
    const entry = { listener }
    this.#listeners = [...this.#listeners, entry]
    return () => void (this.#listeners = this.#listeners.filter((each) => each !== entry))
  }

  call(value: Value): void {
    for (const { listener } of this.#listeners) {
      try {
        listener(value)
      } catch (err) {
        this.#report(err)
      }
    }
  }
}
