import { ownTimeZone, wallClockKey } from '#common/insights/time-buckets.ts'
import type { TimeDimension, TimeRange } from '#common/insights/metrics.ts'
import { dayMs, minuteMs, timeZoneOffsetMinutes } from '#common/schedules/time-zones.ts'

const hourMs = 60 * minuteMs
const mostBuckets = 1000

/** The keys of a chart's time axis. Measures name the time zone in which their own keys are counted. */
export function listUsageBuckets({ from, to }: TimeRange, unit: TimeDimension, timeZone = ownTimeZone()): string[] {
  const wallClockOf = (time: number) => new Date(time + timeZoneOffsetMinutes(timeZone, time) * minuteMs)
  const last = wallClockKey(unit, wallClockOf(to - 1))
  const start = wallClockOf(from)
  /**
   * The start of the bucket with this index. Hours are counted in elapsed time, so that a clock change neither skips
   * nor repeats one; days on the calendar.
   */
  const stepAt = (index: number): Date => {
    if (unit === 'hour') return wallClockOf(from + index * hourMs)
    if (unit === 'month') return new Date(Date.UTC(start.getUTCFullYear(), start.getUTCMonth() + index))
    return new Date(start.getTime() + index * (unit === 'week' ? 7 : 1) * dayMs)
  }
  const keys: string[] = []
  for (let index = 0; index < mostBuckets; index++) {
    const key = wallClockKey(unit, stepAt(index))
    if (key !== keys.at(-1)) keys.push(key)
    if (key === last) break
  }
  return keys
}
