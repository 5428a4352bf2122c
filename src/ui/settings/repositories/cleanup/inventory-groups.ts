import { listLosses, type WorktreeDeletionGuard } from '#common/git/deletion-guard.ts'
import type { WorktreeActivity, WorktreeInventoryEntry } from '#common/git/worktree-inventory.ts'
import type { Translator } from '#contract/messages/translator.ts'
import {
  worktreeDeletionPlan,
  type WorktreeDeletionPlan,
  type WorktreeDeletionRow,
} from '#ui/changes/worktrees/deletion-plan.ts'
import { branchRank, type BranchRow } from './branches.ts'

export const worktreeFilters = ['safe', 'needsUpdate', 'conflicts', 'idle', 'all'] as const
export type WorktreeFilter = (typeof worktreeFilters)[number]

export interface CleanupGroup {
  repoId: string
  repoName: string
  entries: readonly WorktreeInventoryEntry[]
  /** Branches that look finished and have no worktree. */
  branches: readonly BranchRow[]
}

const ranks: Record<WorktreeActivity, number> = { finished: 0, unclaimed: 1, 'in-task': 2, active: 3 }

const nameOf = ({ branch, path }: WorktreeInventoryEntry) => branch ?? path

/** The lock of a task that is archived or gone keeps nobody from deleting the worktree. */
const isHeld = ({ lock }: WorktreeDeletionGuard) => lock !== null && lock.kind !== 'staleTask'

/**
 * Nobody works in it, and nothing is lost with it and its branch. Beside a bare repository, the checkout of the default
 * branch is the person's main one.
 */
export function isSafe({ activity, isBase, liveSessions, guard, inspectedAt }: WorktreeInventoryEntry): boolean {
  if (inspectedAt === null || isBase || guard.isMainWorktree || isHeld(guard) || liveSessions > 0) return false
  return (activity === 'finished' || activity === 'unclaimed') && listLosses(guard, { deleteBranch: true }).length === 0
}

/**
 * What becomes of the chosen worktrees. Those that hold work or agents stay, like those that a task has locked. Nothing
 * while one of them wasn't looked at.
 */
export function removalPlan(
  entries: readonly WorktreeInventoryEntry[],
  deleteBranches: boolean,
): WorktreeDeletionPlan | undefined {
  if (entries.some(({ inspectedAt }) => inspectedAt === null)) return undefined
  const busy = new Set(entries.flatMap(({ worktreeId, liveSessions }) => (liveSessions > 0 ? [worktreeId] : [])))
  const { rows } = worktreeDeletionPlan(
    // A task has its worktree made again, so it keeps none.
    entries.map(({ guard }) => ({ ...guard, otherTasks: [] })),
    { deleteBranches, branchesKept: !deleteBranches },
  )
  const stays = ({ guard, atRisk }: WorktreeDeletionRow) => atRisk || isHeld(guard) || busy.has(guard.worktreeId)
  return { rows, kept: [], atRisk: rows.filter(stays) }
}

/** Why a worktree can't be chosen; undefined when it can. */
export function worktreeLockReason(
  t: Translator,
  { guard: { isMainWorktree, lock } }: Pick<WorktreeInventoryEntry, 'guard'>,
): string | undefined {
  if (isMainWorktree) return t('settings.worktrees.skip.mainWorktree')
  if (lock?.kind !== 'foreign') return undefined
  return lock.reason
    ? t('settings.worktrees.skip.locked', { reason: lock.reason })
    : t('settings.worktrees.skip.lockedNoReason')
}

export function matchesFilter(entry: WorktreeInventoryEntry, filter: WorktreeFilter, idleDays: number): boolean {
  switch (filter) {
    case 'safe':
      return isSafe(entry)
    case 'needsUpdate':
      return (entry.baseCheck?.behind ?? 0) > 0
    case 'conflicts':
      return entry.baseCheck?.conflicts === true
    case 'idle':
      return (entry.idleDays ?? 0) >= idleDays
    case 'all':
      return true
  }
}

/** Groups the rows by repository, with what is likeliest to go first on top. */
export function groupCleanupRows(
  entries: readonly WorktreeInventoryEntry[],
  repoNames: ReadonlyMap<string, string>,
  branchesByRepo: ReadonlyMap<string, readonly BranchRow[]>,
  locale?: string,
): CleanupGroup[] {
  const { compare } = new Intl.Collator(locale)
  const byRepo = Map.groupBy(entries, ({ repoId }) => repoId)
  const withBranches = [...branchesByRepo].flatMap(([repoId, rows]) => (rows.length > 0 ? [repoId] : []))
  return [...new Set([...byRepo.keys(), ...withBranches])]
    .map((repoId): CleanupGroup => {
      const own = byRepo.get(repoId) ?? []
      return {
        repoId,
        repoName: repoNames.get(repoId) ?? own[0]?.repoName ?? repoId,
        entries: own.toSorted(
          (one, other) =>
            ranks[one.activity] - ranks[other.activity] ||
            (other.idleDays ?? 0) - (one.idleDays ?? 0) ||
            compare(nameOf(one), nameOf(other)),
        ),
        branches: (branchesByRepo.get(repoId) ?? []).toSorted(
          (one, other) =>
            branchRank(one) - branchRank(other) ||
            (one.committedAt ?? '').localeCompare(other.committedAt ?? '') ||
            compare(one.name, other.name),
        ),
      }
    })
    .toSorted((one, other) => compare(one.repoName, other.repoName))
}

/** The first so many rows, whatever their groups. */
export function takeRows(groups: readonly CleanupGroup[], count: number): CleanupGroup[] {
  let left = count
  return groups.flatMap((group) => {
    if (left <= 0) return []
    const entries = group.entries.slice(0, left)
    const branches = group.branches.slice(0, left - entries.length)
    left -= entries.length + branches.length
    return [{ ...group, entries, branches }]
  })
}

export function cleanupSummary(
  t: Translator,
  { worktrees, branches, repos, safe }: Record<'worktrees' | 'branches' | 'repos' | 'safe', number>,
  isInspected: boolean,
): string {
  const counts = t('settings.worktrees.summaryCounts', {
    worktrees: t('settings.worktrees.summaryWorktrees', { count: worktrees }),
    branches: t('settings.worktrees.summaryBranches', { count: branches }),
    repos: t('settings.worktrees.summaryRepos', { count: repos }),
  })
  const none = isInspected ? 'settings.worktrees.summaryNoneSafe' : 'settings.worktrees.notAllChecked'
  const ofSafe = safe === 0 ? t(none) : t('settings.worktrees.summarySafe', { count: safe })
  return `${counts} ${ofSafe}`
}

export const filterSelectAllLabel = (t: Translator, filter: WorktreeFilter): string =>
  t(
    (
      {
        safe: 'settings.worktrees.selectAllSafe',
        needsUpdate: 'settings.worktrees.selectAllNeedsUpdate',
        conflicts: 'settings.worktrees.selectAllConflicts',
        idle: 'settings.worktrees.selectAllIdle',
        all: 'settings.worktrees.selectAll',
      } as const
    )[filter],
  )

/** Until all are inspected, nobody knows that none fits. */
export function filterEmptyText(t: Translator, filter: WorktreeFilter, isInspected: boolean): string {
  if (filter === 'all') return t('settings.worktrees.empty')
  return t(
    isInspected || filter === 'idle' ? `settings.worktrees.filterEmpty.${filter}` : 'settings.worktrees.notAllChecked',
  )
}
