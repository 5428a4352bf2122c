import { useSyncExternalStore } from 'react'
import type { Translator } from '#contract/messages/translator.ts'
import { relativeAge, timeText } from '#ui/session/transcript/stream/turn-retry/time-text.ts'

const refreshMs = 30_000

let now = Date.now()
const listeners = new Set<() => void>()
let timer: ReturnType<typeof setInterval> | undefined

/** One clock for all rows: it runs while somebody looks at it. */
function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  if (!timer) {
    // It has stood still since somebody last looked.
    now = Date.now()
    timer = setInterval(() => {
      now = Date.now()
      listeners.forEach((tell) => tell())
    }, refreshMs)
  }
  return () => {
    listeners.delete(listener)
    if (listeners.size > 0) return
    clearInterval(timer)
    timer = undefined
  }
}
const ignoreTime = () => () => {}

/** The time by which ages are told. It goes on while `enabled`. */
export const useNow = (enabled = true): number => useSyncExternalStore(enabled ? subscribe : ignoreTime, () => now)

/** Nothing for a time that is missing or can't be read. */
export function messageTimeText(t: Translator, timestamp: string | undefined, at: number): string | undefined {
  const time = Date.parse(timestamp ?? '')
  return Number.isNaN(time) ? undefined : timeText(time, at, t.locale)
}

export function messageAgeText(t: Translator, timestamp: string | undefined, at: number): string | undefined {
  const time = Date.parse(timestamp ?? '')
  if (Number.isNaN(time)) return undefined
  const { unit, count } = relativeAge(time, at)
  return unit === 'now' ? t('time.justNow') : t(`time.${unit}Ago`, { count })
}
