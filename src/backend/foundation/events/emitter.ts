import { Logger } from '#backend/foundation/logging/log-scope.ts'

/** Adds a listener and answers a function that removes it. */
export type Subscribe<T> = (listener: (value: T) => void) => () => void

/** One event of one object. A listener's failure is logged, and reaches neither the other listeners nor who fired. */
export class Emitter<T> {
  readonly #subscriptions = new Set<{ listener: (value: T) => void }>()

  readonly event: Subscribe<T> = (listener) => {
    const subscription = { listener }
    this.#subscriptions.add(subscription)
    return () => void this.#subscriptions.delete(subscription)
  }

  fire(value: T): void {
    for (const subscription of Array.from(this.#subscriptions)) {
      try {
        if (this.#subscriptions.has(subscription)) subscription.listener(value)
      } catch (err) {
        Logger.error(err, 'event listener failed')
      }
    }
  }

  dispose(): void {
    this.#subscriptions.clear()
  }
}
