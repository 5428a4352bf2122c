import { normalizeUsedPercentage, planWindowKinds, planWindowMs } from '#common/agents/usage.ts'
import type { PlanWindowKind, RateLimitReading, UsageReading, UsageWindow } from '#common/agents/usage.ts'
import { finiteNumberOf, isRecord, recordOf, recordsOf, textOf, type JsonRecord } from '#common/json/read.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { absoluteTimeOf } from '#backend/agents/adapters/shared/usage-errors.ts'
import { codexId } from '../home.ts'

const windowNames: Record<PlanWindowKind, string> = { '5h': 'five_hour', '7d': 'seven_day' }
const minuteMs = 60_000

/** The kind of a usage window by its length. Some versions count a minute short. */
export const kindOfMinutes = (minutes: unknown) =>
  planWindowKinds.find((kind) => Math.abs(planWindowMs[kind] / minuteMs - (finiteNumberOf(minutes) ?? 0)) <= 1)

function windowsOf(limit: JsonRecord) {
  return recordsOf([limit.primary, limit.secondary]).flatMap((window) => {
    const kind = kindOfMinutes(window.windowDurationMins)
    return kind ? { kind, window, used: finiteNumberOf(window.usedPercent) } : []
  })
}

export function readCodexRateLimits(message: unknown): RateLimitReading[] {
  if (!isRecord(message) || message.limitId !== codexId) return []
  return windowsOf(message).flatMap(({ kind, window, used }) =>
    used === undefined
      ? []
      : { window: windowNames[kind], usedPercentage: used, resetsAt: finiteNumberOf(window.resetsAt) ?? null },
  )
}

/**
 * The usage in an answer to `account/rateLimits/read`. Null when it holds no limits, undefined when it cannot be read.
 */
export function parsePlanUsage(answer: unknown, now: number, logger?: ScopedLogger): UsageReading | null | undefined {
  const { rateLimits, rateLimitsByLimitId, rateLimitResetCredits } = recordOf(answer) ?? {}
  if (rateLimits == null) return null
  const limit = recordOf(recordOf(rateLimitsByLimitId)?.[codexId] ?? rateLimits)
  if (!isRecord(rateLimits) || !limit || (limit.limitId ?? codexId) !== codexId) return undefined
  const windows = windowsOf(limit).flatMap(({ kind, window, used }): UsageWindow[] => {
    if (used === undefined) {
      logger?.debug('codex session usage window unreadable', { kind, keys: Object.keys(window) })
      return []
    }
    const resetAt = absoluteTimeOf(finiteNumberOf(window.resetsAt))
    const durationMs = resetAt === undefined ? null : planWindowMs[kind]
    return [{ kind, usedPct: normalizeUsedPercentage(used), resetAt: resetAt ?? now + planWindowMs[kind], durationMs }]
  })
  if (windows.length === 0) return undefined

  const { availableCount: count, credits: listed } = recordOf(rateLimitResetCredits) ?? {}
  const availableCount = Number.isInteger(count) && (count as number) >= 0 ? (count as number) : null
  const credits = recordsOf(listed)
    .filter(({ id, status = 'available' }) => textOf(id) && status === 'available')
    .map(({ id, expiresAt }) => ({ id: id as string, expiresAt: absoluteTimeOf(expiresAt) ?? null }))
    .sort((a, b) => (a.expiresAt ?? Number.MAX_VALUE) - (b.expiresAt ?? Number.MAX_VALUE))
  const resetCredits = availableCount && { availableCount, credits: credits.slice(0, availableCount) }
  const snapshot = { adapterId: codexId, fetchedAt: now, windows, ...(resetCredits && { resetCredits }) }
  return { snapshot, modelWindowsKnown: true, resetCreditCount: availableCount }
}

const expectedKeys = ['reset_at', 'resets_at', 'reset_after_seconds', 'resets_in_seconds']
const knownKeys = [...expectedKeys, 'used_percent', 'used_percentage', 'limit_window_seconds', 'window_minutes']

export const lengthOfWindow = ({ limit_window_seconds: seconds, window_minutes: minutes }: JsonRecord) =>
  finiteNumberOf((finiteNumberOf(seconds) ?? (finiteNumberOf(minutes) ?? NaN) * 60) * 1000)

/** A window as the account service words it. Null when it cannot be read. */
export function buildUsageWindow(
  kind: PlanWindowKind,
  record: JsonRecord | undefined,
  now: number,
  logger: ScopedLogger,
): UsageWindow | null {
  const keys = Object.keys(record ?? {})
  const used = record ? (finiteNumberOf(record.used_percent) ?? finiteNumberOf(record.used_percentage)) : 0
  if (used === undefined) {
    logger.debug('codex usage window unreadable', { kind, keys })
    return null
  }
  const unknownKeys = keys.filter((key) => !knownKeys.includes(key))
  if (unknownKeys.length > 0 && !keys.some((key) => expectedKeys.includes(key))) {
    logger.debug('codex usage window has unknown keys', { kind, unknownKeys })
  }
  const seconds = finiteNumberOf(record?.reset_after_seconds) ?? finiteNumberOf(record?.resets_in_seconds)
  const resetAt =
    absoluteTimeOf(record?.reset_at ?? record?.resets_at) ??
    (seconds === undefined ? undefined : now + Math.max(0, Math.floor(seconds * 1000)))
  const durationMs = resetAt === undefined ? null : (lengthOfWindow(record!) ?? null)
  return { kind, usedPct: normalizeUsedPercentage(used), resetAt: resetAt ?? now + planWindowMs[kind], durationMs }
}
