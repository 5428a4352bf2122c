/*
 * Checks the pure parts behind the branch line, without rendering: which rows exist and how they
 * are marked, the heading above them, the wording of a scope, and the parsing of commit messages.
 * Most cases sit in tables, so a new one is usually a new entry. The texts are compared in English
 * through the real translator, so rewording a message can fail these tests.
 */
import { expect, test } from 'vitest'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import type { DiffRows, DiffScope } from '#ui/foundation/helpers/diff-scope.ts'
import { parseCommitMessage } from './commit-message/parse-commit-message.ts'
import { lineHeading, lineRows, rowMarks, rowStates } from './line-rows.ts'
import { describeScope } from './scope-texts.ts'

/**
 * Commits are listed newest first. With working changes and nothing capped, this makes seven rows:
 * all changes, the working tree, the commits heading, c3, c2, c1 and the base.
 */
const line: DiffRows = { commits: ['c3', 'c2', 'c1'], workingShown: true, capped: false, working: true, settled: true }

/**
 * Joins the marks into one string, one word per row from top to bottom. Comparing it checks the
 * number of rows too, since a row more or less changes the count of words.
 */
const marksOf = (scope: DiffScope, rows = line) => {
  const shown = lineRows(rows)
  return rowMarks(shown, rowStates(shown, scope, rows)).join(' ')
}

// In the run case, the run starts at the working tree in second place, passes the heading and c3,
// and ends at c2 in fifth place, leaving c1 and the base unmarked. The cases without a working row
// or without a base expect six words instead of seven.
test.each<{ name: string; scope: DiffScope; rows?: DiffRows; expected: string }>([
  { name: 'all changes are one row', scope: { kind: 'all' }, expected: 'check none none none none none none' },
  {
    name: 'a run leads through the heading between its rows',
    scope: { kind: 'working-run', oldest: 'c2' },
    expected: 'none run-start run-middle run-middle run-end none none',
  },
  {
    name: 'every commit is the heading',
    scope: { kind: 'commits', pick: null },
    expected: 'none none check none none none none',
  },
  {
    name: 'without working changes, every commit is all there is',
    scope: { kind: 'commits', pick: null },
    rows: { ...line, workingShown: false, working: false },
    expected: 'check none none none none none',
  },
  {
    name: 'a line of which only the newest commits were read has no place where it began',
    scope: { kind: 'all' },
    rows: { ...line, capped: true },
    expected: 'check none none none none none',
  },
  {
    name: 'one commit has a check mark',
    scope: { kind: 'commits', pick: { oldest: 'c2', newest: 'c2' } },
    expected: 'none none none none check none none',
  },
])('$name', ({ scope, rows, expected }) => {
  // Cases that leave out rows pass undefined, which makes marksOf use the default line.
  expect(marksOf(scope, rows)).toBe(expected)
})

// One known state is varied a field at a time, so each expectation shows what that field does to
// the heading. While commits are pending there is no heading at all, even though a base and
// commits are given.
test('a line says how far the branch is ahead, or why it can’t', () => {
  const base = { sha: 'b', targetBranch: 'main', override: null } as const
  // The entries are empty objects cast to fit the type: what counts here is that there are 250 of
  // them.
  const commits = Array.from({ length: 250 }, () => ({}) as never)
  // Being capped is what turns 250 into "250+" in the first expectation. The merged heading leaves
  // the plus out.
  const known = { base, commits, commitsPending: false, capped: true }
  expect(lineHeading(t, known, false)?.text).toBe('250+ commits ahead of main')
  expect(lineHeading(t, known, true)?.text).toBe('250 commits, merged into main')
  expect(lineHeading(t, { ...known, commitsPending: true }, false)).toBeUndefined()
  expect(lineHeading(t, { ...known, base: { sha: null, reason: 'none' } }, false)?.text).toBe(
    'No base branch to compare against yet',
  )
  expect(lineHeading(t, { ...known, base: { sha: null, reason: 'self' } }, false)?.text).toBe('No commits')
})

// A run down to c2 takes in c3 and c2, hence "2 commits". A pick of several commits is written
// from oldest to newest, the reverse of the list's order.
test('a scope is described as a part of a sentence', () => {
  const commits = line.commits.map((hash) => ({ hash }))
  const describe = (scope: DiffScope) => describeScope(t, scope, commits)
  expect(describe({ kind: 'working' })).toBe('working changes')
  expect(describe({ kind: 'working-run', oldest: 'c2' })).toBe('working changes and 2 commits')
  expect(describe({ kind: 'commits', pick: { oldest: 'c1', newest: 'c3' } })).toBe('commits c1..c3')
})

// The expected values are whole block lists, so an extra or missing block fails too. The last two
// cases belong together: two "key: value" lines alone are trailers, while a single subject of that
// shape stays a paragraph.
test.each([
  {
    name: 'a subject alone is a paragraph',
    message: 'Mend the cart',
    expected: [{ kind: 'paragraph', text: 'Mend the cart' }],
  },
  {
    name: 'lists nest, and go on in plain lines',
    message: 'Because:\r\n- one\r\n  and more\r\n  - deeper\r\n- two\r\n1. other',
    expected: [
      { kind: 'paragraph', text: 'Because:' },
      {
        kind: 'list',
        ordered: false,
        items: [{ text: 'one and more', children: { ordered: false, items: [{ text: 'deeper' }] } }, { text: 'two' }],
      },
      { kind: 'list', ordered: true, items: [{ text: 'other' }] },
    ],
  },
  {
    name: 'code that isn’t closed goes on to the end, and blank code is nothing',
    message: 'See\n\n```\n\n```\n\n~~~ts\nconst a = 1\n\n- b',
    expected: [
      { kind: 'paragraph', text: 'See' },
      { kind: 'code', text: 'const a = 1\n\n- b' },
    ],
  },
  {
    name: 'who signed it off stands in lines of its own',
    message: 'Mend it\n\n    run me\n\nFixes: #1\nSigned-off-by: Ada',
    expected: [
      { kind: 'paragraph', text: 'Mend it' },
      { kind: 'code', text: '    run me' },
      { kind: 'trailers', lines: ['Fixes: #1', 'Signed-off-by: Ada'] },
    ],
  },
  {
    name: 'they do so too where nothing else is said',
    message: 'Fixes: #1\nSigned-off-by: Ada',
    expected: [{ kind: 'trailers', lines: ['Fixes: #1', 'Signed-off-by: Ada'] }],
  },
  {
    name: 'a subject is no such line',
    message: 'Fix: the cart',
    expected: [{ kind: 'paragraph', text: 'Fix: the cart' }],
  },
])('in a commit message, $name', ({ message, expected }) => {
  // toEqual ignores properties that are undefined, so list items without children can be written
  // here with their text alone.
  expect(parseCommitMessage(message)).toEqual(expected)
})
