/*
 * Turns the service's usage answer into a reading with plan windows, windows per model, extra
 * usage and reset credits. `parsePlanUsage` first decides whether the answer can be used at all,
 * then hands each part to its own parser, and `windowOf` builds the windows of both kinds. A part
 * that cannot be read is mostly left out by itself, while a wrong overall shape makes the whole
 * answer unreadable. The caller's `now` serves as the fetch time and as the base for reset times
 * that were not given.
 */
import {
  normalizeUsedPercentage,
  planWindowMs,
  type UsageReading,
  type PlanWindowKind,
  type UsageWindow,
} from '#common/agents/usage.ts'
import { isText } from '#common/json/checks.ts'
import { finiteNumberOf, isRecord, recordOf, recordsOf } from '#common/json/read.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { claudeCodeId } from '../home.ts'
import { parseResetCredits, timeOf } from './reset-credits.ts'

const percentageFields = ['utilization', 'used_percentage', 'percent']

/** The plan usage in an answer. Null: the account has no plan usage. Undefined: the answer cannot be read. */
export function parsePlanUsage(answer: unknown, now: number, logger?: ScopedLogger): UsageReading | null | undefined {
  const { rateLimitsAvailable, rateLimits: limits } = recordOf(answer) ?? {}
  // Limits that are null mean no plan usage. Limits that are absent pass this check and end as
  // unreadable at the next one.
  if (rateLimitsAvailable !== true || limits === null) return null
  if (!isRecord(limits)) return undefined
  const { five_hour, seven_day, extra_usage, cedar_ember: offer } = limits
  // The service leaves out some members, and sends null for others.
  const model_scoped = limits.model_scoped ?? undefined
  if (model_scoped !== undefined && !Array.isArray(model_scoped)) return undefined
  const ofModels = modelWindows(
    recordsOf(model_scoped).map((one) => [one.display_name, one.utilization, one.resets_at]),
    now,
  )
  // This must look at the raw members, before they are parsed: `parseUsageWindow` turns a missing
  // window into one with 0 percent used, so an answer without any windows would otherwise look
  // like an unused plan.
  if (!five_hour && !seven_day && ofModels.length === 0) return undefined
  const ofPlan = [parseUsageWindow('5h', five_hour, now, logger), parseUsageWindow('7d', seven_day, now, logger)]
  const windows = [...ofPlan.filter((window) => window !== null), ...ofModels]
  const extraUsage = parseExtraUsage(extra_usage)
  // Both plan windows can still fail to parse. Extra usage alone is then enough for a reading.
  if (windows.length === 0 && !extraUsage) return undefined
  const resetCredits = parseResetCredits(offer, now)
  return {
    snapshot: {
      adapterId: claudeCodeId,
      fetchedAt: now,
      windows,
      ...(extraUsage && { extraUsage }),
      ...(resetCredits && { resetCredits }),
    },
    modelWindowsKnown: model_scoped !== undefined,
    ...(extra_usage === undefined && { extraUsageKnown: false }),
    ...(isRecord(offer) && { resetCreditCount: resetCredits?.availableCount ?? 0 }),
  }
}

export function parseUsageWindow(
  kind: PlanWindowKind,
  given: unknown,
  now: number,
  logger?: ScopedLogger,
): UsageWindow | null {
  const window = given ?? {}
  if (!isRecord(window)) {
    logger?.debug('claude usage window unreadable', { kind, reason: 'not-an-object' })
    return null
  }
  const keys = Object.keys(window)
  // The order of `percentageFields` decides between several values, and null counts as absent: a
  // null `utilization` beside a `percent` of 40 gives 40.
  const set = percentageFields.flatMap((name) => [window[name] ?? undefined]).filter((value) => value !== undefined)
  const percentage = set.map(finiteNumberOf).find((value) => value !== undefined)
  // A value that is present but not a number makes the window unreadable. No value at all means 0
  // percent below.
  if (set.length > 0 && percentage === undefined) {
    logger?.debug('claude usage window unreadable', { kind, reason: 'percent-not-a-number', keys })
    return null
  }
  // This only logs. The window is still returned, with 0 percent used.
  const unknown = keys.filter((key) => key !== 'resets_at')
  if (unknown.length > 0 && !keys.some((key) => percentageFields.includes(key))) {
    logger?.debug('claude usage window has unknown keys', { kind, keys: unknown })
  }
  return windowOf(kind, percentage ?? 0, window.resets_at, now)
}

/** @uncalled */
export function parseWeeklyScopedWindows(limits: unknown, now: number): UsageWindow[] {
  const weekly = recordsOf(limits).filter(({ kind }) => kind === 'weekly_scoped')
  return modelWindows(
    weekly.map((one) => [recordOf(recordOf(one.scope)?.model)?.display_name, one.percent, one.resets_at]),
    now,
  )
}

function modelWindows(rows: [name: unknown, percentage: unknown, resetsAt: unknown][], now: number): UsageWindow[] {
  const windows = new Map<string, UsageWindow>()
  for (const [label, value, resetsAt] of rows) {
    const percentage = finiteNumberOf(value)
    // The first readable row of a label wins, and later ones with that label are ignored.
    if (!isText(label) || percentage === undefined || windows.has(label)) continue
    windows.set(label, { ...windowOf('7d', percentage, resetsAt, now), label })
  }
  return [...windows.values()]
}

function windowOf(kind: PlanWindowKind, percentage: number, resetsAt: unknown, now: number): UsageWindow {
  // Without a readable reset time, the reset is assumed to be one full window from now, and a null
  // `durationMs` marks it as assumed.
  const told = timeOf(resetsAt)
  const length = planWindowMs[kind]
  return {
    kind,
    usedPct: normalizeUsedPercentage(percentage),
    resetAt: told ?? now + length,
    durationMs: told === null ? null : length,
  }
}

function parseExtraUsage(extra: unknown) {
  // Extra usage that is switched off is treated as absent. When it is on, an amount that cannot be
  // read becomes null, not 0.
  if (!isRecord(extra) || extra.is_enabled !== true) return undefined
  return {
    usedCredits: finiteNumberOf(extra.used_credits) ?? null,
    monthlyLimit: finiteNumberOf(extra.monthly_limit) ?? null,
  }
}
