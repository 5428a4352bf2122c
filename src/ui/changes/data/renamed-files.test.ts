/*
 * Feeds lists of changes to `followRenames` one after the other, each result being what is known
 * for the next list, and checks where every former name leads in the end.
 */
import { expect, test } from 'vitest'
import { followRenames, type RenamedFiles } from './renamed-files.ts'

const renamed = (oldPath: string, path: string) => ({ path, oldPath })
const untracked = (path: string) => ({ path, fileId: 'id' })

test.each([
  { name: 'renamed twice before a commit', lists: [[renamed('a', 'b')], [renamed('a', 'c')]], now: { a: 'c', b: 'c' } },
  { name: 'renamed again after one', lists: [[renamed('a', 'b')], [], [renamed('b', 'c')]], now: { a: 'c', b: 'c' } },
  {
    name: 'with a new file at its first path',
    lists: [[renamed('a', 'b')], [renamed('a', 'b'), { path: 'a' }]],
    now: {},
  },
  {
    name: 'with a new file at its second',
    lists: [[renamed('a', 'b')], [renamed('a', 'c'), { path: 'b' }]],
    now: { a: 'c' },
  },
  {
    name: 'renamed before git knew it, and after',
    lists: [[untracked('a')], [untracked('b')], [], [renamed('b', 'c')]],
    now: { a: 'c', b: 'c', id: 'c' },
  },
])('every name of a file leads to what it is called now: $name', ({ lists, now }) => {
  const known = lists.reduce<RenamedFiles>(followRenames, new Map())
  expect(Object.fromEntries(known)).toEqual(now)
  // The last list once more tells nothing new, so the very same map has to come back; `toBe`
  // compares identity, not content.
  expect(followRenames(known, lists.at(-1)!)).toBe(known)
})
