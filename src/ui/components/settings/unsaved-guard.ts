import { createPageValue, type PageValue } from '#ui/foundation/page-value.ts'

export interface SubpageState {
  dirty: boolean
  /** Answers whether everything was saved. Null while what is there can't be saved. */
  save: (() => Promise<boolean>) | null
}

export const cleanSubpage: SubpageState = { dirty: false, save: null }

interface Departure {
  go: () => void
  stay: () => void
}

/** Stands between a subpage with edits and every way out of it. */
export interface UnsavedGuard {
  report: (subpage: SubpageState) => void
  isDirty: () => boolean
  canSave: () => boolean
  save: () => Promise<boolean>
  /** Runs `go` at once, or when the person has agreed to leave; else `stay`. */
  request: (go: () => void, stay?: () => void) => void
  /** What waits for the person's answer. */
  departure: Pick<PageValue<Departure | null>, 'read' | 'subscribe'>
  answer: (leaves: boolean) => void
}

export function createUnsavedGuard(): UnsavedGuard {
  let subpage = cleanSubpage
  const departure = createPageValue<Departure | null>(null)
  return {
    report: (next) => void (subpage = next),
    isDirty: () => subpage.dirty,
    canSave: () => subpage.save !== null,
    save: async () => (await subpage.save?.()) ?? false,
    request(go, stay = () => {}) {
      if (!subpage.dirty) return go()
      departure.read()?.stay()
      departure.set({ go, stay })
    },
    departure,
    answer(leaves) {
      const asked = departure.read()
      departure.set(null)
      if (!leaves) return asked?.stay()
      // The way out may itself be a navigation, which would be asked about again.
      subpage = cleanSubpage
      asked?.go()
    },
  }
}

/** The guard of the settings which this page shows, for whoever would take them away. */
export const shownGuard = createPageValue<UnsavedGuard | null>(null)
