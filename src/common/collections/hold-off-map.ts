import { LruMap } from './lru-map.ts'

/** Remembers a value for `wait` milliseconds, such as a failure that is not to be tried again at once. */
export class HoldOffMap<K, V> {
  readonly wait: number
  readonly #clock: { now(): number }
  readonly #held: LruMap<K, { at: number; value: V }>

  constructor(wait: number, capacity: number, clock: { now(): number } = Date) {
    this.wait = wait
    this.#clock = clock
    this.#held = new LruMap(capacity)
  }

  hold(key: K, value: V): void {
    this.#held.set(key, { at: this.#clock.now(), value })
  }

  get(key: K): V | undefined {
    const entry = this.#held.get(key)
    if (!entry) return undefined
    const age = this.#clock.now() - entry.at
    // A clock that was set back would otherwise hold the value for as long as it was set back.
    if (age >= 0 && age <= this.wait) return entry.value
    this.release(key)
    return undefined
  }

  isHeld(key: K): boolean {
    return this.get(key) !== undefined
  }

  release(key: K): void {
    this.#held.delete(key)
  }
}
