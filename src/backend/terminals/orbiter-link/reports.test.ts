/*
 * Checks which numbered screen lines `checkScreenLines` accepts. Each case lays a small `change`
 * over one consistent answer, so a failure points to the changed field.
 */
import { expect, test } from 'vitest'
import type { ScreenLines } from '#common/orbiter/screens.ts'
import { checkScreenLines } from './reports.ts'

/**
 * Two lines from 12 fill the range exactly up to `end`, 14, so one more is already too many.
 * `from` lies above `first`, which leaves room for a case that goes below it.
 */
const lines: ScreenLines = {
  throughSeq: 9,
  sinceSeq: 1,
  alternate: false,
  epoch: 1,
  first: 10,
  from: 12,
  end: 14,
  mutableFrom: 13,
  open: true,
  truncated: false,
  lines: ['a', 'b'],
}

test.each([
  { name: 'the last lines', holds: true, change: {} },
  { name: 'fewer lines than there are', holds: true, change: { lines: ['a'] } },
  { name: 'more lines than there are', holds: false, change: { lines: ['a', 'b', 'c'] } },
  { name: 'lines that are no longer held', holds: false, change: { from: 9 } },
  { name: 'a changing line after the end', holds: false, change: { mutableFrom: 15 } },
  { name: 'no epoch', holds: false, change: { epoch: 0 } },
  { name: 'the alternate screen, which has no numbers', holds: true, change: { alternate: true, from: 14 } },
  { name: 'the alternate screen with numbers', holds: false, change: { alternate: true } },
  { name: 'more text than an answer may hold', holds: false, change: { lines: ['ä'.repeat(600_000)] } },
])('numbered lines with $name: $holds', ({ holds, change }) => {
  expect(checkScreenLines({ ...lines, ...change })).toBe(holds)
})
