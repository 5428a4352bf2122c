import { normalizeUsedPercentage, type UsageWindow } from '#common/agents/usage.ts'

export interface UsagePace {
  /** How much of the window had passed when it was read. */
  elapsedPct: number
  /** By how many percentage points use is ahead of time. */
  lead: number
  state: 'under' | 'on-pace' | 'ahead'
  /** Milliseconds: when nothing will be left if it goes on like that. Null when that is after the reset. */
  runoutAt: number | null
  resetAt: number
}

const onPaceBand = 5
/** With less used, a forecast would be a guess. */
const minForecastPct = 5

/** Null where nothing can be said. `fallbackReadAt` is for windows that don't tell when they were read. */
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
