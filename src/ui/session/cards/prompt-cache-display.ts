/*
 * Turns a session's reading of its prompt cache into what the interface shows: when the cache
 * expires, and what share of the tokens came from it.
 */
import type { CacheCounts, CacheLifetime, PromptCacheReading } from '#common/session/prompt-cache.ts'
import type { PromptCacheDisplay, PromptCacheExpiry } from '#ui/work/usage/prompt-cache.ts'

const minuteMs = 60_000

/** What is shown of a session's prompt cache at a given time; undefined for an agent that doesn't report it. */
export function promptCacheDisplay(
  reading: PromptCacheReading | undefined,
  now: number,
): PromptCacheDisplay | undefined {
  if (!reading) return undefined
  const { lastRequest, lastTurn, lifetime, turnTotal } = reading
  // The expiry is undefined unless both the last request and the lifetime are known; the shares
  // are worked out regardless.
  const expiry = lastRequest && lifetime && expiryOf(Date.parse(lastRequest.at), lifetime, now)
  const sessionShare = cachedShare(turnTotal)
  return {
    expiry,
    lastPromptShare: cachedShare(lastTurn),
    sessionShare:
      sessionShare === undefined ? undefined : { share: sessionShare, partial: turnTotal?.partial === true },
    nextPromptMisses: expiry?.kind === 'expired',
  }
}

/**
 * With minutes 5 and maxMinutes 60, a cache used at 12:00 expires in some time until 12:05, may
 * have expired until 13:00, and has expired from then on. Without maxMinutes both ends coincide
 * and the middle state is skipped, unless the lifetime is only likely: then it never counts as
 * expired.
 */
function expiryOf(
  usedAt: number,
  { minutes, maxMinutes = minutes, likely }: CacheLifetime,
  now: number,
): PromptCacheExpiry {
  const at = usedAt + minutes * minuteMs
  const lastAt = usedAt + maxMinutes * minuteMs
  if (now < at) return { kind: likely ? 'likely-expires-in' : 'expires-in', at }
  return now < lastAt || likely ? { kind: 'may-have-expired' } : { kind: 'expired', at: lastAt }
}

function cachedShare(counts: CacheCounts | undefined): number | undefined {
  if (!counts) return undefined
  const { input, cacheRead, cacheWrite } = counts
  const total = input + cacheRead + cacheWrite
  // Input 100, read 850 and written 50 give 85. A total of zero gives undefined instead of a
  // division by zero.
  return total > 0 ? Math.round((cacheRead / total) * 100) : undefined
}
