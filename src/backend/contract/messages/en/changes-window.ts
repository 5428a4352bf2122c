/*
 * Texts of a window for the changes of one task, also for a task that has no worktree or is gone.
 */
import type { MessageCatalog } from '../catalog.ts'

export const changesWindow = {
  'changesWindow.close': 'Close window',
  'changesWindow.loading': 'Loading changes',
  'changesWindow.noWorktree': 'This task has no worktree to show changes for',
  'changesWindow.taskGone': 'This task is no longer available',
} as const satisfies MessageCatalog
