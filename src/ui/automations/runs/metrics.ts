/*
 * Condenses a list of automation runs into the figures of the last seven local days. One pass over
 * the entries collects waiting times and turns each finished or failed run of that window into a
 * completion, which is also counted on its day. The totals for today, the week and each automation
 * are then all taken from these completions, so they agree on what counts as a run.
 */
import type { AutomationRunEntry } from '#common/automations/run.ts'
import { runTime, startOfDay } from './run-sections.ts'

export interface RunStatistics {
  done: number
  failed: number
  /** From 0 to 1; absent without a run that ended. */
  successRate?: number
  medianDurationMs?: number
}

export interface AutomationMetrics {
  /** The last seven, the oldest first. `start` is local midnight, in milliseconds. */
  days: { start: number; done: number; failed: number }[]
  today: RunStatistics
  week: RunStatistics & { medianWaitMs?: number }
  /** The figures of each automation by its id; the empty text for runs without one. */
  byTrigger: Map<string, RunStatistics & { lastFinishedAt: number }>
  /** The runs that were read may not reach back over the whole week. */
  partial: boolean
}

interface Completion {
  triggerId: string
  at: number
  ok: boolean
  durationMs?: number
}

const shownDays = 7

/**
 * Sorts a copy, so the caller's list keeps its order. For 1, 2, 3, 10 the middle is 2, which gives
 * (2 + 3) / 2 = 2.5; for 1, 2, 10 it is 1.5, which gives index 1 and so 2.
 */
export function medianOf(values: readonly number[]): number | undefined {
  const sorted = values.toSorted((a, b) => a - b)
  const middle = sorted.length / 2
  if (sorted.length === 0) return undefined
  return Number.isInteger(middle) ? (sorted[middle - 1]! + sorted[middle]!) / 2 : sorted[Math.floor(middle)]
}

function statisticsOf(items: readonly Completion[]): RunStatistics {
  const done = items.filter(({ ok }) => ok).length
  // An absent duration becomes an empty list, which `flatMap` drops, so it doesn't pull the median
  // towards 0.
  const medianDurationMs = medianOf(items.flatMap(({ durationMs }) => durationMs ?? []))
  return {
    done,
    failed: items.length - done,
    ...(items.length > 0 && { successRate: done / items.length }),
    ...(medianDurationMs !== undefined && { medianDurationMs }),
  }
}

export function summarizeAutomationMetrics(
  entries: readonly AutomationRunEntry[],
  now: number,
  pageLimit: number,
): AutomationMetrics {
  const date = new Date(now)
  // Goes by calendar date and not by steps of 24 hours, as days with a clock change are shorter or
  // longer. A date of 0 or below rolls back into the month before.
  const days = Array.from({ length: shownDays }, (_day, index) => ({
    start: new Date(date.getFullYear(), date.getMonth(), date.getDate() - (shownDays - 1 - index)).getTime(),
    done: 0,
    failed: 0,
  }))
  const windowStart = days[0]!.start
  const waits: number[] = []
  const items: Completion[] = []
  for (const entry of entries) {
    const { status, createdAt, startedAt, claimedAt, finishedAt, triggerId = '' } = entry
    // A missing time becomes NaN. Every comparison with NaN is false, so such a run adds no wait
    // and no duration below.
    const [created, started, finished] = [createdAt, startedAt ?? claimedAt, finishedAt].map((time) =>
      Date.parse(time ?? ''),
    )
    // Waits also count for runs that haven't ended; only their creation has to lie in the window.
    if (created! >= windowStart && started! >= created!) waits.push(started! - created!)
    const at = runTime(entry)
    // Leaving out what is older than the window also guarantees that `findLast` below finds a day.
    if ((status !== 'done' && status !== 'failed') || at < windowStart) continue
    const duration = finished! - started!
    items.push({ triggerId, at, ok: status === 'done', ...(duration >= 0 && { durationMs: duration }) })
    days.findLast(({ start }) => start <= at)![status === 'done' ? 'done' : 'failed']++
  }
  const medianWaitMs = medianOf(waits)
  // Newest first, so the entry at `pageLimit - 1` closes the newest full page. If even that one
  // was created after the window began, older runs of the week may not have been read.
  const created = entries.map(({ createdAt }) => Date.parse(createdAt)).toSorted((a, b) => b - a)
  return {
    days,
    today: statisticsOf(items.filter(({ at }) => at >= startOfDay(now))),
    week: { ...statisticsOf(items), ...(medianWaitMs !== undefined && { medianWaitMs }) },
    byTrigger: new Map(
      [...Map.groupBy(items, ({ triggerId }) => triggerId)].map(([id, own]) => [
        id,
        { ...statisticsOf(own), lastFinishedAt: Math.max(...own.map(({ at }) => at)) },
      ]),
    ),
    partial: entries.length >= pageLimit && (created[pageLimit - 1] ?? 0) > windowStart,
  }
}
