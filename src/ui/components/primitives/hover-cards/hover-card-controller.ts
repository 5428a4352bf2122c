/*
 * Keeps the current state of one hover card and the single timeout that its waits share. Events go
 * through the reducer, and a new state first sets or clears the timeout and is then reported. When
 * the timeout fires, it comes back in as an event of its own.
 */
import { closedHoverCard, hoverCardReducer, type HoverCardEvent, type HoverCardState } from './hover-card-state.ts'

/** In milliseconds. */
export interface HoverCardDelays {
  open: number
  close: number
}

export interface HoverCardControllerOptions {
  delays(): HoverCardDelays
  /** Asked when a hover has lasted long enough; true drops the card. */
  suppressOpen?(): boolean
  onChange(next: HoverCardState, previous: HoverCardState, event: HoverCardEvent): void
}

export interface HoverCardController {
  readonly state: HoverCardState
  dispatch(event: HoverCardEvent): void
  dispose(): void
}

/** Runs the state machine of one card together with its timer. */
export function createHoverCardController(options: HoverCardControllerOptions): HoverCardController {
  let state = closedHoverCard
  let timeout: ReturnType<typeof setTimeout> | undefined

  const dispatch = (given: HoverCardEvent) => {
    // Only the end of an opening wait can be suppressed. It is turned into `hover-leave`, which
    // clears `pending` on a closed card, so the next hover starts a fresh wait.
    const isSuppressed = given.type === 'timer' && state.pending === 'open' && options.suppressOpen?.()
    const event: HoverCardEvent = isSuppressed ? { type: 'hover-leave' } : given
    const previous = state
    const next = hoverCardReducer(previous, event)
    // The reducer answers the same object when nothing changes, so there is neither a report nor a
    // new timeout then.
    if (next === previous) return

    // Stored before `onChange` runs, so that whoever is called from there reads the new state and
    // may dispatch again.
    state = next
    if (!next.pending) clearTimeout(timeout)
    else if (next.timer !== previous.timer) {
      // A new number means a new wait. A second `hover-enter` 200 ms into a wait of 300 keeps the
      // number, and the card still opens at 300.
      clearTimeout(timeout)
      timeout = setTimeout(() => dispatch({ type: 'timer' }), options.delays()[next.pending])
    }
    options.onChange(next, previous, event)
  }

  return {
    get state() {
      return state
    },
    dispatch,
    dispose: () => clearTimeout(timeout),
  }
}
