/*
 * Texts about a task's failed start, its terminals and the deletion of a worktree, with names,
 * paths and errors put in through placeholders.
 */
import type { MessageCatalog } from '../catalog.ts'

/**
 * The terminals.aria text holds two numbers but only one choice of form. Just the noun before the
 * comma differs, so the form has to follow {count}, not {running}: 3 terminals with 1 running must
 * read "3 terminals, 1 running".
 */
export const taskDetail = {
  'taskDetail.startFailed.retryError': 'Unable to retry starting the session',
  'taskDetail.startFailed.retryGone': 'Nothing left to retry — the task was changed or started since',
  'taskDetail.startFailed.title': '{agent} was unable to start',
  'taskDetail.terminals.aria': {
    one: '{count} terminal, {running} running',
    other: '{count} terminals, {running} running',
  },
  'taskDetail.terminals.chooseFirst': 'Choose a worktree first',
  'taskDetail.terminals.hide': 'Hide terminals',
  'taskDetail.terminals.label': 'Terminals',
  'taskDetail.terminals.noWorktree': 'This task has no worktree to open a terminal in',
  'taskDetail.terminals.open': 'Open terminal',
  'taskDetail.terminals.running': { one: '{count} running', other: '{count} running' },
  'taskDetail.terminals.show': 'Show terminals',
  'taskDetail.wtDelete.failedLockedTask': 'The task “{name}” still uses {branch}.',
  'taskDetail.wtDelete.failedLockedUnknownTask': '{branch} is locked by a task that is not in this profile.',
  'taskDetail.wtDelete.failedMessage': '{path}: {error}',
  'taskDetail.wtDelete.failedTitle': 'Unable to delete the worktree',
  'taskDetail.wtDelete.openTask': 'Open task',
} as const satisfies MessageCatalog
