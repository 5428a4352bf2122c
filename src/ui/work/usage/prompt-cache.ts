import type { Translator } from '#contract/messages/translator.ts'

/** When the model's provider forgets the conversation so far; times are milliseconds. */
export type PromptCacheExpiry =
  | { kind: 'may-have-expired' }
  | { kind: 'expires-in' | 'likely-expires-in' | 'expired'; at: number }

/** What a session's usage says of its prompt cache. */
export interface PromptCacheDisplay {
  expiry?: PromptCacheExpiry | undefined
  /** Percent of the last prompt that came from the cache. */
  lastPromptShare?: number | undefined
  /** Of all prompts; `partial` when some of them were not counted. */
  sessionShare?: { share: number; partial: boolean } | undefined
  /** The next prompt will read most of the context anew. */
  nextPromptMisses?: boolean | undefined
}

const minuteMs = 60_000
const hourMs = 60 * minuteMs
const dayMs = 24 * hourMs

type DurationStyle = 'short' | 'long'

/** In the two largest units that say something: 40 seconds, 4 minutes, 1 hour 20 minutes. */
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
