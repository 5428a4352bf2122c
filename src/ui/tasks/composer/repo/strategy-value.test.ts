/*
 * Tests, without rendering anything, how a place turns into a choice and back, which folder holds
 * a branch, and what state the field for a new branch is in. The inputs are small literals, and
 * `as never` lets them leave out fields that these cases don't need.
 */
import { expect, test } from 'vitest'
import type { RepoConfig } from '#common/tasks/repo-config.ts'
import { launchStrategyFromParams } from '#ui/foundation/links/launch-strategy.ts'
import { findBranchLock } from './use-branch-lock.ts'
import { branchNameState } from './branch-name.ts'
import { defaultStrategyValue, repoConfigToStrategyValue } from './strategy-value.ts'

const repo = { repoId: 'r', repoPath: '/r' }

// Each place has to come back with the same fields, so one that is lost in either direction fails
// its row. `direct`, `existing-worktree` and `replace-worktree` can't be rows: they show as a form
// of the default value, which no longer says what they were.
test.each<{ config: RepoConfig }>([
  { config: { ...repo, strategy: 'main' } },
  { config: { ...repo, strategy: 'branch', branch: 'dev' } },
  { config: { ...repo, strategy: 'branch-in-place', branch: 'dev' } },
  {
    config: {
      ...repo,
      strategy: 'new-branch',
      baseBranch: 'dev',
      baseRefOverride: 'local',
      branchName: 'x',
      upstreamRemote: 'fork',
    },
  },
  { config: { ...repo, strategy: 'new-branch-in-place', forkedFrom: 'current' } },
  { config: { ...repo, strategy: 'pr-branch', branch: 'head', headRepo: { owner: 'ada' }, baseBranch: 'main' } },
])('a place of strategy $config.strategy is the same after its chip has shown it', ({ config }) => {
  // The default value has no effect on these rows, since it is used only for places that no choice
  // makes.
  const value = repoConfigToStrategyValue(config, defaultStrategyValue('worktree'))
  expect(launchStrategyFromParams(repo.repoId, repo.repoPath, value)).toEqual(config)
})

test('a branch is locked to the folder that has it, also under the name that its remote gives it', () => {
  const worktree = (path: string, branch: string, isMainWorktree = false) => ({ path, branch, isMainWorktree }) as never
  const worktrees = [worktree('/r', 'main', true), worktree('/w', 'dev')]
  const branches = [{ name: 'origin/dev', remote: true, nameWithoutRemote: 'dev' }] as never
  expect(findBranchLock('main', worktrees, branches)).toEqual({ path: '/r', isMain: true })
  // `origin/dev` stands for the local name `dev`, and the worktree `/w` has that checked out.
  // Comparing the names as they are would find no folder.
  expect(findBranchLock('origin/dev', worktrees, branches)).toEqual({ path: '/w', isMain: false })
  expect(findBranchLock('other', worktrees, branches)).toBeUndefined()
})

/**
 * The state with nothing typed, fetched or suggested. A row gives only what differs from it.
 */
const facts = { edited: '', fetching: false, suggestion: undefined, placeholder: undefined }
test.each([
  { given: { edited: ' my fix ', suggestion: 'other' }, expected: { kind: 'edited', value: 'my-fix' } },
  { given: { fetching: true, placeholder: 'p' }, expected: { kind: 'generating', value: 'p', fromSuggestion: false } },
  { given: { suggestion: 's', prefixDroppedFor: 'ana' }, expected: { kind: 'suggested', prefixDroppedFor: 'ana' } },
  { given: { edited: '~' }, expected: { kind: 'provisional' } },
])('the field for a new branch is $expected.kind', ({ given, expected }) => {
  // `toMatchObject` compares just the fields that a row names. In the first row the typed name
  // beats the suggestion, loses its outer spaces and gets a hyphen for the inner one. `~`, which
  // Git forbids in branch names, ends as `provisional` and not as `edited`.
  expect(branchNameState({ ...facts, ...given })).toMatchObject(expected)
})
