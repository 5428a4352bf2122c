/** The days of the week from Sunday on, by their codes in a recurrence rule. */
export const weekdayCodes = ['SU', 'MO', 'TU', 'WE', 'TH', 'FR', 'SA'] as const
export type WeekdayCode = (typeof weekdayCodes)[number]

export const scheduleFrequencies = ['hourly', 'daily', 'weekly'] as const

/** When an automation runs. */
export interface AutomationSchedule {
  frequency: (typeof scheduleFrequencies)[number]
  /** 1 to 99. */
  interval: number
  weekdays: readonly WeekdayCode[]
  /** `HH:MM`; of an hourly schedule only the minutes count. */
  time: string
  timezone: string
  /** `YYYY-MM-DD`. */
  startDate: string
  /** Further hours of the day, at the same minute. */
  extraHours: readonly number[]
}

export type SchedulePreset = 'hourly' | 'daily' | 'weekdays' | 'weekly' | 'biweekly'

type ScheduleBase = Pick<AutomationSchedule, 'time' | 'timezone' | 'startDate'> & { extraHours?: readonly number[] }

const presetChanges: Record<SchedulePreset, Partial<AutomationSchedule>> = {
  hourly: { frequency: 'hourly', extraHours: [] },
  daily: {},
  weekdays: { frequency: 'weekly', weekdays: ['MO', 'TU', 'WE', 'TH', 'FR'] },
  weekly: { frequency: 'weekly' },
  biweekly: { frequency: 'weekly', interval: 2 },
}

export function schedulePreset(preset: SchedulePreset, base: ScheduleBase): AutomationSchedule {
  const { time, timezone, startDate, extraHours = [] } = base
  const weekdays = [weekdayCodes[new Date(midnightOf(startDate)).getUTCDay()] ?? 'MO']
  return { time, timezone, startDate, extraHours, frequency: 'daily', interval: 1, weekdays, ...presetChanges[preset] }
}

/** Midnight in wall-clock milliseconds: as if the date were one of UTC. */
export function midnightOf(date: string): number {
  const [year, month, day] = date.split('-').map(Number)
  return Date.UTC(year || 1970, (month || 1) - 1, day || 1)
}

/** The hour of `time` comes first. */
export function timesOf({ time, extraHours }: AutomationSchedule): { hours: number[]; minute: number } {
  const [hour = 0, minute = 0] = time.split(':').map(Number)
  return { hours: [hour, ...extraHours], minute }
}
