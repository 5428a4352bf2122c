import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'

export interface Picks {
  /** Only ids of what is listed. */
  ids: ReadonlySet<string>
  /** Only these can be picked while a section is cleaned up. */
  candidates: ReadonlySet<string> | null
  sectionKey: string | null
  set: (id: string, picked: boolean) => void
  /** From the one that was picked last up to this one. */
  setRange: (id: string) => void
  startCleanup: (sectionKey: string, candidates: readonly string[], picked: readonly string[]) => void
  clear: () => void
}

interface PickState {
  ids: ReadonlySet<string>
  lastId: string | null
  cleanup: { scope: string; sectionKey: string; candidates: ReadonlySet<string> } | null
}

const nothing: PickState = { ids: new Set(), lastId: null, cleanup: null }
/** A look at another page leaves them as they are. */
const pickState = createPageValue(nothing)

/**
 * Keeps which of the listed rows the person has picked. `listed`: in the order on screen. `scope`: another one for
 * every list with other sections, in which a clean-up rests until the person comes back.
 */
export function usePicks(listed: readonly string[], scope: string): Picks {
  const stored = usePageValue(pickState)
  const state = stored.cleanup && stored.cleanup.scope !== scope ? nothing : stored
  const isListed = new Set(listed)
  const ids = new Set([...state.ids].filter((id) => isListed.has(id)))
  const { cleanup } = state
  const mayPick = (id: string) => isListed.has(id) && (!cleanup || cleanup.candidates.has(id))
  return {
    ids,
    candidates: cleanup?.candidates ?? null,
    sectionKey: cleanup?.sectionKey ?? null,
    set(id, picked) {
      if (!mayPick(id)) return
      const next = new Set(ids)
      if (picked) next.add(id)
      else next.delete(id)
      pickState.set({ ids: next, lastId: id, cleanup })
    },
    setRange(id) {
      const [from, to] = [listed.indexOf(state.lastId ?? id), listed.indexOf(id)]
      const range = listed.slice(Math.min(from < 0 ? to : from, to), Math.max(from, to) + 1)
      pickState.set({ ids: new Set([...ids, ...range.filter(mayPick)]), lastId: id, cleanup })
    },
    startCleanup: (sectionKey, candidates, picked) =>
      pickState.set({
        ids: new Set(picked),
        lastId: null,
        cleanup: { scope, sectionKey, candidates: new Set(candidates) },
      }),
    clear: () => pickState.set(nothing),
  }
}
