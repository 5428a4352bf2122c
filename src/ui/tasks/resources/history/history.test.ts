/*
 * Tests the pure functions behind a note's history, with no rendering: the rows between two texts,
 * the actors named for a range of versions, and the labels of their times. Rows are drawn as one
 * string each, so that the expected ones read like a diff. The clock, locale and time zone are
 * passed in, which keeps the time labels independent of the machine.
 */
import { expect, test } from 'vitest'
import type { NoteRevision } from '#common/tasks/notes.ts'
import { noteChangeActors } from './actors.ts'
import { noteChangeRows, type ChangeRow } from './change-rows.ts'
import { revisionTimeLabels } from './time-labels.ts'

const marks = { context: ' ', added: '+', removed: '-', ticked: 'x', unticked: 'o' }
/**
 * A gap is drawn as its number of lines, so `(3)` stands for three hidden ones; which lines these
 * are isn't compared, nor is the `item` of a ticked row.
 */
const draw = (rows: readonly ChangeRow[]) =>
  rows.map((row) => (row.kind === 'gap' ? `(${row.lines.length})` : `${marks[row.kind]}${row.text}`))
const lines = (count: number, from = 1) => Array.from({ length: count }, (_, index) => `line ${from + index}`)

test.each([
  {
    name: 'a ticked box is one row, between the lines around it',
    older: [...lines(6), '- [ ] wheel', ...lines(5, 7)],
    newer: [...lines(6), '- [x] wheel', ...lines(5, 7)],
    rows: ['(3)', ' line 4', ' line 5', ' line 6', 'x- [x] wheel', ' line 7', ' line 8', '(3)'],
  },
  {
    name: 'a box whose text changed too is another item',
    older: ['- [ ] wheel'],
    newer: ['- [x] wheels'],
    rows: ['-- [ ] wheel', '+- [x] wheels'],
  },
  {
    name: 'of two like items, each change finds its own',
    older: ['1. [x] a', '1. [x] a', 'b'],
    newer: ['1. [ ] a', '1. [ ] a', 'c'],
    rows: ['-b', 'o1. [ ] a', 'o1. [ ] a', '+c'],
  },
  {
    name: 'one hidden line is no gap',
    older: ['a', ...lines(6), 'b'],
    newer: ['A', ...lines(6), 'B'],
    rows: ['-a', '+A', ...lines(6).map((line) => ` ${line}`), '-b', '+B'],
  },
  { name: 'a first text is all new', older: [], newer: ['a', 'b'], rows: ['+a', '+b'] },
])('between two texts, $name', ({ older, newer, rows }) => {
  expect(draw(noteChangeRows(older.join('\n'), newer.join('\n')))).toEqual(rows)
})

const revision = (version: number, actorKind: string, changes: Partial<NoteRevision> = {}): NoteRevision => ({
  version,
  title: '',
  content: '',
  deleted: false,
  actorKind,
  actorSessionId: null,
  baseline: false,
  writtenAt: '2026-03-02T10:04:05Z',
  size: 0,
  checkboxOnly: false,
  ...changes,
})

test('who only ticked boxes is named where nobody did more', () => {
  const ticks = { checkboxOnly: true, actorSessionId: 's' }
  // Newest first, the order in which the history view reads its list too.
  const history = [revision(4, 'user'), revision(3, 'agent', ticks), revision(2, 'agent', ticks), revision(1, 'user')]
  const kinds = (from: number, to: number) =>
    noteChangeActors(history, { from, to }, new Map([['s', 'Fix']])).map((actor) => actor)
  expect(kinds(1, 4)).toEqual([{ kind: 'user' }])
  expect(kinds(2, 3)).toEqual([{ kind: 'agent', sessionId: 's', sessionName: 'Fix' }])
})

test('a version tells its day unless that is today, and its seconds only beside another of the same minute', () => {
  const at = (version: number, writtenAt: string) => ({ version, writtenAt })
  // Version 4 falls on the day of `now`, and versions 3 and 2 share the minute 10:04 of the day
  // before.
  const revisions = [at(4, '2026-03-03T09:00:00Z'), at(3, '2026-03-02T10:04:05Z'), at(2, '2026-03-02T10:04:01Z')]
  const labels = (options: object) => [
    ...revisionTimeLabels(revisions, Date.parse('2026-03-03T12:00:00Z'), 'en-GB', {
      timeZone: 'UTC',
      ...options,
    }).values(),
  ]
  expect(labels({})).toEqual(['9:00', '2 Mar, 10:04:05', '2 Mar, 10:04:01'])
  expect(labels({ withDay: false })).toEqual(['9:00', '10:04:05', '10:04:01'])
})
