import { timeBucketOf } from '#common/insights/time-buckets.ts'
import { dayMs, instantOfWallClock } from '#common/schedules/time-zones.ts'
import { badArgument } from '../server/refusals.ts'

/** A stretch of time, in milliseconds. The instant `end` is no longer part of it. */
export interface Period {
  start: number
  end: number
  /** The start that was asked for. When that lay too far back, the period was `clipped`. */
  asked: number
  clipped: boolean
}

const defaultDays = 7
const longestSpanDays = 366
const hourMs = 3_600_000

/** Makes periods on the calendar of a time zone. */
export function createPeriods(timeZone: string) {
  const formatDay = (time: number): string => timeBucketOf('day', time, timeZone).key
  const formatHour = (time: number): string => timeBucketOf('hour', time, timeZone).key

  /** When a day begins. It goes by the calendar, since a day on which the clocks change does not have 24 hours. */
  const dayStart = (time: number, daysLater = 0): number =>
    instantOfWallClock(timeZone, Date.parse(formatDay(time)) + daysLater * dayMs)

  /**
   * The time that a text names. Undefined for a malformed text, and for a date that would roll over, such as February
   * 30.
   */
  function parseLocal(text: string, form: RegExp, format: (time: number) => string): number | undefined {
    const [year, month, day, hour = 0] = form.exec(text)?.slice(1).map(Number) ?? []
    if (year === undefined) return undefined
    const time = instantOfWallClock(timeZone, Date.UTC(year, month! - 1, day, hour))
    return format(time) === text ? time : undefined
  }

  function parseDay(argument: string, text: string): number {
    const time = parseLocal(text, /^(\d{4})-(\d\d)-(\d\d)$/, formatDay)
    if (time !== undefined) return time
    throw badArgument(`${argument} "${text}" is not a local day. Pass YYYY-MM-DD, such as 2026-05-30, or leave it out.`)
  }

  function periodOfDays({ from, to }: { from?: string; to?: string }, now: number): Period {
    const end = to === undefined ? dayStart(now) : dayStart(parseDay('to', to), 1)
    const asked = from === undefined ? dayStart(end, -defaultDays) : parseDay('from', from)
    if (asked >= end) {
      throw badArgument(
        'from must be on or before to. Pass from and to as local days, YYYY-MM-DD, or neither for the last 7 full days.',
      )
    }
    const start = Math.max(asked, dayStart(end, -longestSpanDays))
    return { start, end, asked, clipped: start > asked }
  }

  /**
   * The period of so many whole hours up to `until`. The latest `until` is the end of the current hour, so that the
   * figures reach up to now.
   */
  function periodOfHours(until: string | undefined, hours: number, now: number): Period {
    const latest = timeBucketOf('hour', now, timeZone).end
    const end = until === undefined ? latest : parseLocal(until, /^(\d{4})-(\d\d)-(\d\d) (\d\d):00$/, formatHour)
    if (end === undefined) {
      throw badArgument(
        `until "${until}" is not a local hour. Pass YYYY-MM-DD HH:00, such as 2026-05-30 16:00, or leave it out.`,
      )
    }
    if (end > latest) throw badArgument(`until is in the future. The latest is ${formatHour(latest)}.`)
    const start = end - hours * hourMs
    return { start, end, asked: start, clipped: false }
  }

  return { formatDay, formatHour, periodOfDays, periodOfHours }
}
