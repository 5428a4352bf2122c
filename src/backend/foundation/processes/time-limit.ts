import { timerDelay } from './sleep.ts'

/** While it is open (a password prompt waits for the user), a time limit stands still. */
export interface TimeoutHold {
  isOpen(): boolean
  /** Calls the listener whenever the hold opens or closes; answers what stops that. */
  watch(listener: () => void): () => void
}

/** Calls `onExpired` once, after `ms` that the hold was not open. Answers what cancels it. A limit of 0 never expires. */
export function startTimeLimit(ms: number, onExpired: () => void, hold?: TimeoutHold): () => void {
  if (!(ms > 0)) return () => {}
  let leftMs = ms
  let startedAt = 0
  let timer: NodeJS.Timeout | undefined

  const pause = () => {
    if (!timer) return
    clearTimeout(timer)
    timer = undefined
    leftMs -= performance.now() - startedAt
  }
  const follow = () => {
    if (hold?.isOpen()) return pause()
    if (timer) return
    startedAt = performance.now()
    timer = setTimeout(() => {
      unwatch?.()
      onExpired()
    }, timerDelay(leftMs))
  }

  const unwatch = hold?.watch(follow)
  follow()
  return () => {
    unwatch?.()
    clearTimeout(timer)
  }
}
