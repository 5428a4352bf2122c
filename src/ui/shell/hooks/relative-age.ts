/*
 * Turns the gap between two times in milliseconds into one unit and a whole count, and that into a
 * short translated text.
 */
import type { Translator } from '#contract/messages/translator.ts'

export interface RelativeAge {
  unit: 'now' | 'minutes' | 'hours' | 'days' | 'months' | 'years'
  count: number
}

/**
 * Each step rounds down, so 90 minutes are 1 hour. An `at` later than `now` counts as 'now'. At
 * 364 days, 364 / 30 gives 12, which is held to 11.
 */
export function relativeAge(at: number, now: number): RelativeAge {
  const minutes = Math.floor((now - at) / 60_000)
  if (minutes < 1) return { unit: 'now', count: 0 }
  if (minutes < 60) return { unit: 'minutes', count: minutes }
  const hours = Math.floor(minutes / 60)
  if (hours < 24) return { unit: 'hours', count: hours }
  const days = Math.floor(hours / 24)
  if (days < 30) return { unit: 'days', count: days }
  // Twelve months of thirty days are not a year yet.
  if (days < 365) return { unit: 'months', count: Math.min(11, Math.floor(days / 30)) }
  return { unit: 'years', count: Math.floor(days / 365) }
}

/** As narrow as it gets: `5m`. */
export function formatRelativeTimeShort(t: Translator, at: number, now: number): string {
  const { unit, count } = relativeAge(at, now)
  return unit === 'now' ? t('time.justNowShort') : t(`time.${unit}Short`, { count })
}
