/*
 * Checks the English wording of schedules, of automation triggers and of the kinds of prompt
 * origin. Schedules are tested directly and also through a recurrence rule, so the second table
 * covers the parsing too.
 */
import { expect, test } from 'vitest'
import type { SessionOrigin } from '#common/records/session-origin.ts'
import type { AutomationSchedule } from '#common/schedules/schedule.ts'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import { automationScheduleText, automationSourceText } from './automation-text.ts'
import { promptOriginKindKey } from './prompt-origin-chip.tsx'

/**
 * The base that each case changes in part. Its weekdays are deliberately not in calendar order,
 * and the case with an empty change expects Sunday first.
 */
const schedule: AutomationSchedule = {
  frequency: 'weekly',
  interval: 1,
  time: '09:30',
  weekdays: ['MO', 'SU'],
  timezone: 'Europe/Berlin',
  startDate: '2026-01-01',
  extraHours: [],
}

test.each<{ change: Partial<AutomationSchedule>; text: string }>([
  { change: { frequency: 'hourly', interval: 2, time: '00:00' }, text: 'Every 2 hours' },
  { change: { frequency: 'hourly', time: '09:15' }, text: 'Every hour at minute 15' },
  { change: { frequency: 'daily' }, text: 'Every day' },
  { change: {}, text: 'Every week on Sunday, Monday' },
  { change: { weekdays: ['FR', 'MO', 'TU', 'WE', 'TH'] }, text: 'Every weekday' },
])('a schedule reads "$text"', ({ change, text }) => {
  expect(automationScheduleText(t, { ...schedule, ...change })).toBe(text)
})

// The empty domain must leave no separator behind. The second trigger has no start date, so its
// rule 'R' is never parsed and only the label remains. In the last one, two hours in the rule
// become two times with the same minute.
test.each([
  { trigger: { provider: 'github', domain: '', query: 'is:open' }, text: 'GitHub · is:open' },
  { trigger: { provider: 'schedule', scheduleRRule: 'R', scheduleTimezone: 'UTC' }, text: 'Schedule' },
  {
    trigger: {
      provider: 'schedule',
      scheduleRRule: 'FREQ=WEEKLY;BYDAY=SU,MO;BYHOUR=9,18;BYMINUTE=30',
      scheduleTimezone: 'Europe/Berlin',
      scheduleStartDate: '2026-01-01',
    },
    text: 'Schedule · Every week on Sunday, Monday · 9:30 AM, 6:30 PM · Europe/Berlin',
  },
])('a trigger reads "$text"', ({ trigger, text }) => {
  // Answers the same for each provider; the schedule cases show that they don't ask for it.
  const names = { providerName: () => 'GitHub' }
  // Some versions of the locale data put a narrow no-break space before AM and PM, so it is made a
  // plain space before comparing.
  expect(automationSourceText(t, trigger, names).replaceAll('\u202f', ' ')).toBe(text)
})

const session = { kind: 'session', sessionId: 's' } as const

// The first two cases have the same role and differ in `via`, which shows that a sent message is
// named before its role is looked at.
test.each<{ origin: SessionOrigin; text: string }>([
  { origin: { ...session, via: 'session_send', role: 'reviewer' }, text: 'Message' },
  { origin: { ...session, via: 'session_start', role: 'reviewer' }, text: 'Review request' },
  { origin: { ...session, via: 'create_session' }, text: 'Starter prompt' },
  { origin: { kind: 'orvane', reason: 'turn_retry' }, text: 'Retrying after a model or server error' },
])('a prompt of $origin.kind is a "$text"', ({ origin, text }) => {
  expect(t(promptOriginKindKey(origin))).toBe(text)
})
