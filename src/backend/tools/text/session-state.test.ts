/*
 * Pins down, on hand-made session records, which one state a session is shown in, what it waits
 * on, and how the sessions that need the user are summed up. Most table rows set members that
 * compete, so what they fix is which member wins.
 */
import { expect, test } from 'vitest'
import type { SessionRecord } from '#common/session/record.ts'
import { needsYouItems, needsYouSummary } from './needs-you.ts'
import { sessionDisplayState, sessionWaitingKind } from './session-state.ts'

/**
 * The defaults describe a calm, unarchived session. A case's members are spread last and so
 * override them, and the cast allows for what a case leaves out.
 */
const recordOf = (members: object) =>
  ({ id: 's', state: 'idle', archived: false, lastActiveAt: '', ...members }) as SessionRecord
const paused = { orbiterStatus: { status: 'paused' } }
const hook = { source: 'hook', kind: 'question', requestId: 'hook' }

// Unread beats background work, a pause beats unread, and unconfirmed activity beats a pause,
// though not a disconnected session whose `lastState` is running.
test.each([
  [{ state: 'disconnected', lastState: 'idle', unseen: true }, 'unread'],
  [{ state: 'disconnected', lastState: 'running', activityUnconfirmed: true }, 'running'],
  [{ backgroundTasks: [{}] }, 'background'],
  [{ backgroundTasks: [{}], unseen: true }, 'unread'],
  [{ ...paused, unseen: true }, 'paused'],
  [{ ...paused, activityUnconfirmed: true }, 'unconfirmed'],
  [{ state: 'errored', turnRetry: {} }, 'idle'],
  [{ state: 'errored', turnRetry: {}, process: null }, 'errored'],
])('%j shows as %s', (members, expected) => {
  expect(sessionDisplayState(recordOf(members))).toBe(expected)
})

// A program's block wins over the hook's request and comes back without its own id `x`, while an
// ACP request wins over both the hook and a plan.
test.each([
  [{ pendingRequests: [hook] }, { kind: 'input', requestId: 'hook' }],
  [
    { pendingRequests: [hook], blockedOn: { kind: 'program', reason: 'permission', requestId: 'x' } },
    { kind: 'permission' },
  ],
  [
    { pendingRequests: [hook, { source: 'acp', kind: 'permission', requestId: 'acp' }], blockedOn: { kind: 'plan' } },
    { kind: 'permission', requestId: 'acp' },
  ],
  [{}, undefined],
])('%j waits on %j', (members, expected) => {
  expect(sessionWaitingKind(recordOf(members))).toEqual(expected)
})

// Ten unseen sessions and `risky` make 11 items. Index 1 holds the heading, 2 to 11 the ten items
// and 12 the rest. `risky` comes last of these in the input and must still be listed first.
test('the summary lists the ten most pressing, and neither the caller nor what is archived', () => {
  const records = [
    ...Array.from({ length: 10 }, (_, index) => recordOf({ id: `u${index}`, unseen: true })),
    recordOf({ id: 'risky', taskId: 't', awaitingApproval: 'destructive' }),
    recordOf({ id: 'me', state: 'waiting' }),
    recordOf({ id: 'old', state: 'waiting', archived: true }),
    recordOf({ id: 'calm' }),
  ]
  const lines = needsYouSummary(needsYouItems(records, 'me')).split('\n')
  expect([lines[1], lines[2], lines[12]]).toEqual([
    '11 sessions need the user:',
    '- approval, destructive: session:risky on task:t',
    '- and 1 more',
  ])
})
