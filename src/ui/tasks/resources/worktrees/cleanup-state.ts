import type { WorktreeDeletionGuard } from '#common/git/deletion-guard.ts'
import type { WorktreeResource } from '#common/tasks/task-resources.ts'
import { worktreeDeletionPlan, type WorktreeDeletionPlan } from '#ui/changes/worktrees/deletion-plan.ts'

export interface WorktreeCleanupEntry {
  worktree: Pick<WorktreeResource, 'worktreeId' | 'branch' | 'isMain' | 'goneAt' | 'repo'>
  /** The worktree's repository is in the catalogue. */
  repoKnown: boolean
  /** Absent until it has arrived. */
  guard?: WorktreeDeletionGuard | undefined
  guardFailed: boolean
  /** How many agents, of any task, run in it. */
  rootedSessions: number
}

export type WorktreeCleanupState =
  | { kind: 'main' | 'gone' | 'unavailable' | 'awaiting' | 'locked' }
  | { kind: 'inUse'; sessions: number }
  /** The worktree may go, as far as the deletion plan lets it. */
  | { kind: 'guarded'; guard: WorktreeDeletionGuard }

interface CleanupRules {
  /** What hasn't answered by now counts as unreadable. */
  giveUpWaiting?: boolean
  /** Leaves alone what somebody has locked, unless another task uses it anyway. */
  skipLocked?: boolean
}

export function worktreeCleanupState(
  { worktree, repoKnown, guard, guardFailed, rootedSessions }: WorktreeCleanupEntry,
  { giveUpWaiting = false, skipLocked = true }: CleanupRules = {},
): WorktreeCleanupState {
  if (worktree.isMain) return { kind: 'main' }
  if (worktree.goneAt !== null) return { kind: 'gone' }
  if (!repoKnown) return { kind: 'unavailable' }
  if (rootedSessions > 0) return { kind: 'inUse', sessions: rootedSessions }
  if (!guard) return { kind: guardFailed || giveUpWaiting ? 'unavailable' : 'awaiting' }
  if (guard.isMainWorktree) return { kind: 'main' }
  if (skipLocked && guard.lock && guard.otherTasks.length === 0) return { kind: 'locked' }
  return { kind: 'guarded', guard: { ...guard, worktreeId: worktree.worktreeId } }
}

interface PlacedWorktree {
  worktreeId: string
  branch: string | null
  repoId: string
}

export type HeldWorktree = PlacedWorktree &
  ({ reason: 'gone' | 'unavailable' | 'locked' } | { reason: 'inUse'; sessions: number })

export interface WorktreeCleanupPlan {
  plan: WorktreeDeletionPlan
  mainWorktrees: PlacedWorktree[]
  /** The worktrees that stay as they are. */
  held: HeldWorktree[]
  awaiting: number
}

/** What a clean-up of these worktrees would delete, and what it leaves. */
export function planWorktreeCleanup(
  entries: readonly WorktreeCleanupEntry[],
  { deleteBranches = false, ...rules }: CleanupRules & { deleteBranches?: boolean } = {},
): WorktreeCleanupPlan {
  const guards: WorktreeDeletionGuard[] = []
  const mainWorktrees: PlacedWorktree[] = []
  const held: HeldWorktree[] = []
  let awaiting = 0
  for (const entry of entries) {
    const { worktreeId, branch, repo } = entry.worktree
    const place = { worktreeId, branch, repoId: repo.id }
    const state = worktreeCleanupState(entry, rules)
    if (state.kind === 'main') mainWorktrees.push(place)
    else if (state.kind === 'awaiting') awaiting += 1
    else if (state.kind === 'guarded') guards.push(state.guard)
    else if (state.kind === 'inUse') held.push({ ...place, reason: 'inUse', sessions: state.sessions })
    else held.push({ ...place, reason: state.kind })
  }
  const plan = worktreeDeletionPlan(guards, { deleteBranches, branchesKept: !deleteBranches })
  return { plan, mainWorktrees, held, awaiting }
}
