/*
 * Checks that a line range is followed through an edit by what was added and removed around it,
 * with text search used just for lines that were moved.
 */
import { expect, test } from 'vitest'
import { followLines } from './follow-lines.ts'

const code = ['if (a) {', '  return null', '}', 'work()', 'if (b) {', '  return null', '}', 'console.log(result)']
const second = { startLine: 6, endLine: 6 }

test.each<[string, string[], object]>([
  ['three lines above', ['one', 'two', 'three', ...code], { startLine: 9, endLine: 9, isLeft: true }],
  ['the other one removed', code.toSpliced(0, 3), { startLine: 3, endLine: 3, isLeft: true }],
  ['it changed', code.with(5, '  return undefined'), { startLine: 6, endLine: 6, isLeft: false }],
  ['it gone', code.toSpliced(5, 1), { startLine: 6, endLine: 6, isLeft: false }],
  ['nothing left', [''], { startLine: 1, endLine: 1, isLeft: false }],
])('a line that others equal keeps its place: %s', (_what, after, expected) => {
  expect(followLines(code, after, second)).toEqual(expected)
})

test('a range goes with the lines that are left of it, and a block that was put elsewhere is found there', () => {
  const inserted = code.toSpliced(5, 0, '  log(b)')
  expect(followLines(code, inserted, { startLine: 5, endLine: 7 })).toMatchObject({ startLine: 5, endLine: 8 })
  // The last line is now first: the diff sees it removed and added, and it is found among the
  // added lines.
  const cut = ['console.log(result)', ...code.slice(0, 7)]
  expect(followLines(code, cut, { startLine: 8, endLine: 8 })).toEqual({ startLine: 1, endLine: 1, isLeft: true })
})
