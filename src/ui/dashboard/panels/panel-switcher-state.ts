/**
 * Holds the state of a switcher that steps through panels, as a reducer without side effects.
 * Opening sets the count and the first mark; until then other actions return the same state, so a
 * late `paint` changes nothing. Whatever ends it resets to the closed state, so the marked index
 * has to be read before that.
 */
export interface PanelSwitcherState {
  open: boolean
  /** The marked entry, from 0. */
  index: number
  count: number
  /** The switcher is drawn, since the keys were held long enough. */
  painted: boolean
}

export const closedPanelSwitcher: PanelSwitcherState = { open: false, index: 0, count: 0, painted: false }

type Direction = 1 | -1

export type PanelSwitcherAction =
  | { type: 'open'; direction: Direction; count: number }
  | { type: 'step'; direction: Direction }
  | { type: 'setIndex'; index: number }
  | { type: 'paint' }
  | { type: 'itemsChanged'; index: number; count: number }
  | { type: 'controlKeyUp' | 'commitAt' | 'cancel' | 'dismiss' }

/** Whoever ends it chooses what becomes of the marked panel. */
export function panelSwitcherReducer(state: PanelSwitcherState, action: PanelSwitcherAction): PanelSwitcherState {
  if (action.type === 'open') {
    const { direction, count } = action
    if (count < 2) return closedPanelSwitcher
    // Entry 0 is passed over: of 4 entries, forwards marks 1 and backwards 3.
    return { open: true, index: direction === 1 ? 1 : count - 1, count, painted: false }
  }
  if (!state.open) return state
  const { index, count } = state
  switch (action.type) {
    case 'step':
      // Adding `count` keeps the remainder from being negative: from 0 back among 3 gives 2.
      return { ...state, index: (index + action.direction + count) % count }
    case 'setIndex':
      return { ...state, index: action.index }
    case 'paint':
      return { ...state, painted: true }
    case 'itemsChanged':
      return action.count === 0 ? closedPanelSwitcher : { ...state, index: action.index, count: action.count }
    default:
      return closedPanelSwitcher
  }
}
