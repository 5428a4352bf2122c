import { useLayoutEffect, useState, useSyncExternalStore } from 'react'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'

/** A long list or table is drawn as a whole with each change. One that takes no longer than this never holds up the page. */
const quickDrawMs = 50
/** After a slow draw, the page has this many times as long for everything else. */
const restFactor = 2
/** Timers of a page in the background are late by up to a minute, which says nothing about its drawing. */
const longestRestMs = 3000

/** What changes with every few letters. Its readers are told of all changes, or of fewer when they draw it slowly. */
export interface PacedValue<T> {
  get: () => T
  set(value: T, options?: { atOnce: boolean }): void
  subscribe: (listener: () => void) => () => void
}

export function createPacedValue<T>(initial: T): PacedValue<T> {
  let current = initial
  let latest = initial
  /** Runs from the beginning of a draw until the page has rested from it. */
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

/** The value, or for a moment an earlier one when the component takes long to draw it. */
export function usePacedValue<T>(value: T): T {
  const [paced] = useState(() => createPacedValue(value))
  useLayoutEffect(() => paced.set(value), [paced, value])
  return useSyncExternalStore(paced.subscribe, paced.get)
}
