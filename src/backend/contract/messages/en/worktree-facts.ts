import type { MessageCatalog } from '../catalog.ts'

/** What is said of a task's worktrees in a few words, and in the cards behind those. */
export const worktreeFacts = {
  'dashboard.preview.worktree.opPausedCherryPick': 'Cherry-pick paused',
  'dashboard.preview.worktree.opPausedConflictsCherryPick': {
    one: 'Cherry-pick paused, {count} conflict',
    other: 'Cherry-pick paused, {count} conflicts',
  },
  'dashboard.preview.worktree.opPausedConflictsMerge': {
    one: 'Merge paused, {count} conflict',
    other: 'Merge paused, {count} conflicts',
  },
  'dashboard.preview.worktree.opPausedConflictsRebase': {
    one: 'Rebase paused, {count} conflict',
    other: 'Rebase paused, {count} conflicts',
  },
  'dashboard.preview.worktree.opPausedConflictsRevert': {
    one: 'Revert paused, {count} conflict',
    other: 'Revert paused, {count} conflicts',
  },
  'dashboard.preview.worktree.opPausedMerge': 'Merge paused',
  'dashboard.preview.worktree.opPausedRebase': 'Rebase paused',
  'dashboard.preview.worktree.opPausedRevert': 'Revert paused',
} as const satisfies MessageCatalog
