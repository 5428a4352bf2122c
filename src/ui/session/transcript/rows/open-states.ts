import { ListenerSet } from '#ui/foundation/client/event-hub.ts'

/** Remembers which sections are open, by a key of the section's own, such as the id of its tool call. */
export interface OpenStates {
  isOpen(key: string): boolean | undefined
  subscribe(key: string, listener: () => void): () => void
  set(key: string, open: boolean): void
}

export function createOpenStates(): OpenStates {
  const states = new Map<string, boolean>()
  const listeners = new Map<string, Set<() => void>>()
  return {
    isOpen: (key) => states.get(key),
    subscribe(key, listener) {
      const ofKey = listeners.get(key) ?? new Set()
      listeners.set(key, ofKey.add(listener))
      return () => {
        ofKey.delete(listener)
        if (ofKey.size === 0) listeners.delete(key)
      }
    },
    set(key, open) {
      if (states.get(key) === open) return
      states.set(key, open)
      listeners.get(key)?.forEach((listener) => listener())
    },
  }
}

/** The sections that have to be open, since somebody looks for what is in them. */
export interface SectionTargets {
  /** What the search has come to. */
  matchOpenId: string | null
  /** Folded, as `foldText` does. */
  needle: string
  /** The quote that the person wants to see in its place. */
  quoteOpenId: string | null
}

const noTargets: SectionTargets = { matchOpenId: null, needle: '', quoteOpenId: null }

/** Parts of a section have its id, a colon and a name of their own: they are found inside of it. */
const isInside = (openId: string | null, sectionId: string) =>
  openId !== null && (openId === sectionId || openId.startsWith(`${sectionId}:`))

/** Which sections were opened for what is in them. They stay open when the search has moved on. */
export class TargetedSections {
  #targets = noTargets
  readonly #opened = new Set<string>()
  readonly #listeners = new ListenerSet<void>()

  readonly subscribe = this.#listeners.add

  set(targets: SectionTargets): void {
    this.#targets = targets
    this.#listeners.call()
  }

  isTarget(sectionIds: readonly string[]): boolean {
    const { matchOpenId, quoteOpenId } = this.#targets
    return sectionIds.some((id) => isInside(matchOpenId, id) || isInside(quoteOpenId, id))
  }

  /** Whether a text that is only shown in part has to be shown whole. */
  needs(sectionId: string, hidden: () => string): boolean {
    const { matchOpenId, needle, quoteOpenId } = this.#targets
    return isInside(quoteOpenId, sectionId) || (isInside(matchOpenId, sectionId) && hidden().includes(needle))
  }

  isOpened = (key: string): boolean => this.#opened.has(key)

  markOpened(key: string, isOpened: boolean): void {
    if (this.#opened.has(key) === isOpened) return
    if (isOpened) this.#opened.add(key)
    else this.#opened.delete(key)
    this.#listeners.call()
  }
}
