import { ListenerSet } from '#ui/foundation/client/event-hub.ts'
import { DwellPresence } from './dwell-presence.ts'

/**
 * Tells which columns of a strip the person sees, or will in a moment. Until it hears of a column, that counts as seen.
 * A column that only passes by isn't woken for it, and whoever scrolls past one comes back to it as it was.
 */
export class PreviewNearnessTracker {
  readonly #far = new Set<string>()
  readonly #presences = new Map<string, DwellPresence>()
  readonly #changed = new ListenerSet<string>()

  report(id: string, visible: boolean): void {
    const presence = this.#presences.get(id) ?? this.#watch(id)
    presence.report(visible)
    if (visible !== this.#far.has(id)) return
    if (visible) this.#far.delete(id)
    else this.#far.add(id)
    this.#changed.call(id)
  }

  #watch(id: string): DwellPresence {
    const presence = new DwellPresence({ value: true, onChange: () => this.#changed.call(id) })
    this.#presences.set(id, presence)
    return presence
  }

  isNear(id: string): boolean {
    return !this.#far.has(id)
  }

  /** A pinned column stays at work. */
  isHidden(id: string, pinned: boolean): boolean {
    return !pinned && this.#presences.get(id)?.value === false
  }

  subscribe(id: string, listener: () => void): () => void {
    return this.#changed.add((changed) => changed === id && listener())
  }

  cancelTimers(): void {
    for (const presence of this.#presences.values()) presence.cancelTimers()
  }
}
