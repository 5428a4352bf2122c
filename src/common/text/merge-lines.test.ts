/*
 * Merges one fixed edit of ours, `three` to `mine`, with several edits of theirs.
 */
import { expect, test } from 'vitest'
import { mergeLines } from './merge-lines.ts'

const base = 'one\ntwo\nthree\nfour\nfive\n'

test.each([
  { name: 'on both sides of ours', theirs: 'zero\none\ntwo\nthree\nfour\n', merged: 'zero\none\ntwo\nmine\nfour\n' },
  { name: 'none at all', theirs: base, merged: 'one\ntwo\nmine\nfour\nfive\n' },
  { name: 'the same line', theirs: base.replace('three', 'theirs'), merged: undefined },
  { name: 'a line right behind ours', theirs: base.replace('four', 'theirs'), merged: undefined },
  { name: 'lines around ours that are gone', theirs: 'one\nfive\n', merged: undefined },
])('an edit goes into a text in which somebody else has changed $name', ({ theirs, merged }) => {
  expect(mergeLines(base, base.replace('three', 'mine'), theirs)).toBe(merged)
})
