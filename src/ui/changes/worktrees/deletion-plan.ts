import { coversHead, listLosses, type WorktreeDeletionGuard, type WorktreeLoss } from '#common/git/deletion-guard.ts'

/** What becomes of a worktree's work when the worktree is deleted. */
export type WorktreeFate =
  | WorktreeLoss
  | { kind: 'branchCoveredByPullRequest' | 'branchMergedByPullRequest'; prNumber: number }
  | { kind: 'branchLanded'; base: string }
  | { kind: 'branchPushed' | 'branchLocalSafe' | 'branchKept' | 'clean' }

const losses: readonly string[] = [
  'uncommitted',
  'detached',
  'statusUnavailable',
  'branchUnpublished',
  'branchLoss',
] satisfies WorktreeLoss['kind'][]

export const losesWork = (fate: WorktreeFate): fate is WorktreeLoss => losses.includes(fate.kind)

/** One at least: a worktree of which nothing is to be said is clean. */
export function fatesOfWorktree(guard: WorktreeDeletionGuard, deleteBranch: boolean): WorktreeFate[] {
  const withBranch = deleteBranch && guard.branch !== null
  const lost = listLosses(guard, { deleteBranch: withBranch })
  const isBranchLost = lost.some(({ kind }) => kind !== 'uncommitted')
  const kept = withBranch && !isBranchLost ? keptWorkOf(guard) : undefined
  const fates = [...lost, ...(kept ? [kept] : [])]
  return fates.length > 0 ? fates : [{ kind: 'clean' }]
}

/** Why the commits of a branch outlive it. */
function keptWorkOf(guard: WorktreeDeletionGuard): WorktreeFate | undefined {
  const { mergedPullRequest, openPullRequest, unpushed } = guard
  if (unpushed.kind !== 'counts' && unpushed.kind !== 'no-upstream') return undefined
  const count = unpushed.kind === 'counts' ? unpushed.aheadBy : unpushed.localCommits
  if (count !== 0) {
    const isOpen = openPullRequest && coversHead(guard)
    if (isOpen) return { kind: 'branchCoveredByPullRequest', prNumber: openPullRequest.number }
    return mergedPullRequest && { kind: 'branchMergedByPullRequest', prNumber: mergedPullRequest.number }
  }
  if (unpushed.kind === 'counts') return { kind: 'branchPushed' }
  return unpushed.landedOn ? { kind: 'branchLanded', base: unpushed.landedOn } : { kind: 'branchLocalSafe' }
}

export interface WorktreeDeletionRow {
  guard: WorktreeDeletionGuard
  fates: readonly WorktreeFate[]
  /** Work is lost with it. */
  atRisk: boolean
}

export interface WorktreeDeletionPlan {
  /** Worktrees whose work is at risk come first. */
  rows: readonly WorktreeDeletionRow[]
  /** Other tasks work in them, so they stay. */
  kept: readonly WorktreeDeletionGuard[]
  atRisk: readonly WorktreeDeletionRow[]
}

interface DeletionRules {
  deleteBranches: boolean
  /** Says of each branch that it stays. */
  branchesKept?: boolean
}

export function worktreeDeletionPlan(
  guards: readonly WorktreeDeletionGuard[],
  { deleteBranches, branchesKept = false }: DeletionRules,
): WorktreeDeletionPlan {
  const isShared = ({ otherTasks }: WorktreeDeletionGuard) => otherTasks.length > 0
  const rows = guards
    .filter((guard) => !isShared(guard))
    .map((guard): WorktreeDeletionRow => {
      const fates = fatesOfWorktree(guard, deleteBranches)
      if (branchesKept && guard.branch !== null) fates.push({ kind: 'branchKept' })
      return { guard, fates, atRisk: fates.some(losesWork) }
    })
  const atRisk = rows.filter((row) => row.atRisk)
  return { rows: [...atRisk, ...rows.filter((row) => !row.atRisk)], kept: guards.filter(isShared), atRisk }
}
