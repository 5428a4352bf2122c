import { useLayoutEffect, useState, useSyncExternalStore } from 'react'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'

/** Drawing that takes less time than this doesn't slow the page down noticeably. */
const quickDrawMs = 50
/** After a slow draw, this many times its duration is left for the rest of the page. */
const restFactor = 2
/**
 * The longest pause after a draw. A timer of a background page can be a minute late, which must not count as slow
 * drawing.
 */
const longestRestMs = 3000

/**
 * A value that changes with every few letters, such as a long list or table that is being written. When its readers
 * draw it slowly, they are told of fewer changes.
 */
export interface PacedValue<T> {
  get: () => T
  set(value: T, options?: { atOnce: boolean }): void
  subscribe: (listener: () => void) => () => void
}

export function createPacedValue<T>(initial: T): PacedValue<T> {
  let current = initial
  let latest = initial
  /** Set from the beginning of a draw until the pause after it has ended. */
  let timer: ReturnType<typeof setTimeout> | undefined
  const listeners = new ListenerSet<void>()

  function show(): void {
    clearTimeout(timer)
    current = latest
    const startedAt = performance.now()
    // The browser comes to this after the draw, and late when an agent writes fast: until then nothing is drawn anew.
    timer = setTimeout(() => {
      const tookMs = performance.now() - startedAt
      if (tookMs > quickDrawMs) timer = setTimeout(settle, Math.min(tookMs * restFactor, longestRestMs))
      else settle()
    })
    listeners.call()
  }

  function settle(): void {
    timer = undefined
    if (latest !== current) show()
  }

  return {
    get: () => current,
    set(value, { atOnce } = { atOnce: false }) {
      if (latest === value) return
      latest = value
      if (timer === undefined || atOnce) show()
    },
    subscribe: listeners.add,
  }
}

/** The value, or for a moment an earlier one when the component draws it slowly. */
export function usePacedValue<T>(value: T): T {
  const [paced] = useState(() => createPacedValue(value))
  useLayoutEffect(() => paced.set(value), [paced, value])
  return useSyncExternalStore(paced.subscribe, paced.get)
}
