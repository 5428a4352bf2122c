/*
 * Checks the words and signs that a session's status turns into: labels, retry texts, display
 * phase and dot, wait reasons, notifications and program headlines. The tests are mostly tables
 * whose rows name only the fields that matter, and `sessionOf` fills these into a session record.
 * That record goes through the function under test with the English translator, and the outcome is
 * compared with literal text. The fixtures at the top are shared and not changed by the tests, so
 * the order of the tests does not matter.
 */
import { describe, expect, test } from 'vitest'
import type { SessionRecord } from '#common/session/record.ts'
import type { ProgramStatusRecord } from '#common/terminal/program-status.ts'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import { sessionStatusDot, type SessionStatusDot } from '#ui/session/status/status-dot.ts'
import {
  attentionHint,
  attentionNotice,
  attentionTitle,
  sessionWaitKind,
  sessionWaitReason,
  sessionWaitText,
  type AttentionItem,
  type PendingRequest,
} from './attention.ts'
import { programStatusHeadline } from './program-status.ts'
import { displayPhase, type DisplayPhase } from './session-facts.ts'
import { agentStateLabel, turnRetryWaitText } from './state-label.ts'

/**
 * Retry times are judged against this fixed moment instead of the real clock: 11:00 on the same
 * day has passed, while 12:05 and 13:00 are still to come.
 */
const now = Date.parse('2026-03-01T12:00:00Z')
/**
 * Starts from an idle session, and `more` is spread last so that a row can replace any default.
 * The cast hides fields that are left out, so code under test that begins to read another field
 * gets undefined here.
 */
const sessionOf = (more: Partial<SessionRecord>) =>
  ({ id: 's', adapterName: 'One', state: 'idle', ...more }) as SessionRecord
/**
 * Takes any string as the time, so that a row can also pass one that is no date, such as 'soon'.
 */
const retry = (nextRetryAt: string) => ({ phase: 'pending', attempt: 2, maxAttempts: 5, nextRetryAt }) as const

/**
 * Its `toolCallId` is 'call', the same value that a row below gives as `planSourceId`. That match
 * turns the permission into a plan review. The two options have different kinds, from which the
 * notification picks its answers.
 */
const permission: PendingRequest = {
  kind: 'permission',
  source: 'acp',
  requestId: 'r',
  toolCallId: 'call',
  title: 'Run tests',
  detail: 'npm test',
  options: [
    { optionId: 'yes', name: 'Yes', kind: 'allow_once' },
    { optionId: 'no', name: 'No', kind: 'reject_once' },
  ],
}
/**
 * A request of kind 'plan', unlike a permission that belongs to a plan. Both have to end in words
 * about a plan review.
 */
const plan: PendingRequest = { kind: 'plan', source: 'acp', requestId: 'r', sourceId: 'call', summary: '' }

// Rows that set several fields fix which one wins. `stopping` beats `sleptAt`, and `sleptAt` beats
// both a disconnected state and a retry still an hour away, though the unread reply is added to
// it. A retry reads "Retrying" when its time has passed or cannot be parsed. A disconnected
// session is judged by `lastState`: 'running' gives "Running (ended)", but 'idle' gives just
// "Ended".
test.each<{ name: string; session: Partial<SessionRecord>; label: string }>([
  { name: 'an end that was asked for hides the sleep', session: { stopping: true, sleptAt: 'x' }, label: 'Quitting' },
  {
    name: 'a sleeping session has no retry to tell of',
    session: { sleptAt: 'x', unseen: true, state: 'disconnected', turnRetry: retry('2026-03-01T13:00:00Z') },
    label: 'Asleep, unread reply',
  },
  {
    name: 'a retry that is due',
    session: { state: 'errored', turnRetry: retry('2026-03-01T11:00:00Z') },
    label: 'Retrying',
  },
  { name: 'a retry without a time', session: { state: 'errored', turnRetry: retry('soon') }, label: 'Retrying' },
  {
    name: 'work beside the turn',
    session: { backgroundTasks: [{ taskId: 'b', description: '' }] },
    label: 'Background task running',
  },
  {
    name: 'a destructive approval',
    session: { state: 'running', awaitingApproval: 'destructive' },
    label: 'Approval needed, destructive',
  },
  {
    name: 'an agent that is found again',
    session: { state: 'running', recoveryPhase: 'reconnecting' },
    label: 'Reconnecting',
  },
  { name: 'a permission', session: { state: 'waiting', pendingRequests: [permission] }, label: 'Permission' },
  {
    name: 'the permission to carry a plan out',
    session: { state: 'waiting', pendingRequests: [permission], planSourceId: 'call' },
    label: 'Plan review',
  },
  {
    name: 'an agent that ended in its turn',
    session: { state: 'disconnected', lastState: 'running' },
    label: 'Running (ended)',
  },
  { name: 'an agent that ended at rest', session: { state: 'disconnected', lastState: 'idle' }, label: 'Ended' },
])('$name is labelled "$label"', ({ session, label }) => {
  // `now` is handed in, since the label of a retry depends on whether its time lies before or
  // after it.
  expect(agentStateLabel(t, sessionOf(session), now)).toBe(label)
})

// The retry is five minutes ahead of `now`, so there is a time to tell, unlike in the rows
// labelled "Retrying".
test('a retry says when it comes, and why', () => {
  const session = sessionOf({
    state: 'errored',
    lastError: { code: 'overloaded', message: '' },
    turnRetry: retry('2026-03-01T12:05:00Z'),
  })
  // Only the start of the label is fixed, which leaves the format of the time open. The tip draws
  // on three places: the name 'One' from the adapter, the cause from `lastError.code`, and 2 of 5
  // from the retry.
  expect(turnRetryWaitText(t, session, now)).toMatchObject({
    label: expect.stringMatching(/^Retry at /) as unknown,
    tip: 'One is overloaded. Attempt 2 of 5.',
  })
  // The same retry is still pending here, but a session that is running again has nothing to wait
  // for.
  expect(turnRetryWaitText(t, { ...session, state: 'running' }, now)).toBeNull()
})

// Each row is added to an errored session. A pending retry or a wait for a limit lets the session
// count as idle, but a `process` of null makes it errored again even with a retry pending. Phase
// and dot are separate answers: the retry row is 'idle' with a 'working' tone, while the limit row
// is 'idle' with no tone.
test.each<[string, Partial<SessionRecord>, DisplayPhase, SessionStatusDot['tone']]>([
  ['that nobody mends', {}, 'errored', 'danger'],
  ['that is tried again', { turnRetry: retry('soon') }, 'idle', 'working'],
  ['that has ended the agent', { turnRetry: retry('soon'), process: null }, 'errored', 'danger'],
  ['that waits for a limit', { limitWaiting: { releaseAt: null } }, 'idle', null],
])('a failure %s shows its session as it goes on', (_name, members, phase, tone) => {
  const session = sessionOf({ state: 'errored', ...members })
  // Both answers are compared as one pair, so a failing row shows phase and tone together.
  expect([displayPhase(session), sessionStatusDot(session).tone]).toEqual([phase, tone])
})

// `blockedOn` is the same in both rows, so the delivery's `reason` alone decides. A line that
// already holds input is no wait to report, even though a blocking program is given as well.
test.each([
  { reason: 'input_line_not_empty', kind: null },
  { reason: 'readiness_unverified', kind: 'prompt-not-sent' },
] as const)('a typed prompt that waits with $reason is $kind', ({ reason, kind }) => {
  const blockedOn = { kind: 'program', reason: 'auth' } as const
  const terminalPromptDelivery = { status: 'waiting_for_user', reason } as SessionRecord['terminalPromptDelivery']
  expect(sessionWaitKind(sessionOf({ blockedOn, terminalPromptDelivery }))).toBe(kind)
})

// Rows without a `state` stay idle, which shows that a pending request or approval counts by
// itself. A request from a hook is named by its tool, 'Bash', although the spread `permission`
// still carries the title 'Run tests'. A waiting session without any request gets the general
// words.
test.each<{ session: Partial<SessionRecord>; text: string }>([
  { session: {}, text: '' },
  { session: { state: 'waiting' }, text: 'Waiting for you' },
  { session: { state: 'waiting', pendingRequests: [permission] }, text: 'Approval needed for Run tests' },
  {
    session: { pendingRequests: [{ ...permission, source: 'hook', toolName: 'Bash' } as PendingRequest] },
    text: 'Approval needed for Bash',
  },
  {
    session: { pendingRequests: [{ kind: 'question', source: 'acp', requestId: 'r', summary: 'Which one?' }] },
    text: 'Asking: Which one?',
  },
  { session: { pendingRequests: [plan] }, text: 'A plan is ready for review' },
  { session: { awaitingApproval: 'normal' }, text: 'Approval needed' },
  { session: { unseen: true }, text: 'New reply' },
])('a waiting session says "$text"', ({ session, text }) => {
  // The reason is found first and put into words second, so a failing row can stem from either
  // function.
  const wait = sessionWaitReason(sessionOf(session), 7)
  expect(sessionWaitText(wait, t)).toBe(text)
})

describe('notifications', () => {
  test('tell what is asked, and offer the answers for this once', () => {
    // Title and detail are joined into the body, and the answers are option ids: 'yes' comes from
    // the `allow_once` option, 'no' from the `reject_once` one.
    expect(attentionNotice(permission, t)).toEqual({
      kind: 'permission',
      body: 'Run tests · npm test',
      answer: { allow: 'yes', reject: 'no' },
    })
    // Keeps the title and detail of `permission`, so the expected body proves that `toolInput`
    // takes precedence over them.
    const hook = {
      ...permission,
      source: 'hook',
      toolName: 'Bash',
      toolInput: { description: 'Runs the tests', command: 'npm test' },
    } as const
    expect(attentionNotice(hook, t)).toMatchObject({ body: 'Runs the tests · npm test', command: 'npm test' })
    expect(attentionNotice(plan, t).body).toBe('A plan is ready for review')
  })

  // An item is either a pending request or a block by a program. A program with the reason 'auth'
  // has words of its own, and one without a reason falls back to general ones.
  test.each<{ item: AttentionItem; title: string; hint: string }>([
    { item: permission, title: 'Needs your permission', hint: 'Answer in the terminal' },
    { item: { kind: 'program', reason: 'auth' }, title: 'Needs you to sign in', hint: 'Sign in in the terminal' },
    { item: { kind: 'program' }, title: 'Waits for you', hint: 'Open the terminal to see what it needs' },
  ])('are titled "$title"', ({ item, title, hint }) => {
    expect([attentionTitle(item, t), attentionHint(item, t)]).toEqual([title, hint])
  })
})

// An idle program is worth showing only with a title, and even then its progress of 5 is dropped.
// With parts at work, the detail comes from the active child and the progress from the headline.
// `more` counts the parts beside the one shown, so 2 active children give 1.
test.each([
  { name: 'an idle program without a word', headline: { state: 'idle' }, expected: null },
  {
    name: 'an idle program with a title',
    headline: { state: 'idle', title: 'Ready', progress: 5 },
    expected: { more: 0 },
  },
  {
    name: 'a blocked part',
    headline: { id: 'a', app: 'Lint', state: 'blocked' },
    expected: { detail: 'Lint', more: 0 },
  },
  {
    name: 'a program with several parts at work',
    headline: { state: 'working', progress: 40 },
    activeChild: { id: 'a', state: 'working', title: 'Tests' },
    activeChildCount: 2,
    expected: { detail: 'Tests', more: 1, progress: 40 },
  },
])('$name', ({ expected, headline, activeChild, activeChildCount }) => {
  // `status` is spread last, so a row's own `id` replaces the default.
  const record = (status: object) => ({ id: '', updatedAt: '2026-03-01T12:00:00Z', ...status }) as ProgramStatusRecord
  // Keys that a row does not give are left out altogether instead of being passed as undefined.
  const shown = programStatusHeadline({
    headline: record(headline),
    ...(activeChild && { activeChild: record(activeChild) }),
    ...(activeChildCount && { activeChildCount }),
  })
  // A null headline passes through unchanged. `toEqual` ignores properties that are undefined, so
  // expecting only `{ more: 0 }` also asserts that neither detail nor progress is shown.
  expect(shown && { detail: shown.detail, progress: shown.progress, more: shown.more }).toEqual(expected)
})
