import { timerDelay } from './sleep.ts'

/** Stops a time limit for as long as it is open, such as while a password prompt waits for the user. */
export interface TimeoutHold {
  isOpen(): boolean
  /** Calls the listener whenever the hold opens or closes. Answers a function that ends this. */
  watch(listener: () => void): () => void
}

/**
 * Calls `onExpired` once, after `ms` during which the hold was not open. Answers a function that cancels the limit. A
 * limit of 0 never expires.
 */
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
