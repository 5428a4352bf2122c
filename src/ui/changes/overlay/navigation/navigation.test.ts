/*
 * Pins down how a file's diff is turned into changes, how a step moves between them, and how a
 * line number is carried from one diff to another. The diffs are small literals built by diffOf,
 * so each expected number can be counted from the hunk header's start and the body's lines.
 * Stepping cases put the blocks of two files in list order and move from an anchor. Carrying cases
 * give three diffs one old text, which carryLine needs for its answer to have a meaning.
 */
import { describe, expect, test } from 'vitest'
import type { ChangedFileDiff } from '#common/git/diffs.ts'
import { changeBlocksOf, folderOfSelection, moveFromAnchor, type ChangeAnchor } from './change-blocks.ts'
import { carryLine, changeMapOf } from './change-map.ts'

const diffOf = (body: string, header = '@@ -10,4 +10,4 @@', rest: Partial<ChangedFileDiff> = {}): ChangedFileDiff => ({
  path: 'a.ts',
  status: 'modified',
  additions: 0,
  deletions: 0,
  hunks: [{ header, body }],
  ...rest,
})
/**
 * The empty body and header don't reach the diff, since hunks: [] replaces the hunk that diffOf
 * builds.
 */
const withoutHunks = (rest: Partial<ChangedFileDiff>) => diffOf('', '', { hunks: [], ...rest })

describe('changes of a file', () => {
  test.each([
    {
      name: 'lines that replace others are one change',
      diff: diffOf(' a\n-b\n-c\n-d\n+e\n+f\n g'),
      blocks: [{ side: 'additions', start: 11, end: 12, at: 11, through: 12, removed: { start: 11, end: 13 } }],
    },
    {
      name: 'lines that only go stand before the next one',
      diff: diffOf(' a\n-b\n-c\n d'),
      blocks: [{ side: 'deletions', start: 11, end: 12, at: 11, through: 10, removed: { start: 11, end: 12 } }],
    },
    {
      name: 'the note of a missing line break is no line',
      diff: diffOf('-a\n\\ No newline at end of file\n+b\n\\ No newline at end of file', '@@ -1 +1 @@'),
      blocks: [{ side: 'additions', start: 1, end: 1, at: 1, through: 1, removed: { start: 1, end: 1 } }],
    },
    {
      name: 'a new file that nobody counted is one change of unknown length',
      diff: withoutHunks({ status: 'added', additions: undefined as never }),
      blocks: [{ side: 'additions', start: 1, end: 1, at: 1, through: null }],
    },
  ])('$name', ({ diff, blocks }) => expect(changeBlocksOf(diff)).toEqual(blocks))

  // In a.ts the added lines stand on 11 and 13, and in b.ts on 10. The anchors below point at
  // those lines, so an anchor on 13 is at the last change of a.ts and a step down has to reach
  // b.ts.
  const key = { path: 'a.ts', section: 'working' }
  const other = { path: 'b.ts', section: 'working' }
  const files = [
    { key, blocks: changeBlocksOf(diffOf(' a\n+b\n c\n+d\n e')) },
    { key: other, blocks: changeBlocksOf(diffOf('+x\n y')) },
  ]
  test.each<{ name: string; anchor?: ChangeAnchor; direction: 1 | -1; place: unknown }>([
    { name: 'without a place, the first', direction: 1, place: { key, index: 0 } },
    { name: 'the next in the file', anchor: { key, start: 11, end: 11 }, direction: 1, place: { key, index: 1 } },
    {
      name: 'then that of the next file',
      anchor: { key, start: 13, end: 13 },
      direction: 1,
      place: { key: other, index: 0 },
    },
    { name: 'none after the last', anchor: { key: other, start: 10, end: 10 }, direction: 1, place: 'edge' },
    {
      name: 'back to the file before',
      anchor: { key: other, start: 10, end: 10 },
      direction: -1,
      place: { key, index: 1 },
    },
  ])('$name', ({ anchor, direction, place }) => expect(moveFromAnchor(files, anchor, direction)).toEqual(place))
})

const keysOf = (...paths: string[]) => paths.map((path) => ({ path, section: 'all' }))

// Leaving src/a/2 out keeps both src/a and src from being complete, and src/a/1 with top share no
// folder, so none of these has a name.
test('a selection is called by its folder only when it is all of it', () => {
  const listed = keysOf('src/a/1', 'src/a/2', 'src/b/3', 'top')
  expect(folderOfSelection(keysOf('src/a/1', 'src/a/2'), listed)).toBe('src/a')
  expect(folderOfSelection(keysOf('src/a/1', 'src/a/2', 'src/b/3'), listed)).toBe('src')
  for (const some of [keysOf('src/a/1'), keysOf('src/a/1', 'src/b/3'), keysOf('src/a/1', 'top')]) {
    expect(folderOfSelection(some, listed)).toBeUndefined()
  }
})

describe('a line goes with its text from one diff to another', () => {
  const three = diffOf(' a\n-b\n+1\n+2\n+3\n c', '@@ -10,3 +10,5 @@')
  const one = diffOf(' a\n-b\n+1\n c', '@@ -10,3 +10,3 @@')
  const removed = diffOf(' a\n-b\n c', '@@ -10,3 +10,2 @@')
  test.each([
    { name: 'before every change', line: 5, from: three, to: one, carried: 5 },
    { name: 'after a change', line: 20, from: three, to: one, carried: 18 },
    { name: 'into a shorter change', line: 12, from: three, to: one, carried: 11 },
    { name: 'to where its lines were removed', line: 12, from: three, to: removed, carried: 11 },
    { name: 'to the text before', line: 20, from: three, to: undefined, carried: 18 },
    {
      name: 'unchanged where the diff tells nothing',
      line: 7,
      from: withoutHunks({ status: 'added' }),
      to: one,
      carried: 7,
    },
  ])('$name', ({ line, from, to, carried }) => expect(carryLine(line, from, to)).toBe(carried))

  test('an insertion stands after the line that git names', () => {
    expect(changeMapOf(diffOf('+a\n+b\n+c', '@@ -10,0 +11,3 @@'))).toEqual({
      changes: [{ oldStart: 11, oldCount: 0, newStart: 11, newCount: 3 }],
      newEnd: null,
    })
  })
})
