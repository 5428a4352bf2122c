/*
 * Checks the search from corpus to steps, with small files whose matches can be counted by eye.
 * The search helper builds a corpus, finds the matches and applies them to an earlier state, so
 * that a test can chain states as the view does. whereIs turns a state into a short text such as
 * a:3:0, for item, line and column, which the tests compare.
 */
import { expect, test } from 'vitest'
import { parseDiffFromFile } from '@pierre/diffs'
import { diffItemModel } from '../rows/diff-rows.ts'
import { wholeDocument } from '../rows/document-model.ts'
import { buildCorpus, type CorpusItem } from './find-corpus.ts'
import { findMatches } from './find-matches.ts'
import { applySearch, noFind, ordinalOf, stepFind, totalOf, type FindState, type UnheldItem } from './find-state.ts'

const fileItem = (id: string, ...lines: string[]): CorpusItem => ({
  id,
  documents: { kind: 'file', file: wholeDocument(lines.map((line) => `${line}\n`)) },
  editor: undefined,
})
/**
 * Such an item has no lines to search, yet it keeps a place in the corpus; applySearch drops
 * unheld items that have none.
 */
const unreadItem = (id: string): CorpusItem => ({ id, documents: undefined, editor: undefined })

interface Search {
  query?: string
  unheld?: UnheldItem[]
  /**
   * Its heading or current match decides where the new state begins.
   */
  before?: FindState
}

function search(items: CorpusItem[], { query = 'x', unheld = [], before = noFind }: Search = {}): FindState {
  const corpus = buildCorpus(items, 'files')
  const result = findMatches(
    corpus.units.map(({ text }) => text),
    query,
    {},
  )
  return applySearch(before, { corpus, result, unheld })
}

const whereIs = ({ corpus, matches, current, heading }: FindState) => {
  const match = matches[current]
  // The heading is asked first, because stepFind keeps the old current match while it rests on an
  // item.
  if (heading) return `${heading.itemId} unread`
  return match && `${corpus.units[match.unit]!.doc.itemId}:${corpus.units[match.unit]!.line}:${match.start}`
}

test('only the changes, or the whole files', () => {
  // Twenty numbered lines, of which only the tenth differs between the two versions.
  const contents = (ten: string) => Array.from({ length: 20 }, (_, at) => `${at === 9 ? ten : at + 1}\n`).join('')
  const diff = parseDiffFromFile({ name: 'a', contents: contents('old') }, { name: 'a', contents: contents('new') })
  const item = { id: 'a', documents: diffItemModel(diff, new Set([8])), editor: undefined }
  const linesOf = (scope: 'changes' | 'files') =>
    buildCorpus([item], scope).units.map(({ doc, text }) => `${doc.side} ${text}`)
  const near = (...lines: number[]) => lines.map((line) => `new ${line}`)
  expect(linesOf('changes')).toEqual([...near(6, 7, 9), 'old old', 'new new', ...near(11, 12, 13, 14)])
  // The 20 lines of the new text and the one removed line.
  expect(linesOf('files')).toHaveLength(21)
})

test('an edited file is searched as it is typed, with what the diff removed in its place', () => {
  const diff = parseDiffFromFile({ name: 'a', contents: 'a\ngone\nb\n' }, { name: 'a', contents: 'a\nb\n' })
  // The diff knows nothing of the second line; only the editor has it.
  const typed = ['a', 'typed', 'b']
  const editor = {
    lineCount: 3,
    eol: '\n',
    version: 1,
    // Lines count from 1, the array from 0.
    getLineText: (line: number) => typed[line - 1] ?? '',
    hunks: () => undefined,
    setSelection: () => true,
    selection: () => undefined,
  }
  const { units } = buildCorpus([{ id: 'a', documents: diffItemModel(diff), editor }], 'files')
  expect(units.map(({ text }) => text)).toEqual(['a', 'gone', 'typed', 'b'])
})

test('steps wrap around, and a new search keeps the place', () => {
  // There are four matches, two of them on the one line of b, so the fourth step is back at the
  // first.
  const items = [fileItem('a', 'x', 'y', 'x'), fileItem('b', 'xx')]
  let state = search(items)
  const seen = [whereIs(state)]
  for (let step = 0; step < 4; step++) seen.push(whereIs((state = stepFind(state, 1))))
  expect(seen).toEqual(['a:1:0', 'a:3:0', 'b:1:0', 'b:1:1', 'a:1:0'])
  // Moves on to a:3:0, the place that the next search has to keep.
  state = stepFind(state, 1)
  const longer = search([fileItem('a', 'new', 'x', 'y', 'y', 'x'), items[1]!], { before: state })
  expect(whereIs(longer)).toBe('a:5:0')
  const from = (line: number) => ({ doc: { itemId: 'a', side: 'file' as const }, position: { line, column: 0 } })
  expect(whereIs(stepFind(state, -1, { start: from(2), end: from(2) }))).toBe('a:1:0')
})

test('a file that is not read yet counts, and is stepped onto', () => {
  const unread = [fileItem('a', 'x'), unreadItem('b'), fileItem('c', 'x')]
  // With one match each in a and c, the total is 1 + 2 + 1 = 4, and b holds the ordinals 2 and 3.
  const unheld = [{ itemId: 'b', count: 2 }]
  const first = search(unread, { unheld })
  const resting = stepFind(first, 1)
  expect([totalOf(first), whereIs(resting), ordinalOf(resting)]).toEqual([4, 'b unread', 2])
  expect(ordinalOf(stepFind(resting, 1))).toBe(4)
  expect(ordinalOf(stepFind(stepFind(resting, 1), -1))).toBe(3)
  // The step came to b from above, so its first match becomes current. Its two matches now count
  // as found ones, and the total stays 4.
  const read = search([unread[0]!, fileItem('b', 'x', 'x'), unread[2]!], { before: resting })
  expect([whereIs(read), whereIs(stepFind(read, 1)), totalOf(read)]).toEqual(['b:1:0', 'b:2:0', 4])
})

test('an expression that fails says why', () => {
  // Asks for some word only, so the test doesn't hang on the exact message.
  expect(findMatches(['a'], '(', { regex: true })).toMatchObject({ matches: [], error: expect.stringMatching(/\w/) })
})

test('a step back onto an unread file waits for its text, also once the file is counted no more', () => {
  const [a, text] = [fileItem('a', 'x'), fileItem('b', 'x', 'x')]
  const unheld = [{ itemId: 'b', count: 2 }]
  // A step back from the only match wraps around to b, and so heads for its last match.
  const heading = stepFind(search([a, unreadItem('b')], { unheld }), -1)
  // No unheld items are passed: b is neither counted nor readable, and still the heading has to
  // last.
  const between = search([a, unreadItem('b')], { before: heading })
  const read = search([a, text], { before: between })
  expect([heading, between, read].map(whereIs)).toEqual(['b unread', 'b unread', 'b:2:0'])
  // b is no stop any more, so the step starts from its place and finds the match before it.
  expect(whereIs(stepFind(between, -1))).toBe('a:1:0')
})
