import type { Translator } from '#contract/messages/translator.ts'

/** When the model's provider drops the conversation from its cache. Times are in milliseconds. */
export type PromptCacheExpiry =
  | { kind: 'may-have-expired' }
  | { kind: 'expires-in' | 'likely-expires-in' | 'expired'; at: number }

/** What is shown of a session's prompt cache. */
export interface PromptCacheDisplay {
  expiry?: PromptCacheExpiry | undefined
  /** How many per cent of the last prompt came from the cache. */
  lastPromptShare?: number | undefined
  /** How many per cent of all prompts came from the cache; `partial` when some prompts weren't counted. */
  sessionShare?: { share: number; partial: boolean } | undefined
  /** The cache has expired, so the next prompt is charged for most of the context again. */
  nextPromptMisses?: boolean | undefined
}

const minuteMs = 60_000
const hourMs = 60 * minuteMs
const dayMs = 24 * hourMs

type DurationStyle = 'short' | 'long'

/** Writes a duration in its two largest units: 40 seconds, 4 minutes, 1 hour 20 minutes. */
export function durationText(t: Translator, ms: number, style: DurationStyle = 'short'): string {
  const length = Math.abs(ms)
  const suffix = style === 'short' ? 'Short' : 'Long'
  if (length < minuteMs) return t('time.secondsShort', { count: Math.round(length / 1000) })
  const days = Math.floor(length / dayMs)
  const hours = Math.floor((length % dayMs) / hourMs)
  const minutes = Math.floor((length % hourMs) / minuteMs)
  const parts = [
    days > 0 && t(`time.days${suffix}`, { count: days }),
    hours > 0 && t(`time.hours${suffix}`, { count: hours }),
    minutes > 0 && t(`time.minutes${suffix}`, { count: minutes }),
  ].filter((part) => part !== false)
  const [first = '', second] = parts
  return second === undefined ? first : t('time.unitPair', { first, second })
}

export function promptCacheExpiryText(
  expiry: PromptCacheExpiry,
  now: number,
  t: Translator,
  style: DurationStyle = 'short',
): string {
  if (expiry.kind === 'may-have-expired') return t('aiElements.context.cacheMayHaveExpired')
  const time = durationText(t, expiry.at - now, style)
  switch (expiry.kind) {
    case 'expires-in':
      return t('aiElements.context.cacheExpiresIn', { time })
    case 'likely-expires-in':
      return t('aiElements.context.cacheLikelyExpiresIn', { time })
    case 'expired':
      return t('aiElements.context.cacheExpiredAgo', { time })
  }
}
