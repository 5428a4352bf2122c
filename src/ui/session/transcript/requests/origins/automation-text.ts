/*
 * Describes in one line what starts an automation. `automationSourceText` names the provider with
 * its domain and query or, for a schedule, parses the recurrence rule and adds the rhythm, the
 * times of day and the time zone. `automationScheduleText` gives the rhythm alone and can be
 * called on its own with a parsed schedule.
 */
import { parseScheduleRule } from '#common/schedules/rule.ts'
import { weekdayCodes, type AutomationSchedule, type WeekdayCode } from '#common/schedules/schedule.ts'
import type { Translator } from '#contract/messages/translator.ts'

/** The trigger of an automation. */
export interface AutomationTrigger {
  /** `schedule`, or a git host or issue tracker. */
  provider: string
  domain?: string
  query?: string
  /**
   * The rule, the time zone and the start date are needed together; if one is missing or empty,
   * the text is just the label for schedules.
   */
  scheduleRRule?: string
  scheduleTimezone?: string
  scheduleStartDate?: string
}

export function automationScheduleText(t: Translator, schedule: AutomationSchedule): string {
  const { frequency, interval, time, weekdays } = schedule
  // Comes first, because Monday to Friday would otherwise be listed day by day.
  if (runsOnWeekdays(schedule)) return t('automations.schedule.preset.weekdays')
  const every =
    interval > 1
      ? t(`automations.schedule.every.${frequency}`, { count: interval })
      : t(`automations.schedule.each.${frequency}`)
  if (frequency === 'hourly') {
    // '09:15' gives '15', and '00:00' gives '00', which adds nothing to the text. A time without
    // minutes counts as '00'.
    const minute = time.split(':')[1]?.slice(0, 2) || '00'
    return minute === '00' ? every : t('automations.schedule.summary.minute', { every, minute })
  }
  if (frequency === 'daily') return every
  // Filtering `weekdayCodes` rather than `weekdays` puts the days in calendar order and drops
  // duplicates: MO, SU reads "Sunday, Monday".
  const days = weekdayCodes.filter((code) => weekdays.includes(code)).map((code) => weekdayName(code, t.locale))
  return t('automations.schedule.summary.days', { every, days: days.join(', ') })
}

/**
 * The comparison must hold for all seven days, so a missing Friday or an added Saturday both make
 * it false.
 */
const runsOnWeekdays = ({ frequency, interval, weekdays }: AutomationSchedule) =>
  frequency === 'weekly' &&
  interval === 1 &&
  weekdayCodes.every((code) => weekdays.includes(code) === (code !== 'SU' && code !== 'SA'))

/** The name of a weekday, from a date in a week that is known to begin on a Sunday. */
const weekdayName = (code: WeekdayCode, locale: string) =>
  new Intl.DateTimeFormat(locale, { weekday: 'long', timeZone: 'UTC' }).format(
    Date.UTC(2023, 0, 1 + weekdayCodes.indexOf(code)),
  )

interface AutomationSourceNames {
  /** Answers a provider's name for the person. */
  providerName: (provider: string) => string
}

/** Describes an automation's trigger in one line. */
export function automationSourceText(
  t: Translator,
  trigger: AutomationTrigger,
  { providerName }: AutomationSourceNames,
): string {
  const { provider, domain, query, scheduleRRule: rule, scheduleTimezone: zone, scheduleStartDate: start } = trigger
  if (provider !== 'schedule') return joinParts(providerName(provider), domain, query)
  const schedule = rule && zone && start ? parseScheduleRule(rule, zone, start) : undefined
  const label = t('automations.source.schedule')
  if (!schedule) return label
  // An hourly schedule has no times of day, and `joinParts` drops that empty part.
  return joinParts(label, automationScheduleText(t, schedule), timesOfDay(schedule, t.locale), schedule.timezone)
}

const joinParts = (...parts: (string | undefined)[]) => parts.filter(Boolean).join(' · ')

function timesOfDay({ frequency, time, extraHours }: AutomationSchedule, locale: string): string {
  if (frequency === 'hourly') return ''
  const [hour = 0, minute = 0] = time.split(':').map(Number)
  const format = new Intl.DateTimeFormat(locale, { timeStyle: 'short', timeZone: 'UTC' })
  // The hours are both set and formatted in UTC, so they stay as written in the schedule: 09:30
  // with the extra hour 18 gives "9:30 AM, 6:30 PM" in English. The extra hours share the minute
  // of `time`.
  return [hour, ...extraHours].map((each) => format.format(Date.UTC(2023, 0, 1, each, minute))).join(', ')
}
