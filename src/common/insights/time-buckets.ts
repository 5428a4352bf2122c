import type { TimeDimension, TimeRange } from './metrics.ts'

export interface TimeBucket {
  /** `YYYY-MM-DD`, for weeks that of their Monday; `YYYY-MM`; or `YYYY-MM-DD HH:00`. */
  key: string
  /** Where the next one begins, in milliseconds. */
  end: number
}

/** The bucket of a time (milliseconds) on this machine's calendar. */
export function timeBucketOf(unit: TimeDimension, time: number): TimeBucket {
  const date = new Date(time)
  const [year, month, day] = [date.getFullYear(), date.getMonth(), date.getDate()]
  switch (unit) {
    case 'hour': {
      const hour = date.getHours()
      // When clocks are set back an hour comes twice, and its end by the clock may lie before the time itself.
      const end = Math.max(new Date(year, month, day, hour + 1).getTime(), time + 1)
      return { key: `${dayKey(date)} ${padded(hour)}:00`, end }
    }
    case 'day':
      return { key: dayKey(date), end: new Date(year, month, day + 1).getTime() }
    case 'week': {
      const daysSinceMonday = (date.getDay() + 6) % 7
      const monday = day - daysSinceMonday
      return { key: dayKey(new Date(year, month, monday)), end: new Date(year, month, monday + 7).getTime() }
    }
    case 'month':
      return { key: `${year}-${padded(month + 1)}`, end: new Date(year, month + 1).getTime() }
  }
}

/** The key of a moment on any calendar. `wallClock` has that calendar's time in its fields of universal time. */
export function wallClockKey(unit: TimeDimension, wallClock: Date): string {
  const day = wallClock.toISOString().slice(0, 10)
  switch (unit) {
    case 'hour':
      return `${day} ${padded(wallClock.getUTCHours())}:00`
    case 'day':
      return day
    case 'week':
      return new Date(wallClock.getTime() - ((wallClock.getUTCDay() + 6) % 7) * dayMs).toISOString().slice(0, 10)
    case 'month':
      return day.slice(0, 7)
  }
}

/** As much time as the range has, right before it. A range of whole days has whole days before it, too. */
export function previousRange({ from, to }: TimeRange): TimeRange {
  const isMidnight = (time: number) => new Date(time).setHours(0, 0, 0, 0) === time
  if (!isMidnight(from) || !isMidnight(to)) return { from: from - (to - from), to: from }
  const start = new Date(from)
  // Days on which clocks change are an hour shorter or longer.
  start.setDate(start.getDate() - Math.round((to - from) / dayMs))
  return { from: start.getTime(), to: from }
}

const dayMs = 24 * 3_600_000

function dayKey(date: Date): string {
  return `${date.getFullYear()}-${padded(date.getMonth() + 1)}-${padded(date.getDate())}`
}

const padded = (number: number) => String(number).padStart(2, '0')
