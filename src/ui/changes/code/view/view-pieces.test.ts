/*
 * Checks the helpers that a code view rests on: finding and styling the marks of changed lines,
 * holding back items whose drawing is not ready, and bringing back a scroll place. They get plain
 * values, with the time handed in as a number, so nothing is drawn and no test waits.
 */
import { expect, test } from 'vitest'
import { findChangeMarks, styleChangeMarks } from './change-marks.ts'
import { holdBackItems } from './held-items.ts'
import { createScrollMemory, restoreScroll } from './scroll-memory.ts'

const marksOf = (header: string, body: string, text: string) =>
  findChangeMarks({ status: 'modified', hunks: [{ header, body }] }, text.split('\n'))

test.each([
  {
    name: 'added, changed',
    header: '@@ -1,2 +1,3 @@',
    body: ' a\n+b\n-c\n+d',
    text: 'a\nb\nd\n',
    marks: { modified: [2, 3] },
  },
  { name: 'removed at the top', header: '@@ -1,2 +1 @@', body: '-a\n b', text: 'b\n', marks: { removedAfter: [0] } },
  { name: 'removed, and nothing left', header: '@@ -2 +1,0 @@', body: '-b', text: 'a\n', marks: { removedAfter: [1] } },
  { name: 'another text', header: '@@ -1 +1,2 @@', body: ' a\n+b', text: 'a\nc\n', marks: undefined },
  {
    name: 'no last line break',
    header: '@@ -1 +1,2 @@',
    body: ' a\n+b\n\\ No newline',
    text: 'a\nb',
    marks: undefined,
  },
])('marks of a whole file: $name', ({ header, body, text, marks }) => {
  // `marks &&` lets an expected `undefined` through, so the empty lists are filled in only for
  // cases that expect marks.
  expect(marksOf(header, body, text)).toEqual(marks && { added: [], modified: [], removedAfter: [], ...marks })
})

test('all lines of an added file are marked by one rule, unless they are too many', () => {
  // The empty last entry is what a split leaves behind a final line break, so `count` is the
  // number of real lines.
  const added = (count: number) =>
    findChangeMarks({ status: 'added', hunks: [] }, [...Array<string>(count).fill('a'), ''])
  expect(added(5001)).toBeUndefined()
  expect(styleChangeMarks(added(5000)!, 5000)).toMatch(/^\[data-column-number\] \{/)
})

test('changed files are shown up to the first that is not ready', () => {
  const drawn = ['a', 'b', 'c', 'd'].map((id) => ({ id, version: 1 }))
  // `d` stays the very same object, the others rise to version 2.
  const next = drawn.map((item) => (item.id === 'd' ? item : { ...item, version: 2 }))
  const { items, heldCount } = holdBackItems(drawn, next, ({ id }) => id !== 'b')
  // `a` is ready and moves on. `b` is not, so `c` stays behind it at version 1 although it is
  // ready itself.
  expect(items.map(({ version }) => version)).toEqual([2, 1, 1, 1])
  expect(heldCount).toBe(2)
})

test('a place is restored as far as the text goes, until it has grown or the time is over', () => {
  const target = { top: 500, left: 0 }
  const view = (maxTop: number) => ({ visible: true, maxTop, maxLeft: 0 })
  // At 1000 the view reaches only 100 of the wanted 500, so it goes there and keeps trying until
  // 4000.
  const first = restoreScroll({ kind: 'pending', target }, view(100), 1000)
  expect(first).toMatchObject({ apply: { top: 100 }, state: { kind: 'pending', deadline: 4000 } })
  expect(restoreScroll(first.state, view(600), 2000)).toEqual({ state: { kind: 'settled' }, apply: target })
  // 4001 is past the deadline, so nothing is applied even though the text is long enough by now.
  expect(restoreScroll(first.state, view(600), 4001)).toEqual({ state: { kind: 'settled' } })
})

test('a place is no longer restored once the person scrolls', () => {
  const memory = createScrollMemory()
  const scroller = new EventTarget() as HTMLElement
  memory.save('a', { top: 500, left: 0 })
  expect([memory.restore('a', scroller).kind, memory.isRestoring()]).toEqual(['pending', true])
  scroller.dispatchEvent(new Event('wheel'))
  expect(memory.isRestoring()).toBe(false)
})
