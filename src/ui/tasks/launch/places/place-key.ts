import { replaceEqualDeep } from '@tanstack/react-query'
import type { RepoConfig } from '#common/tasks/repo-config.ts'

/**
 * Names the place that a repository's configuration means: two that would be the same folder or branch have one key.
 * Nothing where each one is a place of its own.
 */
export function repoPlaceKey(config: RepoConfig): string | undefined {
  const { repoId } = config
  switch (config.strategy) {
    case 'branch':
    case 'pr-branch':
      return `ref:${repoId}:${config.branch}`
    case 'main':
    case 'branch-in-place':
    case 'new-branch-in-place':
      return `main:${repoId}`
    case 'direct':
      return `direct:${repoId}`
    case 'existing-worktree':
    case 'replace-worktree':
      return `wt:${repoId}:${config.worktreeId}`
    case 'new-branch':
      return undefined
  }
}

/** Keeps the first of each place. */
export function withoutRepeatedPlaces(configs: readonly RepoConfig[]): RepoConfig[] {
  const taken = new Set<string>()
  return configs.filter((config) => {
    const key = repoPlaceKey(config)
    if (key === undefined) return true
    const isNew = !taken.has(key)
    taken.add(key)
    return isNew
  })
}

/** A new worktree about which nobody has chosen anything. */
const isUntouched = (config: RepoConfig) =>
  config.strategy === 'new-branch' && !config.branchName && !config.baseBranch && !config.forkedFrom && !config.prUrl

export type PlaceMergeAction = { kind: 'skip' } | { kind: 'append' } | { kind: 'replace'; index: number }

/** What becomes of a place that is added to those that a new task has already. */
export function placeMergeAction(present: readonly RepoConfig[], added: RepoConfig): PlaceMergeAction {
  const key = repoPlaceKey(added)
  const index = key === undefined ? -1 : present.findIndex((config) => repoPlaceKey(config) === key)
  const same = present[index]
  if (same) return replaceEqualDeep(same, added) === same ? { kind: 'skip' } : { kind: 'replace', index }
  const ofRepo = present.filter(({ repoId }) => repoId === added.repoId)
  // One more worktree that says nothing of its own adds nothing.
  if (isUntouched(added) && ofRepo.length > 0) return { kind: 'skip' }
  // A pull request's branch takes the place that was only a default.
  const untouched = added.strategy === 'pr-branch' ? ofRepo.find(isUntouched) : undefined
  return untouched ? { kind: 'replace', index: present.indexOf(untouched) } : { kind: 'append' }
}
