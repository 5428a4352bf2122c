/*
 * Phrases that tell how often an automation runs. An interval such as “Every 2 weeks” stands by
 * itself or fills `{every}` in a summary, which adds the days or the minute.
 */
import type { MessageCatalog } from '../catalog.ts'

/**
 * Under `every`, a count of 1 gives “Every day” without a number, and 3 gives “Every 3 days”. The
 * summaries open with `{every}`, which is why the intervals start with a capital letter.
 */
export const automations = {
  'automations.schedule.each.daily': 'Every day',
  'automations.schedule.each.hourly': 'Every hour',
  'automations.schedule.each.weekly': 'Every week',
  'automations.schedule.every.daily': { one: 'Every day', other: 'Every {count} days' },
  'automations.schedule.every.hourly': { one: 'Every hour', other: 'Every {count} hours' },
  'automations.schedule.every.weekly': { one: 'Every week', other: 'Every {count} weeks' },
  'automations.schedule.preset.weekdays': 'Every weekday',
  'automations.schedule.summary.days': '{every} on {days}',
  'automations.schedule.summary.minute': '{every} at minute {minute}',
  'automations.source.schedule': 'Schedule',
} as const satisfies MessageCatalog
