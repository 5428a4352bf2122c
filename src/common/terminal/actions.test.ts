/*
 * Checks which values the type guard for action requests lets through. The cases spread one valid
 * request and replace at most one field, so that the outcome hangs on that field alone.
 */
import { expect, test } from 'vitest'
import { isTerminalActionRequest } from './actions.ts'

/**
 * Has to stay valid as a whole: with a field missing, the refused cases would pass for the wrong
 * reason.
 */
const request = {
  terminalId: 't',
  incarnation: 'i',
  producerId: 'p',
  seq: 1,
  digest: 'd',
  lease: 'l',
  action: { kind: 'input', data: 'ls\r' },
}

test.each([
  { name: 'input with text', value: request, accepted: true },
  {
    name: 'a resize with both sides',
    value: { ...request, action: { kind: 'resize', cols: 80, rows: 24 } },
    accepted: true,
  },
  { name: 'seq 0, since ordering is judged later', value: { ...request, seq: 0 }, accepted: true },
  { name: 'input with a number', value: { ...request, action: { kind: 'input', data: 1 } }, accepted: false },
  { name: 'a resize without rows', value: { ...request, action: { kind: 'resize', cols: 80 } }, accepted: false },
  { name: 'seq as text', value: { ...request, seq: '1' }, accepted: false },
  { name: 'another kind', value: { ...request, action: { kind: 'paste', data: 'x' } }, accepted: false },
])('accepts or drops $name', ({ value, accepted }) => {
  expect(isTerminalActionRequest(value)).toBe(accepted)
})
