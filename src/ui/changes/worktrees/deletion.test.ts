/*
 * Checks which fates a worktree is given before it is deleted, and how a plan sorts several
 * worktrees. Each case in the table lays a few fields over one clean guard and compares the kinds
 * of its fates, order included. The same fates then go through the English texts, so a message
 * that lacks a value fails here as well.
 */
import { expect, test } from 'vitest'
import type { UnpushedWork, WorktreeDeletionGuard } from '#common/git/deletion-guard.ts'
import { translateToEnglish } from '#contract/messages/translator.ts'
import { fatesOfWorktree, worktreeDeletionPlan } from './deletion-plan.ts'
import { fateTexts, lossesAsText } from './fate-texts.ts'

/**
 * Nothing uncommitted, not shared, and a branch with no commits ahead of its upstream. Its headSha
 * equals that of the pull requests below; cases that need a pull request with another head set b2.
 */
const clean: WorktreeDeletionGuard = {
  repoId: 'shop',
  worktreeId: 'w',
  worktreePath: '/w',
  isMainWorktree: false,
  lock: null,
  otherTasks: [],
  branch: 'cart',
  headSha: 'a1',
  uncommittedFiles: 0,
  fileMarks: {},
  unpushed: { kind: 'counts', aheadBy: 0 },
}
const open = { number: 7, url: '', headSha: 'a1' }
const merged = { number: 8, url: '', headSha: 'a1', baseBranch: 'main', baseRemotes: [] }
const ahead: UnpushedWork = { kind: 'counts', aheadBy: 2 }
/**
 * A null count is not the same as 0: only 0 lets a branch count as landed or without commits,
 * while null needs a pull request to keep its work.
 */
const local = (localCommits: number | null, landedOn?: string): UnpushedWork => ({
  kind: 'no-upstream',
  localCommits,
  ...(landedOn && { landedOn }),
})

// In the case with both pull requests the open one is told, as it is looked at first. In the
// merged case the open one has the head b2 instead of a1, so it covers nothing and the merged one
// is told.
test.each<{ name: string; guard: Partial<WorktreeDeletionGuard>; keepsBranch?: true; told: string[] }>([
  { name: 'a pushed branch', guard: {}, told: ['branchPushed'] },
  { name: 'a branch that stays', guard: { unpushed: ahead }, keepsBranch: true, told: ['clean'] },
  {
    name: 'open files and unpushed commits',
    guard: { uncommittedFiles: 3, ignoredFiles: ['.env'], unpushed: ahead },
    told: ['uncommitted', 'branchLoss'],
  },
  {
    name: 'a pull request with the head',
    guard: { unpushed: ahead, openPullRequest: open, mergedPullRequest: merged },
    told: ['branchCoveredByPullRequest'],
  },
  {
    name: 'a pull request that lacks the head',
    guard: { unpushed: ahead, openPullRequest: { ...open, headSha: 'b2' } },
    told: ['branchLoss'],
  },
  {
    name: 'a merged pull request',
    guard: { unpushed: local(null), openPullRequest: { ...open, headSha: 'b2' }, mergedPullRequest: merged },
    told: ['branchMergedByPullRequest'],
  },
  { name: 'a branch that was never pushed', guard: { unpushed: local(null) }, told: ['branchUnpublished'] },
  { name: 'a branch that has landed', guard: { unpushed: local(0, 'main') }, told: ['branchLanded'] },
  { name: 'a branch without commits', guard: { unpushed: local(0), openPullRequest: open }, told: ['branchLocalSafe'] },
  {
    name: 'a detached head',
    guard: { branch: null, unpushed: { kind: 'detached', localCommits: null } },
    told: ['detached'],
  },
  {
    name: 'a detached head without own commits',
    guard: { branch: null, unpushed: { kind: 'detached', localCommits: 0 } },
    told: ['clean'],
  },
  {
    name: 'a state that nobody could read',
    guard: { unpushed: { kind: 'unavailable' } },
    keepsBranch: true,
    told: ['statusUnavailable'],
  },
])('$name is told before the worktree goes', ({ guard, keepsBranch = false, told }) => {
  // The table says which branches stay, whereas the function asks whether the branch is deleted,
  // hence the negation.
  const fates = fatesOfWorktree({ ...clean, ...guard }, !keepsBranch)
  expect(fates.map(({ kind }) => kind)).toEqual(told)
  for (const fate of fates) {
    const { sentence, tag } = fateTexts(translateToEnglish, fate)
    // Braces would be a placeholder that was not filled in, and the two words a missing value
    // turned into text. Joining both texts lets one check cover them.
    expect(sentence + tag).not.toMatch(/[{}]|undefined|null/)
  }
})

test('worktrees at risk come first, and those of other tasks stay', () => {
  // a is shared with another task, b and d have 2 uncommitted files each, and c has none.
  const guards = ['a', 'b', 'c', 'd'].map((branch) => ({
    ...clean,
    branch,
    uncommittedFiles: 'bd'.includes(branch) ? 2 : 0,
    otherTasks: branch === 'a' ? [{ taskId: 't', taskName: 'Cart' }] : [],
  }))
  const { rows, kept, atRisk } = worktreeDeletionPlan(guards, { deleteBranches: false, branchesKept: true })
  // b and d move ahead of c but keep their order between themselves; a is no row at all, since it
  // is shared.
  expect(rows.map(({ guard }) => guard.branch)).toEqual(['b', 'd', 'c'])
  expect(kept).toEqual([guards[0]])
  expect(atRisk).toHaveLength(2)
  // The first row at risk is b. It also has the fate branchKept, which has no loss text, so the
  // sentence part names the files alone.
  expect(lossesAsText(translateToEnglish, atRisk[0]!.fates)).toBe('2 uncommitted files')
})
