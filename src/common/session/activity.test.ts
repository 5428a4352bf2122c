/*
 * Pins down how a session record becomes the state on display, the word told to other agents, and
 * the kind of answer it waits for. Rows list only the members that matter, and `recordOf` fills in
 * an idle session around them.
 */
import { expect, test } from 'vitest'
import { agentStateWord, sessionDisplayState, sessionWaitingKind } from './activity.ts'
import type { SessionRecord } from './record.ts'

/**
 * Members come last so that a row can override the defaults. `process` stays undefined unless a
 * row sets it, and only null counts as an agent that is gone.
 */
const recordOf = (members: object) =>
  ({ id: 's', state: 'idle', archived: false, lastActiveAt: '', ...members }) as SessionRecord
const paused = { orbiterStatus: { status: 'paused' } }
const hook = { source: 'hook', kind: 'question', requestId: 'hook' }

// With `no-room` the limit wait is `{ releaseAt: null }`, which still sets the error aside; `ask`
// gives no wait, so the error shows.
test.each([
  [{ state: 'disconnected', lastState: 'idle', unseen: true }, 'unread'],
  [{ state: 'disconnected', lastState: 'running', activityUnconfirmed: true }, 'running'],
  [{ backgroundTasks: [{}] }, 'background'],
  [{ backgroundTasks: [{}], unseen: true }, 'unread'],
  [{ ...paused, unseen: true }, 'paused'],
  [{ ...paused, activityUnconfirmed: true }, 'unconfirmed'],
  [{ state: 'errored', turnRetry: {} }, 'idle'],
  [{ state: 'errored', limitHeld: true, limitOutcome: { kind: 'waiting' } }, 'idle'],
  [{ state: 'errored', limitHeld: true, limitOutcome: { kind: 'no-room' } }, 'idle'],
  [{ state: 'errored', limitHeld: true, limitOutcome: { kind: 'ask' } }, 'errored'],
  [{ state: 'errored', turnRetry: {}, process: null }, 'errored'],
])('%j shows as %s', (members, expected) => {
  expect(sessionDisplayState(recordOf(members))).toBe(expected)
})

test.each([
  [{ state: 'errored', turnRetry: {} }, 'running'],
  [{ state: 'errored', turnRetry: {}, process: null }, 'errored'],
  [{ state: 'errored' }, 'errored'],
  [{ state: 'disconnected', sleptAt: 1 }, 'idle'],
])('%j is told to other agents as %s', (members, expected) => {
  expect(agentStateWord(recordOf(members))).toBe(expected)
})

// An `acp` or plan request wins over `blockedOn`, which wins over the first pending hook. A
// `program` block drops its request id, here `x`.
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
