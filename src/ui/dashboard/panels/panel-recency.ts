import { mostOpenItems } from '../page/dashboard-search.ts'

/** In which order the panels were used; also of some that are closed. */
export interface PanelRecencyState {
  recent: readonly string[]
  open: readonly string[]
  active: string | null
  /** What the last move by an arrow key made active. */
  arrowReached: string | null
  /** Where such a move leads. */
  arrowTo: string | null
  /** Not remembered once they are closed. */
  forget: readonly string[]
}

export const noPanelRecency: PanelRecencyState = {
  recent: [],
  open: [],
  active: null,
  arrowReached: null,
  arrowTo: null,
  forget: [],
}

const isSameList = (one: readonly string[], other: readonly string[]) =>
  one.length === other.length && one.every((id, index) => id === other[index])

/** The active one comes first, then the others as they were used, then those that are new. */
function orderByUse(recent: readonly string[], allowed: readonly string[], active: string | null): string[] {
  const known = new Set(allowed)
  return [...new Set([...(active === null ? [] : [active]), ...recent, ...allowed])].filter((id) => known.has(id))
}

export function updatePanelRecency(
  state: PanelRecencyState,
  open: readonly string[],
  active: string | null,
): PanelRecencyState {
  if (active === state.active && isSameList(open, state.open)) return state
  const isArrowMove = active !== null && active !== state.active && active === state.arrowTo
  const forgotten = new Set(
    state.open.filter(
      (id) => !open.includes(id) && (state.forget.includes(id) || (isArrowMove && id === state.arrowReached)),
    ),
  )
  const remembered = state.recent.filter((id) => !open.includes(id) && !forgotten.has(id)).slice(0, mostOpenItems)
  return {
    recent: orderByUse(state.recent, [...open, ...remembered], active),
    open,
    active,
    arrowReached: active === state.active ? state.arrowReached : isArrowMove ? active : null,
    arrowTo: null,
    forget: [],
  }
}
