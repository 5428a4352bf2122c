import { classifyProviderWarning, type ProviderWarning } from '#common/providers/coverage/provider-warnings.ts'
import { providerNames } from '#common/providers/provider-ids.ts'
import { rateLimitEndOf } from '../records/warnings.ts'
import type { RequestQuota } from './quota.ts'
import { targetKey, type ConnectionTarget } from './read-targets.ts'

/** How long a connection waits when the host doesn't say when its limit ends. */
const defaultHoldMs = 60_000
const longestHoldMs = 3_600_000

/** Remembers which connections have spent their rate limit. They aren't read until it ends, whoever asks. */
export function createRateLimitMemory(quota: RequestQuota) {
  const limits = new Map<string, { until: number; warning: ProviderWarning }>()

  return {
    /** The warning why a connection must not be read now; undefined when it may be. */
    warningFor(target: ConnectionTarget): ProviderWarning | undefined {
      const limit = limits.get(targetKey(target))
      if (limit && Date.now() < limit.until) return limit.warning
      if (quota.deferral(targetKey(target), true) !== 'spent') return undefined
      const { providerId, connectionId: tokenId } = target
      const message = `The rate limit of ${providerNames[providerId]} is spent. It is read again when the limit ends.`
      return { providerId, tokenId, message, kind: 'rate-limit', isAuth: false }
    },
    /** Notes the limits in warnings. Of several waiting times the longest counts, whichever answer came last. */
    record(target: ConnectionTarget, warnings: readonly ProviderWarning[]): void {
      const now = Date.now()
      for (const warning of warnings) {
        if (classifyProviderWarning(warning) !== 'rateLimit') continue
        const end = rateLimitEndOf(warning) ?? 0
        if (quota.sparesLists(targetKey(target), end)) continue
        const until = end > now ? Math.min(end, now + longestHoldMs) : now + defaultHoldMs
        if (until > (limits.get(targetKey(target))?.until ?? 0)) limits.set(targetKey(target), { until, warning })
      }
    },
    clear: (): void => {
      limits.clear()
      quota.clear()
    },
  }
}

export type RateLimitMemory = ReturnType<typeof createRateLimitMemory>
