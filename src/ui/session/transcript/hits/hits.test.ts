/*
 * Checks the parsing of snippets and the grouping of hits without rendering anything. `print`
 * turns pieces back into a compact string, so that each case can state text, code and matches in
 * one line; the grouping test compares only the values, names and remaining counts of the rows.
 */
import { expect, test } from 'vitest'
import { translate } from '#ui/foundation/settings/locale.tsx'
import type { FoundSession } from '#common/transcript-search/records.ts'
import { groupTranscriptHits } from './hit-groups.ts'
import { parseSnippet, type SnippetPiece } from './snippet.ts'

/** Code stands between backquotes, matches between brackets. */
const print = (pieces: readonly SnippetPiece[]) =>
  pieces
    .map((piece) => {
      if (piece.kind === 'prompt') return '$'
      const ch = piece.code ? `\`${piece.ch}\`` : piece.ch
      // Brackets go outside the backquotes, so `][` must be removed before the doubled backquotes:
      // two matched code units become neighbours inside one bracket first, and then share one pair
      // of backquotes.
      return piece.match ? `[${ch}]` : ch
    })
    .join('')
    .replaceAll('][', '')
    .replaceAll('``', '')

/**
 * 300 units, more than the limit of 180. The match then stands at 300 and the window runs from 240
 * to 410: twelve words before it, and twenty and a cut one after it.
 */
const words = 'word '.repeat(60)
test.each([
  { name: 'space', snippet: '  one \n\n two\u0001three\u0002  ', shown: 'one two[three]' },
  { name: 'code', snippet: 'run ` npm  test ` or ``a`b`` now', shown: 'run `npm test` or `a`b` now' },
  { name: 'a single backquote', snippet: 'it`s \u0001here\u0002', shown: 'its [here]' },
  { name: 'a fence with its language', snippet: '```ts\nlet a\n``` end', shown: '`let a` end' },
  { name: 'a shell', snippet: '$ ls\n$ ', shown: '$ls $' },
  {
    name: 'a long text',
    snippet: `${words}\u0001match\u0002 ${words}`,
    shown: `…${'word '.repeat(12)}[match] ${'word '.repeat(20)}word…`,
  },
  {
    name: 'a pair of code units at a cut',
    snippet: `\u0001m\u0002${'x'.repeat(107)} 😀${'y'.repeat(90)}`,
    shown: `[m]${'x'.repeat(107)} 😀…`,
  },
])('a snippet is shown without its markup: $name', ({ snippet, shown }) => {
  expect(print(parseSnippet(snippet))).toBe(shown)
})

test('what was found is grouped by session', () => {
  const hit = (snippet: string, role: 'user' | 'assistant') => ({
    role,
    snippet,
    at: null,
    anchor: { kind: 'acp' as const, logId: 'log', rowId: 1, seq: 1 },
  })
  const session: FoundSession = {
    sessionId: 's',
    taskId: null,
    adapterId: 'one',
    hitCount: 7,
    hits: [hit('$ \u0001ls\u0002', 'user'), hit('Two', 'assistant')],
  }
  // The second session repeats the id without hits, so the single expected group shows that the
  // first one wins. Its 7 hits less 2 rows leave 5.
  const groups = groupTranscriptHits([session, { ...session, hits: [] }], translate, () => ({
    label: 'Fix the cart',
    agentName: 'Agent One',
  }))
  expect(
    groups.map(({ more, rows }) => [more, rows.map(({ value, accessibleName }) => [value, accessibleName])]),
  ).toEqual([
    [
      5,
      [
        ['s:0', 'Fix the cart, You: $ ls'],
        ['s:1', 'Fix the cart, Agent One: Two'],
      ],
    ],
  ])
})
