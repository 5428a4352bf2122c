import { formatRelativeTime } from '#common/text/format-date.ts'
import type { Translator } from '#contract/messages/translator.ts'

/** How long ago something was. The page's clock may be behind what has just happened, and no time at all would be "in 0 s". */
export const formatAge = (t: Translator, at: number, now: number, short = false): string =>
  formatRelativeTime(at, short, Math.max(at + 1, now), t.locale)
