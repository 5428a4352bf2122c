export interface KeyCapTiming {
  /** The time until a held key repeats. */
  repeatDelayMs: number
  repeatIntervalMs: number
  /** The time until a held key offers its alternate. */
  holdArmMs: number
  /** How far a finger may move during a hold: it never lies quite still. */
  holdSlopPx: number
  /** How far up a swipe has to go to type the alternate. */
  swipePx: number
  /** Beyond this distance the press is cancelled. */
  cancelPx: number
}

export const keyCapTiming: KeyCapTiming = {
  repeatDelayMs: 400,
  repeatIntervalMs: 60,
  holdArmMs: 350,
  holdSlopPx: 8,
  swipePx: 18,
  cancelPx: 28,
}

export interface KeyCapActions {
  primary(isFirst: boolean): void
  /** Called when lifting the finger would type the alternate, or no longer would. */
  armed(isArmed: boolean): void
  alternate(): void
}

export interface KeyCapGesture {
  move(x: number, y: number): void
  release(): void
  cancel(): void
}

interface KeyCapGestureOptions {
  start: { x: number; y: number }
  mode: 'repeat' | 'hold'
  actions: KeyCapActions
  /** Starts a timer; answers a function that cancels it. */
  setTimer: (run: () => void, ms: number) => () => void
  timing?: KeyCapTiming
}

/** Recognises what a press of an on-screen key is: a tap, a hold or a swipe up. */
export function createKeyCapGesture({
  start,
  mode,
  actions,
  setTimer,
  timing = keyCapTiming,
}: KeyCapGestureOptions): KeyCapGesture {
  const { repeatDelayMs, repeatIntervalMs, holdArmMs, holdSlopPx, swipePx, cancelPx } = timing
  let state: 'pressed' | 'repeating' | 'held' | 'swiped' | 'done' = 'pressed'
  let distance = 0

  const repeat = () => {
    actions.primary(false)
    cancelTimer = setTimer(repeat, repeatIntervalMs)
  }
  let cancelTimer = setTimer(
    () => {
      if (state !== 'pressed') return
      if (mode === 'repeat') {
        state = 'repeating'
        actions.primary(true)
        cancelTimer = setTimer(repeat, repeatIntervalMs)
      } else arm('held')
    },
    mode === 'repeat' ? repeatDelayMs : holdArmMs,
  )

  function arm(next: 'held' | 'swiped') {
    state = next
    actions.armed(true)
  }
  function disarm(next: 'pressed' | 'done') {
    if (state === 'held' || state === 'swiped') actions.armed(false)
    state = next
  }

  return {
    move(x, y) {
      if (state === 'done' || state === 'repeating') return
      const [across, up] = [Math.abs(x - start.x), start.y - y]
      distance = Math.hypot(across, up)
      if (distance > holdSlopPx) cancelTimer()
      const isSwipe = up >= swipePx && up > across
      if (state === 'pressed' && isSwipe) arm('swiped')
      else if (state === 'swiped' && up < swipePx) disarm('pressed')
      else if (state === 'held' && distance > cancelPx && !isSwipe) disarm('pressed')
    },
    release() {
      cancelTimer()
      const ended = state
      disarm('done')
      if (ended === 'swiped' || ended === 'held') actions.alternate()
      if (ended === 'pressed' && distance <= cancelPx) actions.primary(true)
    },
    cancel() {
      cancelTimer()
      disarm('done')
    },
  }
}
