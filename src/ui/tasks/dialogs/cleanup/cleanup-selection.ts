import { agreementTo } from '#common/git/agreed-loss.ts'
import type { WorktreeDeletionGuard } from '#common/git/deletion-guard.ts'
import type { ArchiveOptions } from '#common/tasks/cleanup.ts'
import type { BusyTerminal } from '#common/terminal/calls.ts'
import { worktreeDeletionPlan, type WorktreeDeletionRow } from '#ui/changes/worktrees/deletion-plan.ts'
import type { CleanupChoices } from './remembered-choices.ts'

export interface CleanupRow extends WorktreeDeletionRow {
  /** The worktree is to go. */
  chosen: boolean
}

export interface CleanupSelection {
  rows: readonly CleanupRow[]
  /** The worktrees that stay, whatever is chosen. */
  kept: readonly WorktreeDeletionGuard[]
}

/** Nobody but the program or the task that has locked it may take it away. */
const isHeldByOthers = ({ lock }: WorktreeDeletionGuard) => lock?.kind === 'foreign' || lock?.kind === 'task'

/**
 * The worktrees of the tasks that go. Without a decision of the person, one stays that holds work, or that they made themselves.
 *
 * `decisions`: by the ids of worktrees.
 */
export function cleanupSelection(
  guards: readonly WorktreeDeletionGuard[],
  taskIds: readonly string[],
  { deleteWorktrees, deleteBranches }: Pick<CleanupChoices, 'deleteWorktrees' | 'deleteBranches'>,
  decisions: ReadonlyMap<string, boolean>,
): CleanupSelection {
  const known = new Map(guards.map((guard) => [guard.worktreeId, guard]))
  const ofOthers = [...known.values()].map((guard) => ({
    ...guard,
    otherTasks: guard.otherTasks.filter(({ taskId }) => !taskIds.includes(taskId)),
  }))
  const plan = worktreeDeletionPlan(
    ofOthers.filter((guard) => !isHeldByOthers(guard)),
    { deleteBranches, branchesKept: !deleteBranches },
  )
  return {
    rows: plan.rows.map((row) => ({
      ...row,
      chosen: deleteWorktrees && (decisions.get(row.guard.worktreeId) ?? !(row.atRisk || row.guard.madeByHand)),
    })),
    kept: [...plan.kept, ...ofOthers.filter((guard) => guard.otherTasks.length === 0 && isHeldByOthers(guard))],
  }
}

/** What the back end is asked for. It checks each worktree once more, and keeps one that holds more than was shown. */
export function cleanupOptions(
  { rows, kept }: CleanupSelection,
  choices: CleanupChoices,
  ending: readonly BusyTerminal[],
): ArchiveOptions {
  const chosen = rows.filter((row) => row.chosen)
  const terminals = ending.length > 0 && { endedTerminalIds: ending.map(({ terminalId }) => terminalId) }
  if (chosen.length === 0) return { ...terminals }
  const staying = [...rows.filter((row) => !row.chosen).map(({ guard }) => guard), ...kept]
  // Also what others hold: they may let go of it before the clean-up gets there.
  const keepWorktreeIds = staying.map(({ worktreeId }) => worktreeId)
  const { deleteBranches: deleteBranch } = choices
  const confirmed = Object.fromEntries(
    chosen.map(({ guard }) => [guard.worktreeId, agreementTo(guard, { deleteBranch })]),
  )
  return {
    ...terminals,
    deleteWorktrees: true,
    deleteBranches: choices.deleteBranches,
    deleteRemoteBranches: choices.deleteBranches && choices.deleteRemoteBranches,
    confirmed,
    ...(keepWorktreeIds.length > 0 && { keepWorktreeIds }),
  }
}
