/*
 * Judges whether a task's linked work has landed, from its units and the pull requests they own.
 * Doubts are ruled out first, such as failed reads, unresolved addresses and unfinished work; only
 * then are repositories with a merge compared with those where work remains unseen.
 */
import { isOpenStatus } from '../link-status.ts'
import type { EvidenceTask } from './evidence.ts'
import { pullRequestKey, type Ownership, type OwningUnit } from './ownership.ts'
import type { WorkUnit } from './units.ts'

/** `withheld`: what can be seen has landed, but the task has work in another repository that can't be seen. */
export type LinkedWorkVerdict = 'done' | 'not-done' | 'withheld'

/**
 * Git state that has not been read gives false, the same as a worktree without changes.
 */
export function hasLocalChanges({ live }: WorkUnit): boolean {
  const signals = live?.git?.signals
  return signals !== undefined && (signals.uncommittedFiles > 0 || signals.ahead > 0)
}

export const isInProgress = (unit: WorkUnit): boolean =>
  hasLocalChanges(unit) || (unit.live?.git?.signals.aheadOfBase ?? 0) > 0

/**
 * A unit without live state has nothing to read, so it never holds up the verdict.
 */
export const lacksPullRequests = ({ live }: WorkUnit): boolean =>
  live !== null && (!live.correlation || live.correlation.pullRequestCompleteness?.fetchFailed === true)

/** After a squash the branch stays ahead of its base, so only commits that were never pushed speak against a merge. */
const hasLanded = ({ owned, live }: OwningUnit) =>
  owned.some(({ status }) => status === 'merged') && !live?.git?.signals.ahead

export function linkedWorkVerdict(task: EvidenceTask, { units, all, referenceOnlyUrls }: Ownership): LinkedWorkVerdict {
  if (task.worktreeEntries.length === 0) {
    return all.length > 0 && all.every(({ status }) => status === 'merged') ? 'done' : 'not-done'
  }
  if (units.some(lacksPullRequests)) return 'not-done'
  // An unresolved address does no harm if a link already accounts for it.
  const known = new Set([...all.map(({ url }) => url), ...referenceOnlyUrls].map(pullRequestKey))
  const unresolved = units.flatMap(({ live }) => live?.correlation?.unresolvedPullRequestUrls ?? [])
  if (unresolved.some((url) => !known.has(pullRequestKey(url)))) return 'not-done'
  if (all.some(({ status }) => isOpenStatus(status))) return 'not-done'
  // A landed unit may still have uncommitted files.
  if (units.some((unit) => !hasLanded(unit) && isInProgress(unit))) return 'not-done'

  const landedRepos = new Set(units.filter(hasLanded).map(({ repoId }) => repoId))
  if (landedRepos.size === 0) return 'not-done'
  // With a merge in `r` and a gone, unowned branch in `r2`, the answer is `withheld`; were both in
  // `r`, it would be `done`.
  const unseen = [...units.filter(({ live, owned }) => !live && owned.length === 0), ...(task.plannedPlaces ?? [])]
  return unseen.some(({ repoId }) => !landedRepos.has(repoId)) ? 'withheld' : 'done'
}
