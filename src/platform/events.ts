/*
 * Wraps Node's emitter so that event names and listener arguments are checked by type, and makes
 * events whose default a listener can call off.
 */
import { EventEmitter } from 'node:events'
import type { PreventableEvent } from './window.ts'

/** A typed emitter whose `on` answers how to stop listening. */
export class Events<Map extends Record<keyof Map, unknown[]>> {
  /**
   * Zero lifts Node's limit, so many listeners on one event bring no leak warning.
   */
  readonly #emitter = new EventEmitter().setMaxListeners(0)

  on<Name extends keyof Map & string>(name: Name, listener: (...args: Map[Name]) => void): () => void {
    const heard = listener as (...args: unknown[]) => void
    this.#emitter.on(name, heard)
    // Removal goes by identity, so this must be the same function that was added.
    return () => this.#emitter.off(name, heard)
  }

  emit<Name extends keyof Map & string>(name: Name, ...args: Map[Name]): void {
    this.#emitter.emit(name, ...args)
  }

  has(name: keyof Map & string): boolean {
    return this.#emitter.listenerCount(name) > 0
  }
}

export function createPreventableEvent(): PreventableEvent {
  let defaultPrevented = false
  return {
    get defaultPrevented() {
      return defaultPrevented
    },
    // Sets the variable that the getter reads, so the emitter sees the change after its listeners
    // ran.
    preventDefault: () => void (defaultPrevented = true),
  }
}
