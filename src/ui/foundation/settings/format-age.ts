import { minuteMs } from '#common/schedules/time-zones.ts'
import { formatRelativeTime } from '#common/text/format-date.ts'
import type { Translator } from '#contract/messages/translator.ts'

/** How long ago something was. The page's clock goes on twice a minute, and may be behind what has just happened. */
export const formatAge = (t: Translator, at: number, now: number, short = false): string =>
  now - at < minuteMs ? formatRelativeTime(at, false, at + 1, t.locale) : formatRelativeTime(at, short, now, t.locale)
