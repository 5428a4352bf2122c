import type { UsageErrorCode, UsageResult, UsageSnapshot } from '#common/agents/usage.ts'
import { exhaustedWindows, isWindowCurrent } from '#backend/agents/launch/usage/snapshot-rules.ts'
import { timeText } from '#backend/tools/text/time-text.ts'

const freshForMs = 1_800_000
const knownForMs = 86_400_000
/** The errors that mean that an account has no usage that could be read. */
const unsupportedCodes = new Set<UsageErrorCode>(['unsupported', 'host-unsupported', 'scope-limited'])

export function usageExhaustionMarks(snapshot: UsageSnapshot, now: number) {
  const windows = exhaustedWindows(snapshot, now)
  const resets = windows.flatMap(({ resetAt }) => (timeText(resetAt) ? resetAt! : []))
  const quota = snapshot.quotaExhausted
  return {
    ...(windows.length > 0 && { exhausted: true, exhaustedUntil: timeText(Math.max(...resets)) }),
    ...(quota &&
      isWindowCurrent(quota, now) && { premiumExhausted: true, premiumExhaustedUntil: timeText(quota.resetAt) }),
  }
}

/** Whether a reading still holds although it is old: that of a limit does, as long as its reset is still to come. */
function outlastsItsAge(snapshot: UsageSnapshot, now: number): boolean {
  const { exhaustedUntil, premiumExhaustedUntil } = usageExhaustionMarks(snapshot, now)
  return (exhaustedUntil ?? premiumExhaustedUntil) !== undefined
}

/** How much of an account's plan is used, as agents are told. `entry` is absent for an agent that reports no usage. */
export function accountUsageStatus(
  entry: Pick<UsageResult, 'snapshot' | 'error'> | null | undefined,
  now: number,
  mayBeFresh: boolean,
) {
  if (!entry) return { status: 'unsupported' }
  const { snapshot, error: failure } = entry
  const retryAt = failure ? failure.fetchedAt + (failure.retryAfterMs ?? NaN) : NaN
  const error = failure ? { code: failure.code, retryAfter: retryAt > now ? timeText(retryAt) : undefined } : undefined
  const readAt = timeText(snapshot?.fetchedAt)
  const age = snapshot ? now - snapshot.fetchedAt : Infinity
  if (!snapshot || (age > knownForMs && !outlastsItsAge(snapshot, now))) {
    return { status: failure && unsupportedCodes.has(failure.code) ? 'unsupported' : 'unavailable', readAt, error }
  }

  const { usedCredits, planBalance: balance, extraUsage: extra } = snapshot
  const windows = snapshot.windows
    .filter((window) => isWindowCurrent(window, now))
    .map(({ kind, label, usedPct, resetAt }) => ({
      kind,
      model: label,
      usedPct: Math.round(usedPct),
      resetAt: timeText(resetAt),
    }))
  return {
    status: age <= freshForMs && !failure && mayBeFresh ? 'fresh' : 'stale',
    readAt,
    ...usageExhaustionMarks(snapshot, now),
    windows: windows.length > 0 ? windows : undefined,
    usedCredits,
    planBalance: balance && {
      planName: balance.planName ?? undefined,
      remaining: balance.remaining,
      includedPerCycle: balance.includedPerCycle,
      unit: balance.unit,
    },
    extraUsage: extra && { usedCredits: extra.usedCredits, monthlyLimit: extra.monthlyLimit },
    error,
  }
}
