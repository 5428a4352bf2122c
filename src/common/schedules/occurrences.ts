import { midnightOf, timesOf, weekdayCodes, type AutomationSchedule } from './schedule.ts'
import { dayMs, instantOfWallClock, isTimeZone, minuteMs, timeZoneOffsetMinutes } from './time-zones.ts'

/** How far the order of wall-clock times can differ from that of their instants, with room to spare. */
const marginMs = 26 * 60 * minuteMs

/** The times of a schedule, endless and ascending. All times are wall-clock milliseconds. */
export function* scheduleCandidates(schedule: AutomationSchedule, start: number, now: number): Generator<number> {
  const { frequency, interval, weekdays } = schedule
  const { hours, minute } = timesOf(schedule)
  // Sorted, or an early extra hour would come after a candidate that has ended the walk.
  const offsets = (frequency === 'hourly' ? [0] : hours.toSorted((a, b) => a - b)).map(
    (hour) => (hour * 60 + minute) * minuteMs,
  )
  const isWeekly = frequency === 'weekly'
  const daysAfterMonday = (weekday: number) => (weekday + 6) % 7
  const days = isWeekly
    ? weekdays.map((code) => daysAfterMonday(weekdayCodes.indexOf(code))).toSorted((a, b) => a - b)
    : [0]
  if (days.length === 0) return

  const period = interval * { hourly: 60 * minuteMs, daily: dayMs, weekly: 7 * dayMs }[frequency]
  const first = isWeekly ? start - daysAfterMonday(new Date(start).getUTCDay()) * dayMs : start
  for (let passed = Math.max(0, Math.floor((now - marginMs - first) / period) - 1); ; passed++) {
    for (const day of days) {
      const base = first + passed * period + day * dayMs
      if (base >= start) yield* offsets.map((offset) => base + offset)
    }
  }
}

/** A form may hold one that is half written, for which the walk would never end. */
const isWhole = ({ frequency, interval, weekdays, startDate, time, timezone }: AutomationSchedule): boolean =>
  Number.isInteger(interval) &&
  interval >= 1 &&
  /^\d{4}-\d\d-\d\d$/.test(startDate) &&
  /^\d\d:\d\d$/.test(time) &&
  isTimeZone(timezone) &&
  (frequency !== 'weekly' || weekdays.length > 0)

/** The first instants after `now`, in milliseconds and ascending; none for a schedule that isn't whole. */
export function nextScheduleOccurrences(schedule: AutomationSchedule, count: number, now = Date.now()): number[] {
  if (count <= 0 || !isWhole(schedule)) return []
  const { timezone, startDate } = schedule
  const wallClockNow = now + timeZoneOffsetMinutes(timezone, now) * minuteMs
  const instants = new Set<number>()
  let stopMark = Infinity
  for (const candidate of scheduleCandidates(schedule, midnightOf(startDate), wallClockNow)) {
    if (candidate > stopMark) break
    if (candidate <= wallClockNow - marginMs) continue
    const instant = instantOfWallClock(timezone, candidate)
    if (instant > now) instants.add(instant)
    if (instants.size >= count) stopMark = Math.min(stopMark, candidate + marginMs)
  }
  return [...instants].toSorted((a, b) => a - b).slice(0, count)
}
