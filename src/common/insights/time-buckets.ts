import { dayMs, instantOfWallClock, minuteMs, timeZoneOffsetMinutes } from '../schedules/time-zones.ts'
import type { TimeDimension, TimeRange } from './metrics.ts'

export interface TimeBucket {
  /** `YYYY-MM-DD`, for weeks that of their Monday; `YYYY-MM`; or `YYYY-MM-DD HH:00`. */
  key: string
  /** When the next bucket begins, in milliseconds. */
  end: number
}

const hourMs = 60 * minuteMs

/** The time zone of this machine. Reading it costs more than using it. */
export const ownTimeZone = (): string => new Intl.DateTimeFormat().resolvedOptions().timeZone

/** The bucket of a time (milliseconds) on the calendar of a time zone. */
export function timeBucketOf(unit: TimeDimension, time: number, timeZone = ownTimeZone()): TimeBucket {
  const offsetAt = offsetsOf(timeZone)
  const offset = offsetAt(time)
  const wallClock = new Date(time + offset)
  const next = nextWallClock(unit, wallClock)
  const isSameOffset = offsetAt(next - offset) === offset
  const end = isSameOffset ? next - offset : instantOfWallClock(timeZone, next)
  // When clocks are set back an hour comes twice, and its end by the clock may lie before the time itself.
  return { key: wallClockKey(unit, wallClock), end: Math.max(end, time + 1) }
}

/** The key of a moment on any calendar. `wallClock` has that calendar's time in its fields of universal time. */
export function wallClockKey(unit: TimeDimension, wallClock: Date): string {
  const day = wallClock.toISOString().slice(0, 10)
  switch (unit) {
    case 'hour':
      return `${day} ${String(wallClock.getUTCHours()).padStart(2, '0')}:00`
    case 'day':
      return day
    case 'week':
      return new Date(wallClock.getTime() - daysSinceMonday(wallClock) * dayMs).toISOString().slice(0, 10)
    case 'month':
      return day.slice(0, 7)
  }
}

/** The range of the same length right before this one. Before a range of whole days it has whole days, too. */
export function previousRange({ from, to }: TimeRange, timeZone = ownTimeZone()): TimeRange {
  const offsetAt = offsetsOf(timeZone)
  const isMidnight = (time: number) => (time + offsetAt(time)) % dayMs === 0
  if (!isMidnight(from) || !isMidnight(to)) return { from: from - (to - from), to: from }
  // Days on which clocks change are an hour shorter or longer.
  const days = Math.round((to - from) / dayMs)
  return { from: instantOfWallClock(timeZone, from + offsetAt(from) - days * dayMs), to: from }
}

const daysSinceMonday = (wallClock: Date) => (wallClock.getUTCDay() + 6) % 7

function nextWallClock(unit: TimeDimension, wallClock: Date): number {
  const [year, month, day] = [wallClock.getUTCFullYear(), wallClock.getUTCMonth(), wallClock.getUTCDate()]
  switch (unit) {
    case 'hour':
      return Math.floor(wallClock.getTime() / hourMs + 1) * hourMs
    case 'day':
      return Date.UTC(year, month, day + 1)
    case 'week':
      return Date.UTC(year, month, day - daysSinceMonday(wallClock) + 7)
    case 'month':
      return Date.UTC(year, month + 1)
  }
}

/** How far a time zone is ahead of universal time, in milliseconds. */
type OffsetAt = (time: number) => number

const known = new Map<string, OffsetAt>()

/**
 * Remembers a time zone's offset on each day. A year of figures asks for many thousand times, and only on two days of
 * it do clocks change.
 */
function offsetsOf(timeZone: string): OffsetAt {
  const read = (time: number) => timeZoneOffsetMinutes(timeZone, time) * minuteMs
  /** The zone's offset on each day of universal time. Null for days on which clocks change. */
  const ofDays = new Map<number, number | null>()
  const offsetAt =
    known.get(timeZone) ??
    ((time) => {
      const day = Math.floor(time / dayMs)
      let offset = ofDays.get(day)
      if (offset === undefined) {
        const first = read(day * dayMs)
        offset = first === read((day + 1) * dayMs - 1) ? first : null
        ofDays.set(day, offset)
      }
      return offset ?? read(time)
    })
  known.set(timeZone, offsetAt)
  return offsetAt
}
