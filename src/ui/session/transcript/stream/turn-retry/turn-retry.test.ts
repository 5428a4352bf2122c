/*
 * Checks the texts with which a failed turn's retries are told, first on the card and then in the
 * transcript's outage row. The card cases go from a partial session through turnRetryState to a
 * title and body lines. The outage cases fold a list of updates into rows, or hand a hand-built
 * outage straight to the text function. Both measure time from one fixed moment, so the expected
 * clock times and durations are exact. A last table pins down how an age in minutes becomes a unit
 * and a count.
 */
import { describe, expect, test } from 'vitest'
import type { SessionRecord } from '#common/session/record.ts'
import type { SessionNotice, SessionUpdate } from '#common/session/updates.ts'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import { relativeAge } from '#ui/shell/hooks/relative-age.ts'
import { end, fold, outline, prompt, say } from '../testing/test-updates.ts'
import { turnRetryBodyLines, turnRetryState, turnRetryTitle } from './card.ts'
import { turnRetryOutageEventText, turnRetryOutageText, type TurnRetryOutage } from './outage.ts'

/**
 * The string has no zone, so it is parsed as local time. Texts such as "12:05 PM" therefore come
 * out the same in whatever time zone the tests run.
 */
const now = Date.parse('2026-03-01T12:00:00')
/**
 * Minutes are relative to noon and may be negative or broken: at(5) is 12:05 PM and at(-30) is
 * 11:30 AM.
 */
const at = (minutes: number) => new Date(now + minutes * 60_000).toISOString()
const overloaded = { code: 'overloaded', message: 'Overloaded' }

// A `told` of null means that no card may appear. Otherwise its first entry is the title and the
// rest are the body lines, in order.
test.each<{ name: string; session: Partial<SessionRecord>; isRetryOn?: boolean; told: string[] | null }>([
  {
    name: 'a retry that is planned',
    session: { turnRetry: { phase: 'pending', attempt: 2, maxAttempts: 5, nextRetryAt: at(5), kind: 'rate_limited' } },
    told: ['Trying again at 12:05 PM', 'Ada hit a rate limit', 'Attempt 2 of 5'],
  },
  {
    name: 'a retry whose time has come',
    session: {
      lastError: overloaded,
      turnRetry: { phase: 'pending', attempt: 1, maxAttempts: 5, nextRetryAt: at(-1) },
    },
    told: ['Trying again now', 'Ada is overloaded', 'Attempt 1 of 5'],
  },
  {
    name: 'retries that were used up',
    session: { turnRetryEnded: { reason: 'exhausted', tries: 5, at: at(-30), failure: 'server_error' } },
    told: ['Stopped after 5 attempts', 'Ada hit a server error. The last attempt ended at 11:30 AM.'],
  },
  {
    name: 'retries that the person stopped',
    session: { turnRetryEnded: { reason: 'stopped', tries: 1, at: at(-30) } },
    told: ['Retrying was stopped', 'The turn was cut off by an error.'],
  },
  {
    name: 'a retry that failed for a reason that stays',
    session: {
      lastError: { code: 'program_error', message: 'The key is missing' },
      turnRetryEnded: { reason: 'stopped', tries: 1, at: at(0), failure: 'program_error' },
    },
    told: null,
  },
  {
    name: 'retries that a message ended',
    session: { turnRetryEnded: { reason: 'message', tries: 1, at: at(0) } },
    told: null,
  },
  {
    name: 'a passing failure that nobody tries again',
    session: { lastError: overloaded },
    isRetryOn: false,
    told: ['The turn was cut off', 'Ada is overloaded right now. Try again shortly.'],
  },
  {
    name: 'a failure that would come again',
    session: { lastError: { code: 'auth_failed', message: '' } },
    isRetryOn: false,
    told: null,
  },
  { name: 'a session at work', session: { state: 'running', lastError: overloaded }, isRetryOn: false, told: null },
])('the card of $name', ({ session, isRetryOn = true, told }) => {
  // The session's fields come after the default state, so only the case that sets "running" leaves
  // "errored". The cast lets a case give just the fields that matter to it.
  const state = turnRetryState({ state: 'errored', ...session } as SessionRecord, now, isRetryOn)
  // Without a state there is nothing to title, so the null goes through to the comparison.
  const texts = state && [turnRetryTitle(t, state, now), ...turnRetryBodyLines(t, state, 'Ada', now)]
  // Time formatting may put a narrow no-break space before "PM". Each whitespace character becomes
  // a plain space, so the expected texts can be typed normally. The `?? null` turns the undefined
  // of a missing card back into the null that `told` uses.
  expect(texts?.map((text) => text.replace(/\s/g, ' ')) ?? null).toEqual(told)
})

describe('an outage', () => {
  // Every notice comes with the state "errored": the session counts as failed while it waits for
  // an attempt.
  const status = (notice: SessionNotice): SessionUpdate => ({ type: 'status', state: 'errored', notice })
  const armed = status({ kind: 'turn_retry_armed', failure: 'server_error' })
  const sent = (attempt: number) => status({ kind: 'turn_retry', attempt })
  const failed: SessionUpdate = { type: 'error', message: 'API Error: 500' }
  // Expects the updates to leave exactly one system row, however many failures and attempts they
  // hold, and returns that row's outage.
  const outageOf = (updates: SessionUpdate[]) => {
    const rows = fold(updates).messages.filter((row) => row.type === 'system')
    expect(rows).toHaveLength(1)
    return rows[0]!.turnRetryOutage!
  }

  test('is one row from the failure to the end, which takes the place of the agent’s own words for it', () => {
    const story = [
      prompt('Go'),
      say('Working.'),
      say('\n\nAPI Error: 500'),
      failed,
      armed,
      sent(1),
      failed,
      armed,
      sent(2),
    ]
    // The story holds two errors but `failed` is 1: the first error cut off the turn itself, and
    // only the second one ended an attempt.
    const open = outageOf(story)
    expect(open).toMatchObject({ phase: 'open', failed: 1, sent: { attempt: 2 }, family: 'server_error' })
    const recovered = outageOf([...story, say('Here I am'), end()])
    // Each error, each sent attempt and the recovery leave an event. The two armed notices leave
    // none, so nine updates and the reply come down to five lines.
    expect(recovered.events.map((event) => turnRetryOutageEventText(t, event))).toEqual([
      'The turn was cut off: API Error: 500',
      'Attempt 1 was sent.',
      'Attempt 1 failed: API Error: 500',
      'Attempt 2 was sent.',
      'Attempt 2 went through.',
    ])
    // The agent's "API Error: 500" is missing from the outline since the system row tells it. The
    // row keeps its place before the reply that ended the outage.
    expect(outline(fold([...story, say('Here I am'), end()]).messages)).toEqual([
      'user: Go',
      'agent: Working.',
      'system: The model’s server had errors for 1 minute. Attempt 2 went through.',
      'agent: Here I am',
    ])
  })

  test('that is over leaves its row to itself, and the next one gets another', () => {
    // Closes the first outage after its only attempt. The failure that follows the new prompt must
    // open a second row and leave this one at "ended".
    const over = status({ kind: 'turn_retry_ended', reason: 'exhausted', tries: 1, at: at(0), failure: 'server_error' })
    const rows = fold([failed, armed, sent(1), failed, over, prompt('Again'), failed, armed]).messages
    // System rows are shown by the phase of their outage and other rows by their type, so one list
    // checks both the order and the phases.
    expect(rows.map((row) => (row.type === 'system' ? row.turnRetryOutage?.phase : row.type))).toEqual([
      'ended',
      'user',
      'open',
    ])
  })

  test.each<{ outage: Partial<TurnRetryOutage>; text: string }>([
    { outage: {}, text: 'The model is unavailable. The turn will be tried again.' },
    {
      outage: { startedAt: at(0) },
      text: 'The model has been unavailable since 12:00 PM. The turn will be tried again.',
    },
    {
      outage: { startedAt: at(0), failed: 2 },
      text: 'The model has been unavailable since 12:00 PM. 2 attempts failed, and the turn will be tried again.',
    },
    {
      outage: { startedAt: at(0), sent: { at: at(3), attempt: 1, max: 4 } },
      text: 'The model has been unavailable since 12:00 PM. Attempt 1 of 4 was sent at 12:03 PM.',
    },
    {
      outage: { phase: 'recovered', startedAt: at(0), recovered: { at: at(1.5), attempt: 1 } },
      text: 'The model was unavailable for 2 minutes. Attempt 1 went through.',
    },
    {
      outage: { phase: 'recovered', startedAt: at(0), recovered: { at: at(0.3), attempt: 1 } },
      text: 'The model was unavailable for 1 minute. Attempt 1 went through.',
    },
    { outage: { phase: 'recovered' }, text: 'The turn was cut off. Attempt 1 went through.' },
    {
      outage: { phase: 'ended', end: { reason: 'stopped', tries: 0, at: at(0) } },
      text: 'Retrying was stopped at 12:00 PM.',
    },
    {
      outage: { phase: 'ended', end: { reason: 'exhausted', tries: 2 } },
      text: 'The turn was cut off, and retrying was stopped.',
    },
  ])('reads "$text"', ({ outage, text }) => {
    // Each case names only what differs from an open outage without a start, an attempt or a
    // failure. A recovery after 1.5 minutes reads as 2 minutes and one after 0.3 as 1, so a short
    // outage doesn't read as 0 minutes.
    const whole: TurnRetryOutage = { family: 'overloaded', phase: 'open', failed: 0, events: [], ...outage }
    expect(turnRetryOutageText(t, whole, now).replace(/\s/g, ' ')).toBe(text)
  })
})

// The rows sit near the edges between units. 364 days are more than twelve months of 30 days, yet
// have to stay at 11 months, because a year isn't full; 400 days give 1 year.
test.each([
  [0.9, 'now', 0],
  [59, 'minutes', 59],
  [60 * 23, 'hours', 23],
  [60 * 24 * 29, 'days', 29],
  [60 * 24 * 359, 'months', 11],
  [60 * 24 * 364, 'months', 11],
  [60 * 24 * 400, 'years', 1],
])('%d minutes ago', (minutes, unit, count) => {
  expect(relativeAge(now - minutes * 60_000, now)).toEqual({ unit, count })
})
