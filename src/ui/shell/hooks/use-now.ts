import { useSyncExternalStore } from 'react'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'

const refreshMs = 30_000

let now = Date.now()
const ticks = new ListenerSet<void>()
let subscribers = 0
let timer: ReturnType<typeof setInterval> | undefined

/** One clock for the whole page. It runs while it has subscribers. */
function subscribe(listener: () => void): () => void {
  if (subscribers++ === 0) {
    now = Date.now()
    timer = setInterval(() => {
      now = Date.now()
      ticks.call()
    }, refreshMs)
  }
  const unsubscribe = ticks.add(listener)
  return () => {
    unsubscribe()
    if (--subscribers === 0) clearInterval(timer)
  }
}
const ignoreTime = () => () => {}

/** The time from which ages are counted. It goes on while `enabled`. */
export const useNow = (enabled = true): number => useSyncExternalStore(enabled ? subscribe : ignoreTime, () => now)
