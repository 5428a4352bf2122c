/*
 * Checks which lines toggleTaskListLine changes, which it returns untouched and which it refuses
 * with null.
 */
import { expect, test } from 'vitest'
import { toggleTaskListLine } from './task-list-line.ts'

const text = 'To do\n- [ ] wheel\n  2) [x] axle\n- [link] no box'

test.each([
  { name: 'ticks', line: 2, checked: true, after: text.replace('[ ]', '[x]') },
  { name: 'clears', line: 3, checked: false, after: text.replace('[x]', '[ ]') },
  { name: 'leaves what is so already', line: 3, checked: true, after: text },
  { name: 'refuses a line without a box', line: 4, checked: true, after: null },
  { name: 'refuses a line that is none', line: 9, checked: true, after: null },
  { name: 'refuses half a line', line: 2.5, checked: true, after: null },
])('a press on a box $name', ({ line, checked, after }) => {
  expect(toggleTaskListLine(text, line, checked)).toBe(after)
})
