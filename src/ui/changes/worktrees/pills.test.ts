/*
 * Checks how worktrees are put into words and order: the summary in the switcher, the one kind of
 * each changed file, the split between active and merged worktrees, and an order that stays
 * stable. The cases spread `clean` and `comparison` and override what matters to them. Expected
 * texts are whole English messages, so a changed wording fails here too.
 */
import { expect, test } from 'vitest'
import type { StatusAnswer } from '#common/git/status.ts'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import type { BranchComparison } from '#ui/work/git/sync-reads.ts'
import { listFileKinds } from './pills/file-kinds.ts'
import { countPills, summarizeForSwitcher } from './pills/pill-counts.ts'
import { mergedItemLabel, splitMergedItems, type MergeFacts } from './switcher/merged-items.ts'
import { keepOrder } from './switcher/stable-order.ts'

const clean: StatusAnswer = {
  staged: [],
  unstaged: [],
  untracked: [],
  untrackedFolders: [],
  conflicted: [],
  branch: 'topic',
  head: 'a',
  detached: false,
  upstream: 'origin/topic',
  ahead: 0,
  behind: 0,
  aheadOfBase: 0,
  readAt: 0,
  canTrash: true,
}
/**
 * Differs from its target in each respect, so a case that wants silence on one has to override it.
 */
const comparison = {
  target: 'origin/main',
  head: clean.head,
  conflicts: true,
  files: ['a'],
  ahead: 2,
  behind: 3,
  diff: null,
}

test('a worktree is summed up by what it holds', () => {
  // By default the comparison is there but has nothing to tell. Null stands for a missing one,
  // because passing undefined would bring the default back.
  const summaryOf = (
    status: Partial<StatusAnswer>,
    detection: BranchComparison | null = { ...comparison, ahead: 0, behind: 0, conflicts: false },
  ) => summarizeForSwitcher(t, countPills({ status: { ...clean, ...status }, detection: detection ?? undefined }))
  // In the third case the 2 commits come from the comparison and the 1 not pushed from the status.
  // A detached head drops what concerns pushing, being behind and conflicts, which leaves 2
  // commits. A landed branch counts no commits, but is still 3 behind.
  expect([
    summaryOf({}),
    summaryOf({ untrackedFolders: [{ path: 'big/', fileCount: null }] }),
    summaryOf({ untracked: ['new'], ahead: 1 }, comparison),
    summaryOf({ detached: true }, comparison),
    summaryOf({}, { ...comparison, conflicts: false, landed: { confidence: 'high' } }),
    // Not compared yet.
    summaryOf({}, null),
    summaryOf({ untracked: ['new'] }, null),
  ]).toEqual([
    'no changes',
    'Untracked folders',
    '1 changed file, 2 commits, 1 not pushed, 3 commits behind origin/main, would conflict with origin/main',
    '2 commits',
    '3 commits behind origin/main',
    undefined,
    '1 changed file',
  ])
})

test('each changed file has one kind', () => {
  // b is staged, unstaged and conflicted at once, and the unstaged kind wins. c is known from its
  // conflict alone, so it counts as deleted.
  const status: StatusAnswer = {
    ...clean,
    staged: [
      { path: 'b', status: 'added' },
      { path: 'Z', status: 'copied' },
    ],
    unstaged: [{ path: 'b', status: 'modified' }],
    untracked: ['a'],
    conflicted: [
      { path: 'b', kind: 'both-deleted' },
      { path: 'c', kind: 'both-deleted' },
    ],
  }
  // Z comes before a because paths are compared by code unit, where capitals come first.
  expect(listFileKinds(status).map(({ path, kind }) => `${path} ${kind}`)).toEqual([
    'Z renamed',
    'a untracked',
    'b modified',
    'c deleted',
  ])
})

test('merged worktrees stand apart, and say what is left in them', () => {
  const facts: MergeFacts = {
    detection: { ...comparison, landed: null },
    pullRequests: [],
    mainOnDefaultBranch: false,
    uncommittedFiles: 0,
    uncountedFolders: false,
    head: 'a',
  }
  // "late" has a merged pull request and work left over, and still counts as merged. "goes on" has
  // one too, but an open one at its present head keeps it active. "uncompared" stays active
  // despite its merged pull request, as it has no comparison.
  const known: Record<string, MergeFacts | undefined> = {
    open: facts,
    whole: { ...facts, detection: { ...comparison, landed: { confidence: 'high' } } },
    late: { ...facts, uncommittedFiles: 1, pullRequests: [{ number: 7, open: false, merged: true, headSha: 'b' }] },
    'goes on': {
      ...facts,
      pullRequests: [
        { number: 9, open: true, merged: false, headSha: 'a' },
        { number: 7, open: false, merged: true, headSha: 'b' },
      ],
    },
    uncompared: {
      ...facts,
      detection: undefined,
      pullRequests: [{ number: 8, open: false, merged: true, headSha: 'b' }],
    },
  }
  const worktrees = ['unknown', 'whole', 'open', 'late', 'goes on', 'uncompared'].map((id) => ({
    id,
    branch: id,
    repoName: 'app',
  }))
  const { activeItems, mergedItems } = splitMergedItems(
    worktrees,
    ({ id }) => known[id],
    () => 0,
  )
  // "unknown" has no facts and goes last among the active ones, although it came first.
  expect(activeItems.map(({ id }) => id)).toEqual(['open', 'goes on', 'uncompared', 'unknown'])
  expect(mergedItems.map((item) => mergedItemLabel(t, item))).toEqual([
    'whole in app, merged into origin/main, nothing left in it',
    'late in app, merged by #7, 1 changed file, 2 commits not pushed',
  ])
  // b and c keep their earlier order, a is gone from the new list and dropped, and d is new and
  // goes to the end.
  expect(keepOrder(['a', 'b', 'c'], ['c', 'b', 'd'])).toEqual(['b', 'c', 'd'])
})
