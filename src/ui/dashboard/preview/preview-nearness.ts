import { ListenerSet } from '#ui/foundation/client/event-hub.ts'

/** Whoever scrolls past a column comes back to it as it was. */
const hideAfterMs = 2000

/** Which columns of a strip the person sees, or will in a moment. Until it hears of a column, it counts as seen. */
export class PreviewNearnessTracker {
  readonly #far = new Set<string>()
  readonly #hidden = new Set<string>()
  readonly #timers = new Map<string, ReturnType<typeof setTimeout>>()
  readonly #changed = new ListenerSet<string>()

  report(id: string, visible: boolean): void {
    if (visible !== this.#far.has(id)) return
    clearTimeout(this.#timers.get(id))
    this.#timers.delete(id)
    if (visible) {
      this.#far.delete(id)
      this.#hidden.delete(id)
    } else {
      this.#far.add(id)
      const timer = setTimeout(() => {
        this.#timers.delete(id)
        this.#hidden.add(id)
        this.#changed.call(id)
      }, hideAfterMs)
      this.#timers.set(id, timer)
    }
    this.#changed.call(id)
  }

  isNear(id: string): boolean {
    return !this.#far.has(id)
  }

  /** A pinned column stays at work. */
  isHidden(id: string, pinned: boolean): boolean {
    return !pinned && this.#hidden.has(id)
  }

  subscribe(id: string, listener: () => void): () => void {
    return this.#changed.add((changed) => changed === id && listener())
  }

  cancelTimers(): void {
    for (const timer of this.#timers.values()) clearTimeout(timer)
    this.#timers.clear()
  }
}
