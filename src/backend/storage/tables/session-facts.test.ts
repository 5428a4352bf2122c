/*
 * Feeds stored values to the readers of session facts and compares what they make of them. A
 * reader may answer the value, a copy without the members that don't belong, or undefined when the
 * value can't be used; `readResumeSource` answers a fixed source instead of undefined. All cases
 * run through the one assertion at the end.
 */
import { expect, test } from 'vitest'
import {
  readInboxRelay,
  readLimitCutoff,
  readLimitOutcome,
  readResumeSource,
  readSessionError,
  readTurnRetry,
} from './session-facts.ts'

/**
 * The smallest cut-off turn that is accepted, and it comes back as it is. The cases spread it and
 * add one thing each time they expect a refusal, so that only the addition can be the cause.
 */
const cutoff = {
  at: 1,
  accountId: null,
  producedOutput: true,
  requeued: false,
  promptText: 'go on',
  continuation: false,
}
/**
 * Unlike the empty marks of a cut-off turn, which are just dropped, a false `noOtherAccount` makes
 * the whole outcome unreadable.
 */
const outcome = { limitAt: 1, at: 2, fromAccountId: null }
const time = '2026-01-01T00:00:00.000Z'
/**
 * Kept only with the code `orbiter_start_failed`. Beside `spawn_failed` it is dropped, and the
 * rest of the error is still read.
 */
const launchFailure = { stage: 'spawn', code: 'enoent', platform: 'linux', arch: 'x64', appVersion: '1' }
/**
 * Stands for a source of no known store. A bad path gives up the whole source: `s` and `f` are not
 * kept.
 */
const nowhere = { version: 1, store: '', family: '' }

test.each([
  {
    name: 'a long error is cut',
    read: readSessionError,
    stored: { code: 'spawn_failed', message: 'x'.repeat(5000), orbiter: launchFailure, hostBridged: true },
    expected: { code: 'spawn_failed', message: 'x'.repeat(4096) },
  },
  {
    name: 'only a failed start of the host keeps its details',
    read: readSessionError,
    stored: { code: 'orbiter_start_failed', message: 'no', orbiter: launchFailure },
    expected: { code: 'orbiter_start_failed', message: 'no', orbiter: launchFailure },
  },
  { name: 'an unknown error code', read: readSessionError, stored: { code: 'odd', message: 'x' }, expected: undefined },

  {
    name: 'a resume source with a file',
    read: readResumeSource,
    stored: { version: 2, store: 's', family: 'f', filePath: '/a' },
    expected: { version: 2, store: 's', family: 'f', filePath: '/a' },
  },
  {
    name: 'a resume source whose path has a NUL is one of no known store',
    read: readResumeSource,
    stored: { version: 2, store: 's', family: 'f', filePath: '/a\0b' },
    expected: nowhere,
  },
  { name: 'so is any other value', read: readResumeSource, stored: 'x', expected: nowhere },

  {
    name: 'a malformed report goes without what was seen',
    read: readInboxRelay,
    stored: { seen: { state: 'idle', unread: true }, report: { to: 's' }, bareIdleTo: 's' },
    expected: { seen: { state: 'idle', unread: true }, bareIdleTo: 's' },
  },
  {
    name: 'a relay needs more than a bare idle',
    read: readInboxRelay,
    stored: { bareIdleTo: 's' },
    expected: undefined,
  },

  {
    name: 'a cut-off turn without its empty marks and the origin of a sub-agent',
    read: readLimitCutoff,
    stored: {
      ...cutoff,
      attachments: [],
      resent: false,
      limitResends: 0,
      origin: { kind: 'subagent', action: 'stop', toolCallId: 't', name: 'n' },
      continueAtReset: { releaseAt: null, fromUsage: true },
    },
    expected: { ...cutoff, continueAtReset: { releaseAt: null, fromUsage: true } },
  },
  { name: 'the least of a cut-off turn', read: readLimitCutoff, stored: cutoff, expected: cutoff },
  { name: 'a wrong attachment', read: readLimitCutoff, stored: { ...cutoff, attachments: [{}] }, expected: undefined },
  { name: 'a wrong reset', read: readLimitCutoff, stored: { ...cutoff, continueAtReset: {} }, expected: undefined },

  {
    name: 'a session that waits with no other account',
    read: readLimitOutcome,
    stored: { kind: 'waiting', ...outcome, releaseAt: Date.parse(time), noOtherAccount: true },
    expected: { kind: 'waiting', ...outcome, releaseAt: Date.parse(time), noOtherAccount: true },
  },
  {
    name: 'that mark is never false',
    read: readLimitOutcome,
    stored: { kind: 'waiting', ...outcome, releaseAt: Date.parse(time), noOtherAccount: false },
    expected: undefined,
  },
  {
    name: 'a retry for an unknown reason',
    read: readTurnRetry,
    stored: { phase: 'ended', reason: 'bored', tries: 1, at: time },
    expected: undefined,
  },
])('$name', ({ read, stored, expected }) => {
  // The strict comparison also fails on members that are present but undefined, so what a reader
  // drops must really be absent.
  expect(read(stored)).toStrictEqual(expected)
})
