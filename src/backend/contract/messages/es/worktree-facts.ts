/*
 * Describes in Spanish a Git operation that is paused in a worktree: a cherry-pick, merge, rebase
 * or revert, each with and without a number of conflicts.
 */
import type { TranslationOf } from '../catalog.ts'
import type { worktreeFacts as english } from '../en/worktree-facts.ts'

/**
 * The texts without a count serve the case of no conflicts, as a count of 0 would select `other`
 * and print "Rebase en pausa, 0 conflictos". A count of 1 gives "1 conflicto".
 */
export const worktreeFacts: TranslationOf<typeof english> = {
  'dashboard.preview.worktree.opPausedCherryPick': 'Cherry-pick en pausa',
  'dashboard.preview.worktree.opPausedConflictsCherryPick': {
    one: 'Cherry-pick en pausa, {count} conflicto',
    other: 'Cherry-pick en pausa, {count} conflictos',
  },
  'dashboard.preview.worktree.opPausedConflictsMerge': {
    one: 'Fusión en pausa, {count} conflicto',
    other: 'Fusión en pausa, {count} conflictos',
  },
  'dashboard.preview.worktree.opPausedConflictsRebase': {
    one: 'Rebase en pausa, {count} conflicto',
    other: 'Rebase en pausa, {count} conflictos',
  },
  'dashboard.preview.worktree.opPausedConflictsRevert': {
    one: 'Revert en pausa, {count} conflicto',
    other: 'Revert en pausa, {count} conflictos',
  },
  'dashboard.preview.worktree.opPausedMerge': 'Fusión en pausa',
  'dashboard.preview.worktree.opPausedRebase': 'Rebase en pausa',
  'dashboard.preview.worktree.opPausedRevert': 'Revert en pausa',
}
