import type { Translator } from '#contract/messages/translator.ts'
import { relativeAge } from '#ui/shell/hooks/relative-age.ts'
import { timeText } from './time-text.ts'

/** The time of a message as text; undefined when the time is missing or can't be read. */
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
