import { normalizeUsedPercentage, type UsageWindow } from '#common/agents/usage.ts'

export interface UsagePace {
  /** How much of the window's time had passed when it was read, in per cent. */
  elapsedPct: number
  /** By how many percentage points the used share is ahead of the passed time. */
  lead: number
  state: 'under' | 'on-pace' | 'ahead'
  /** When the plan is used up if use goes on at this pace, in milliseconds; null when that is after the reset. */
  runoutAt: number | null
  resetAt: number
}

const onPaceBand = 5
/** The used share from which on a forecast is made; below it, that would be a guess. */
const minForecastPct = 5

/**
 * Compares a window's use with its passed time; null when its data doesn't allow that. `fallbackReadAt` is for windows
 * that don't tell when they were read.
 */
export function assessUsagePace(window: UsageWindow, fallbackReadAt: number, now: number): UsagePace | null {
  const { durationMs, resetAt, readAt = fallbackReadAt } = window
  if (!durationMs || !(durationMs > 0) || !Number.isFinite(durationMs)) return null
  if (resetAt === null || !Number.isFinite(resetAt) || resetAt <= now) return null
  if (!Number.isFinite(readAt) || readAt <= 0) return null
  const remaining = resetAt - readAt
  const used = normalizeUsedPercentage(window.usedPct)
  if (remaining <= 0 || remaining > durationMs || used >= 100) return null

  const elapsedPct = 100 * (1 - remaining / durationMs)
  const lead = used - elapsedPct
  const state = lead < -onPaceBand ? 'under' : lead > onPaceBand ? 'ahead' : 'on-pace'
  const canForecast = used >= minForecastPct && elapsedPct > 0
  const runoutAt = canForecast ? readAt + ((100 - used) / used) * (elapsedPct / 100) * durationMs : Infinity
  return { elapsedPct, lead, state, runoutAt: runoutAt < resetAt ? runoutAt : null, resetAt }
}
