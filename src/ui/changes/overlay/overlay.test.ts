/*
 * Checks the rules behind the overlay's lists as plain functions, without rendering: which files
 * are read around the visible ones, what stays selected when the list changes, how incoming files
 * are sorted by their bearing on the branch, and how a chosen group of commits is found again. The
 * helpers fill in a complete input, and each case overrides just what it is about.
 */
import { describe, expect, test } from 'vitest'
import type { LandedFile, LandedGroup, LandedOnTarget } from '#common/git/branch-sync.ts'
import { fitSelection, type FitInput } from './controller/fit-selection.ts'
import {
  countFates,
  fateOfIncoming,
  groupKey,
  groupOf,
  incomingScope,
  offeredFilter,
} from './incoming/incoming-files.ts'
import { nextReads, readsOfWindow, type WindowInput } from './viewer/reading-window.ts'

describe('few of many files are read', () => {
  // Each path is its own index as text, so a path that is read can be turned back into its place
  // with Number.
  const order = Array.from({ length: 3000 }, (_, index) => String(index))
  const indexOf = new Map(order.map((path, index) => [path, index]))
  const seen = { paths: ['50', '51', '52'] }
  // Count, lowest and highest place together show whether the reads are one unbroken run: 42 to 60
  // is 19 places, and the count is 19.
  const readsAt = (input: Partial<WindowInput>) => {
    const places = [...readsOfWindow({ order, indexOf, window: seen, ahead: 0, pinned: [], ...input })].map(Number)
    return [places.length, Math.min(...places), Math.max(...places)]
  }
  // The three visible files get eight more on a side: 42 to 49 above and 53 to 60 below. A
  // direction drops the side that is being left, giving 3 + 8 = 11. A pinned path comes on top of
  // the run, 19 + 1 = 20, however far away it is.
  test.each<{ name: string; input: Partial<WindowInput>; reads: number[] }>([
    { name: 'both sides of a view that rests', input: {}, reads: [19, 42, 60] },
    { name: 'what lies below on the way down', input: { ahead: 1 }, reads: [11, 50, 60] },
    { name: 'what lies above on the way up', input: { ahead: -1 }, reads: [11, 42, 52] },
    { name: 'the first ones before anything is seen', input: { window: undefined }, reads: [12, 0, 11] },
    { name: 'also a far one with an unsaved edit', input: { pinned: ['2000'] }, reads: [20, 42, 2000] },
  ])('$name', ({ input, reads }) => expect(readsAt(input)).toEqual(reads))

  test('reads grow on the way, and shrink at rest', () => {
    // toBe compares identity. At rest the new set itself is taken, but one with the same contents
    // gives back the earlier object, so whatever compares by reference sees no change.
    const [before, next] = [new Set(['a']), new Set(['b'])]
    expect([...nextReads(before, next, { isRested: false, isNewList: false })]).toEqual(['a', 'b'])
    expect(nextReads(before, next, { isRested: true, isNewList: false })).toBe(next)
    expect(nextReads(before, new Set(['a']), { isRested: true, isNewList: false })).toBe(before)
  })
})

describe('the selection follows the list', () => {
  const keysOf = (...paths: string[]) => paths.map((path) => ({ path, section: 'working' }))
  // The cast tells the type checker that there are exactly three keys, so that none counts as
  // possibly undefined.
  const [a, b, c] = keysOf('a', 'b', 'c') as [FitInput['keys'][0], FitInput['keys'][0], FitInput['keys'][0]]
  // By default the list holds b and c, so a is a file that has gone. autoSelected is null, which
  // means that the selection was the person's own choice.
  const fit = (input: Partial<FitInput>) =>
    fitSelection({
      selection: [],
      keys: [b, c],
      renamed: new Map(),
      showsAllFiles: false,
      autoSelected: null,
      isFiltered: false,
      // An unsaved edit and a comment being written each hold the selection in place; both are off
      // unless a case turns them on.
      hasUnsavedEdit: () => false,
      commentedPath: undefined,
      ...input,
    })
  test.each<{ name: string; input: Partial<FitInput>; selection: unknown; isFollowing: boolean }>([
    {
      name: 'a file that is gone gives way to the first',
      input: { selection: [a] },
      selection: [b],
      isFollowing: true,
    },
    { name: 'what the person chose stays', input: { selection: [c] }, selection: [c], isFollowing: false },
    {
      name: 'a new first file is followed',
      input: { selection: [b], autoSelected: b, keys: [a, b] },
      selection: [a],
      isFollowing: true,
    },
    {
      name: 'but not away from an unsaved edit',
      input: { selection: [b], autoSelected: b, keys: [a, b], hasUnsavedEdit: () => true },
      selection: [b],
      isFollowing: false,
    },
    {
      name: 'an unchanged file that gains changes moves among them',
      input: { selection: [{ path: 'b', section: 'untouched' }], showsAllFiles: true },
      selection: [b],
      isFollowing: false,
    },
    {
      name: 'nor away from a comment that is being written',
      input: { selection: [b], autoSelected: b, keys: [a, b], commentedPath: 'b' },
      selection: [b],
      isFollowing: false,
    },
    {
      name: 'a file whose changes are gone stays for the comment that is being written on it',
      input: { selection: [a], commentedPath: 'a' },
      selection: [{ path: 'a', section: 'untouched' }],
      isFollowing: false,
    },
    {
      name: 'but not in another list',
      input: { selection: [{ path: 'a', section: 'all' }], commentedPath: 'a' },
      selection: [b],
      isFollowing: true,
    },
    {
      name: 'a renamed file stays under its new name',
      input: { selection: [a], renamed: new Map([['a', c]]) },
      selection: [c],
      isFollowing: false,
    },
    { name: 'an empty list selects nothing', input: { selection: [a], keys: [] }, selection: [], isFollowing: false },
  ])('$name', ({ input, selection, isFollowing }) => {
    // A selection counts as following the list when autoSelected comes back non-null. An empty
    // list has nothing to follow, so there it is null.
    const fitted = fit(input)
    expect([fitted.selection, fitted.autoSelected !== null]).toEqual([selection, isFollowing])
  })
})

test('new files of the target are told by what the branch did to them', () => {
  const files: LandedFile[] = [
    { path: 'b', status: 'modified', additions: 2, deletions: 1 },
    { path: 'B', status: 'added' },
    { path: 'new', oldPath: 'old', status: 'renamed', additions: 1 },
    { path: 'z', status: 'modified' },
  ]
  // Paths are matched in three ways: b directly, new through its oldPath old, and z through the
  // branch's rename to moved/z. B differs from b in case and matches nothing.
  const own = {
    changed: new Set(['b', 'old', 'moved/z']),
    conflicting: new Set(['b', 'moved/z']),
    renamed: new Map([['z', 'moved/z']]),
  }
  const fateOf = (file: LandedFile) => fateOfIncoming(file, own)
  // The counts are nested: b and z conflict, and the overlap counts them again together with new,
  // giving 3.
  expect(countFates(files, fateOf)).toEqual({ conflict: 2, overlap: 3, all: 4 })
  const pathsFor = (filter: 'all' | 'overlap' | 'conflict') =>
    incomingScope(files, filter, fateOf).keys.map(({ path }) => path)
  // The keys come out in an order of their own, with B before b, though b is first in the input.
  expect([pathsFor('all'), pathsFor('overlap'), pathsFor('conflict')]).toEqual([
    ['B', 'b', 'new', 'z'],
    ['b', 'new', 'z'],
    ['b', 'z'],
  ])
  // A file without line counts adds 0: additions are 2 + 1, deletions 1.
  expect(incomingScope(files, 'all', fateOf).totals).toEqual({ files: 4, additions: 3, deletions: 1 })
  // Commits without any such file show all that they have.
  const counts = countFates([files[1]!], fateOf)
  // The only file is B, which the branch did not touch, so overlap and conflict both count 0. A
  // wish for overlap falls back to all, while one for conflict stays as it is.
  expect([offeredFilter('overlap', counts, true), offeredFilter('conflict', counts, true)]).toEqual(['all', 'conflict'])
})

test('the commits that the person chose stay chosen while the target gains others', () => {
  // The first sha given is the end of the group's range, so shas are listed from the newest to the
  // oldest.
  const commitsOf = (pullRequest: number | null, ...shas: string[]) => {
    const commits = shas.map((sha) => ({ sha, summary: sha, message: sha, author: 'Ada', date: 0 }))
    const range = { from: 'base', to: shas[0]! }
    return { pullRequest, title: '', date: 0, commits, merge: false, files: [], range } satisfies LandedGroup
  }
  // The second group has no pull request, and neither has the group of e that is put before it
  // below. The key therefore has to tell such groups apart by something else.
  const chosen = [commitsOf(7, 'c', 'b'), commitsOf(null, 'a')]
  const landed: LandedOnTarget = {
    target: 'main',
    mergeBaseSha: 'base',
    targetTipSha: 'e',
    total: 5,
    truncated: false,
    mergeBaseDate: null,
    files: [],
    groups: [commitsOf(null, 'e'), commitsOf(8, 'd'), ...chosen],
  }
  // The keys are made from the groups before e and d arrived, and must still find the same ranges,
  // now two places further down.
  expect(chosen.map((group) => groupOf(landed, groupKey(group)).range.to)).toEqual(['c', 'a'])
  // The range of all commits runs from the merge base to the target's tip.
  expect(groupOf(landed, 'all').range).toEqual({ from: 'base', to: 'e' })
})
