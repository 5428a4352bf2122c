import { ListenerSet } from '#ui/foundation/client/event-hub.ts'

/** Remembers which sections are open, by a key such as the id of a tool call. */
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

/** The sections that have to be open because something in them is searched for. */
export interface SectionTargets {
  /** The section that contains the current match. */
  matchOpenId: string | null
  /** The searched text, as `foldText` writes it. */
  needle: string
  /** The section that contains the quote to show. */
  quoteOpenId: string | null
}

const noTargets: SectionTargets = { matchOpenId: null, needle: '', quoteOpenId: null }

/** Whether an id belongs to a part of a section: such ids are the section's, followed by a colon and a name. */
const isInside = (openId: string | null, sectionId: string) =>
  openId !== null && (openId === sectionId || openId.startsWith(`${sectionId}:`))

/** The sections that were opened for a target. They stay open when the search moves on. */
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

  /** Whether a partly shown text has to be shown whole, because its hidden part contains the target. */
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
