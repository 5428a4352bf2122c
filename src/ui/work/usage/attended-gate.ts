import { ListenerSet } from '#ui/foundation/client/event-hub.ts'

export interface AttendedGateOptions {
  now?: () => number
  isAttended: () => boolean
  subscribeAttended: (listener: () => void) => () => void
  setTimer: (callback: () => void, ms: number) => unknown
  clearTimer: (timer: never) => void
  /** How long after the person has left a window it still counts as attended. */
  graceMs: number
}

export interface AttendedGate {
  isActive: () => boolean
  /** When the window began to be attended; null while it isn't. @uncalled */
  activeSince: () => number | null
  subscribe: (listener: () => void) => () => void
}

/**
 * Tells whether the person looks at the window, or has left it only a moment ago. Without listeners it keeps no timer.
 */
export function createAttendedGate(options: AttendedGateOptions): AttendedGate {
  const { now = Date.now, isAttended, subscribeAttended, setTimer, clearTimer, graceMs } = options
  const listeners = new ListenerSet<void>()
  let activeSince: number | null = now()
  let timer: unknown
  let unsubscribe: (() => void) | undefined

  const stopTimer = () => {
    if (timer !== undefined) clearTimer(timer as never)
    timer = undefined
  }
  const become = (since: number | null) => {
    activeSince = since
    listeners.call()
  }
  const evaluate = () => {
    if (isAttended()) {
      stopTimer()
      if (activeSince === null) become(now())
    } else if (activeSince !== null && timer === undefined) {
      timer = setTimer(() => {
        timer = undefined
        if (!isAttended() && activeSince !== null) become(null)
      }, graceMs)
    }
  }
  return {
    isActive: () => activeSince !== null,
    activeSince: () => activeSince,
    subscribe(listener) {
      const remove = listeners.add(listener)
      if (listeners.size === 1) {
        activeSince = now()
        unsubscribe = subscribeAttended(evaluate)
        evaluate()
      }
      return () => {
        remove()
        if (listeners.size > 0) return
        unsubscribe?.()
        unsubscribe = undefined
        stopTimer()
      }
    },
  }
}
