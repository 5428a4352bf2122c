/*
 * Turns a schedule into a recurrence rule and back. Reading is lenient at first and strict at the
 * end: the parsed schedule is written out again, and the rule is accepted if both texts are
 * identical. A change to the writer therefore also changes which stored rules can be read.
 */
import { scheduleFrequencies, schedulePreset, timesOf, weekdayCodes, type AutomationSchedule } from './schedule.ts'

/** The schedule as a recurrence rule of RFC 5545. Its zone and start date are kept beside the rule. */
export function buildScheduleRule(schedule: AutomationSchedule): string {
  const { frequency, interval, weekdays } = schedule
  const { hours, minute } = timesOf(schedule)
  // The order of the pairs is part of the format, because the parser compares whole strings. Parts
  // that don't apply are false and get filtered out.
  const pairs = [
    `FREQ=${frequency.toUpperCase()}`,
    interval > 1 && `INTERVAL=${interval}`,
    frequency === 'weekly' && `BYDAY=${weekdayCodes.filter((code) => weekdays.includes(code)).join(',')}`,
    frequency !== 'hourly' && `BYHOUR=${hours.join(',')}`,
    `BYMINUTE=${minute}`,
  ]
  return pairs.filter(Boolean).join(';')
}

/** Takes only what `buildScheduleRule` writes: building the rule again refuses other keys, repeats and other spellings. */
export function parseScheduleRule(rule: string, timezone: string, startDate: string): AutomationSchedule | undefined {
  // A repeated key keeps its last value here; the comparison at the end refuses such a rule.
  const values = new Map(rule.split(';').map((pair) => pair.split('=', 2) as [string, string | undefined]))
  const frequency = scheduleFrequencies.find((name) => name.toUpperCase() === values.get('FREQ'))
  const hours = (values.get('BYHOUR') ?? '0').split(',').map(Number)
  const minute = Number(values.get('BYMINUTE') ?? 0)
  const interval = Number(values.get('INTERVAL') ?? 1)
  const inRange = hours.every((hour) => isWhole(hour, 0, 23)) && isWhole(minute, 0, 59) && isWhole(interval, 1, 99)
  if (!frequency || !inRange) return undefined

  // The first hour becomes `time` and the rest stay in order: `7,3` at minute 5 gives `07:05` and
  // `[3]`.
  const [hour, ...extraHours] = hours
  const time = [hour, minute].map((part) => String(part).padStart(2, '0')).join(':')
  const daily = schedulePreset('daily', { time, timezone, startDate })
  const days = weekdayCodes.filter((code) => values.get('BYDAY')?.split(',').includes(code))
  const schedule = { ...daily, frequency, interval, extraHours, weekdays: days.length > 0 ? days : daily.weekdays }
  // `INTERVAL=1` is refused, as the writer omits it, and `BYDAY=FR,MO` because it would be written
  // `MO,FR`.
  return buildScheduleRule(schedule) === rule ? schedule : undefined
}

const isWhole = (value: number, least: number, most: number) =>
  Number.isInteger(value) && value >= least && value <= most
