/*
 * Checks the order in which `pickShownWorktree` decides: an explicit answer first, then the last
 * choice if it is still an entry, then the latest use.
 */
import { expect, test } from 'vitest'
import { pickShownWorktree } from './shown-worktree.ts'

/** `a+ b`: two entries, of which the first one's worktree is there. */
const entriesOf = (text: string) =>
  text
    .split(' ')
    .filter(Boolean)
    .map((word) => ({ id: word[0]!, worktreeId: `w${word[0]}`, isActive: word.endsWith('+') }))
/**
 * `wa` and `wd` are missing, so they count as never used.
 */
const recency = new Map([
  ['wb', 5],
  ['wc', 9],
])

// Columns: rule, entries, explicit id, last choice, expected id. In the fifth row `c` has the
// higher stamp, 9 against 5, but `b` wins because `c` has no plus.
test.each([
  ['the one that is looked at', 'a+ b+', 'a', 'b', 'a'],
  ['none, if that is what is looked at', 'a+', null, 'a', null],
  ['the one that was chosen last', 'a+ b+', undefined, 'a', 'a'],
  ['not one that has left the task', 'b+ c+', undefined, 'a', 'c'],
  ['the last used one that is there', 'a+ b+ c', undefined, undefined, 'b'],
  ['the last used of all that are gone', 'a b c', undefined, undefined, 'c'],
  ['the first of those that nobody used', 'd+ a+', undefined, undefined, 'd'],
  ['nothing without any', '', undefined, undefined, null],
])('a panel means %s', (_rule, entries, explicitId, lastChoiceId, expected) => {
  expect(pickShownWorktree({ explicitId, lastChoiceId, entries: entriesOf(entries), recency })).toBe(expected)
})
