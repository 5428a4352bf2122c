/*
 * Checks which occurrence of a word is chosen for a caret, and what is returned for an absent word
 * or an earlier find.
 */
import { expect, test } from 'vitest'
import { locateMisspelling, noMisspelling } from './spelling.ts'

/**
 * `teh` starts at 0 and 12, so a caret at 6 is equally far from both.
 */
const text = 'teh cat and teh dog'

test.each([
  { name: 'the nearest place', caret: 10, start: 12 },
  { name: 'the earlier of two equally near ones', caret: 6, start: 0 },
  { name: 'the last one for a caret behind the text', caret: 99, start: 12 },
])('a misspelled word is looked for at $name', ({ caret, start }) => {
  const context = { misspelledWord: 'teh', selectionStartOffset: caret, contextId: '1' }
  expect(locateMisspelling(text, context)).toEqual({ start, end: start + 3, text: 'teh' })
  expect(locateMisspelling(text, { ...context, misspelledWord: 'dgo' })).toBe(noMisspelling)
  // Lies at 0 even where the caret favours 12, so the earlier find must win.
  const previous = { start: 0, end: 3, text: 'teh' }
  expect(locateMisspelling(text, context, previous)).toBe(previous)
})
