export type HoverCardPhase = 'closed' | 'transient' | 'pinned'

export interface HoverCardState {
  /** `transient`: a peek that ends with the hover. `pinned`: open until somebody closes it. */
  readonly phase: HoverCardPhase
  /** What happens when the timer ends. */
  readonly pending: 'open' | 'close' | null
  /** Another one for each wait. */
  readonly timer: number
  readonly openedBy?: 'hover' | 'press' | 'keyboard' | 'host'
  /** How the card was open when it last closed. */
  readonly closedFrom?: 'transient' | 'pinned'
  /** The pointer has been in the panel since the card opened. */
  readonly entered: boolean
}

export type HoverCardEvent =
  | { type: 'hover-enter' | 'panel-enter' | 'hover-leave' | 'timer' }
  | { type: 'press' | 'keyboard-open' | 'interact' | 'close' }
  | { type: 'host'; open: boolean }

export const closedHoverCard: HoverCardState = { phase: 'closed', pending: null, timer: 0, entered: false }

/** Answers the same object when nothing changes. */
export function hoverCardReducer(state: HoverCardState, event: HoverCardEvent): HoverCardState {
  const { phase, pending } = state
  switch (event.type) {
    case 'hover-enter':
      if (phase === 'closed') return schedule(state, 'open')
      return phase === 'transient' && pending ? settle(state) : state
    case 'panel-enter': {
      const next = hoverCardReducer(state, { type: 'hover-enter' })
      return next.phase === 'closed' || next.entered ? next : { ...next, entered: true }
    }
    case 'hover-leave':
      if (phase === 'transient') return schedule(state, 'close')
      return phase === 'closed' && pending ? settle(state) : state
    case 'timer':
      if (!pending) return state
      if (phase === 'closed' && pending === 'open') return open(state, 'transient', 'hover')
      return phase === 'transient' && pending === 'close' ? close(state) : settle(state)
    case 'press':
      if (phase === 'closed') return open(state, 'pinned', 'press')
      return phase === 'transient' ? settle(state, { phase: 'pinned' }) : close(state)
    case 'keyboard-open':
      if (phase === 'closed') return open(state, 'pinned', 'keyboard')
      return phase === 'transient' ? settle(state, { phase: 'pinned' }) : state
    case 'interact':
      return phase === 'transient' ? settle(state, { phase: 'pinned' }) : state
    case 'close':
      if (phase !== 'closed') return close(state)
      return pending ? settle(state) : state
    case 'host':
      if (event.open) return phase === 'closed' ? open(state, 'pinned', 'host') : state
      return phase === 'closed' ? state : close(state)
  }
}

const schedule = (state: HoverCardState, pending: 'open' | 'close'): HoverCardState =>
  // A pointer that keeps moving must not put the card off for ever.
  state.pending === pending ? state : { ...state, pending, timer: state.timer + 1 }

const settle = (state: HoverCardState, change: Partial<HoverCardState> = {}): HoverCardState => ({
  ...state,
  ...change,
  pending: null,
})

const open = (state: HoverCardState, phase: HoverCardPhase, openedBy: HoverCardState['openedBy']) =>
  settle(state, { phase, openedBy, entered: false })

const close = (state: HoverCardState) =>
  settle(state, { phase: 'closed', closedFrom: state.phase === 'pinned' ? 'pinned' : 'transient' })
