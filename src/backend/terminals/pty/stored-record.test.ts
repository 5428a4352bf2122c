/*
 * Checks two independent things: which stored terminal records are accepted and what is kept of
 * them, and how an Orbiter's answer to an ordered action becomes a receipt. The record tests start
 * from one valid terminal record and its agent-owned variant, and spread changes over them. The
 * receipt rows are plain pairs of input and expected output.
 */
import { expect, test } from 'vitest'
import { mapOrderedActionResult } from './hosted-action-receipt.ts'
import { parseOrbiterTerminalRecord, parseTerminalRecord, pickAgentTerminalRecovery } from './stored-record.ts'

/**
 * Valid as it stands: the owner's `terminalId` equals the record's own, which the parser demands
 * of a terminal that owns itself.
 */
const record = {
  kind: 'pty',
  terminalId: 't',
  worktreePath: '/w',
  worktreeId: '',
  repoId: '',
  taskId: null,
  label: 'Terminal',
  shell: '/bin/zsh',
  createdAt: '2024-01-01T00:00:00.000Z',
  lastActiveAt: '2024-01-01T00:00:00.000Z',
  cols: 80,
  rows: 24,
  owner: { kind: 'terminal', terminalId: 't' },
}
/**
 * Leaves out `agentSessionId`, which the parser then fills in from the owner.
 */
const agent = { ...record, owner: { kind: 'agent', agentSessionId: 's' } }

// Each row breaks one rule. `taskId` may be null but not absent, for instance, and an
// `agentSessionId` of 'other' contradicts the owner's 's'.
test.each([
  { name: 'a task that is absent rather than null', change: { taskId: undefined } },
  { name: 'half a column', change: { cols: 80.5 } },
  { name: 'a terminal that belongs to another one', change: { owner: { kind: 'terminal', terminalId: 'u' } } },
  { name: 'two agents', change: { ...agent, agentSessionId: 'other' } },
  { name: 'a kind of terminal that nobody knows', change: { terminalKind: 'tv' } },
])('a stored terminal is refused for $name', ({ change }) => {
  expect(parseTerminalRecord({ ...record, ...change })).toBeUndefined()
})

test('a stored terminal keeps what is known of it, and an agent its recovery', () => {
  // A member that the schema doesn't know, here `lifecycle`, is dropped without refusing the
  // record.
  expect(parseTerminalRecord({ ...record, lifecycle: 'running' })).toEqual(record)
  // 64 lower-case hex digits, just the form that the schema demands.
  const scope = 'ab'.repeat(32)
  const stored = { ...agent, inboxWake: false, conversationScope: scope, inputDraft: 'novel', inputBytes: -1 }
  expect(parseOrbiterTerminalRecord(stored)).toEqual({
    ...agent,
    agentSessionId: 's',
    inboxWake: false,
    conversationScope: scope,
  })
  // Unlike the two input hints above, which are dropped when unusable, a bad scope or handle
  // refuses the whole record.
  expect(parseOrbiterTerminalRecord({ ...stored, conversationScope: scope.toUpperCase() })).toBeUndefined()
  expect(parseOrbiterTerminalRecord({ ...stored, attachHandle: 7 })).toBeUndefined()
  // Zero bytes are kept because only undefined is filtered out, but an `inboxWake` of false is
  // turned into undefined first. `turns` isn't in the schema.
  const state = { inboxWake: false, inputBytes: 0, nativeHookRunId: 'run', turns: 4 }
  expect(pickAgentTerminalRecovery(state)).toEqual({ inputBytes: 0, nativeHookRunId: 'run' })
})

// After a resend, a gap counts as lost proof when the Orbiter expects 1, below the action's 7, but
// as a plain rejection when it expects 9.
test.each([
  { result: { status: 'applied', serverOrder: 4 }, receipt: { status: 'applied', serverOrder: 4 } },
  { result: { status: 'unknown' }, receipt: { status: 'unknown', code: 'write-failed' } },
  { result: { status: 'rejected', code: 'invalid-action' }, receipt: { status: 'rejected', code: 'invalid-bounds' } },
  {
    result: { status: 'rejected', code: 'session-mismatch' },
    receipt: { status: 'rejected', code: 'terminal-unavailable' },
  },
  { result: { status: 'rejected', code: 'history-expired' }, receipt: { status: 'unknown', code: 'proof-lost' } },
  {
    result: { status: 'rejected', code: 'sequence-gap', expectedSeq: 1 },
    receipt: { status: 'rejected', code: 'write-failed' },
  },
  {
    result: { status: 'rejected', code: 'sequence-gap', expectedSeq: 1 },
    resent: true,
    receipt: { status: 'unknown', code: 'proof-lost' },
  },
  {
    result: { status: 'rejected', code: 'sequence-gap', expectedSeq: 9 },
    resent: true,
    receipt: { status: 'rejected', code: 'write-failed' },
  },
])('an Orbiter that answers $result.status $result.code is passed on as $receipt.status $receipt.code', (row) => {
  const { result, resent = false, receipt } = row
  // The Orbiter's own number, 70, must give way to the caller's 7, and neither `producerId` nor
  // `expectedSeq` may reach the receipt.
  expect(mapOrderedActionResult({ producerId: 'o', seq: 70, ...result }, 7, resent)).toEqual({ seq: 7, ...receipt })
})
