/*
 * Turns a paused git operation into a translated title, and a worktree's status into the reason
 * why its branch can't be updated. The second function uses the first, so a paused operation reads
 * the same in both places.
 */
import type { PausedOperationType, StatusAnswer } from '#common/git/status.ts'
import type { MessageKey } from '#contract/messages/english.ts'
import type { Translator } from '#contract/messages/translator.ts'
import type { PausedOperation } from './worktree-git-state.ts'

/**
 * Each pair holds the plain title first and the one for conflicts second, and
 * `pausedOperationTitle` relies on that order. `satisfies` makes a new operation type without a
 * pair a type error.
 */
const titleKeys = {
  rebase: ['dashboard.preview.worktree.opPausedRebase', 'dashboard.preview.worktree.opPausedConflictsRebase'],
  merge: ['dashboard.preview.worktree.opPausedMerge', 'dashboard.preview.worktree.opPausedConflictsMerge'],
  'cherry-pick': [
    'dashboard.preview.worktree.opPausedCherryPick',
    'dashboard.preview.worktree.opPausedConflictsCherryPick',
  ],
  revert: ['dashboard.preview.worktree.opPausedRevert', 'dashboard.preview.worktree.opPausedConflictsRevert'],
  am: ['dashboard.preview.worktree.opPausedPatches', 'dashboard.preview.worktree.opPausedConflictsPatches'],
} as const satisfies Record<PausedOperationType, readonly [MessageKey, MessageKey]>

/** Names the rebase, merge, cherry-pick or revert that git has paused, and what it waits for. */
export function pausedOperationTitle(t: Translator, { type, conflicts }: PausedOperation): string {
  const [plain, conflicting] = titleKeys[type]
  return conflicts > 0 ? t(conflicting, { count: conflicts }) : t(plain)
}

/** Why the branch can't be updated now; undefined when it can. */
export function findUpdateBlock(t: Translator, status: StatusAnswer): string | undefined {
  const { operation: type, conflicted, detached } = status
  // Comes before the check for a detached head, because git detaches the head during a rebase, and
  // the rebase is then the more useful reason.
  if (type) return pausedOperationTitle(t, { type, conflicts: conflicted.length })
  return detached ? t('git.pullDetachedTooltip') : undefined
}
