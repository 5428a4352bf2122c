/*
 * Texts of a panel that sums up the changes of a branch and opens them.
 */
import type { MessageCatalog } from '../catalog.ts'

/**
 * A partial count must not read as an exact one: 3 files give “3 changed files” when all are
 * counted, and “At least 3 changed files” when some are not. `changedFilesNotCounted` does without
 * a number.
 */
export const changesPanel = {
  'changesPanel.announceMode': 'Showing {mode}',
  'changesPanel.changedFilesCount': { one: '{count} changed file', other: '{count} changed files' },
  'changesPanel.changedFilesCountUncounted': {
    one: 'At least {count} changed file',
    other: 'At least {count} changed files',
  },
  'changesPanel.changedFilesNotCounted': 'Changed files not counted',
  'changesPanel.emptyCommits': 'No commits on this branch yet',
  'changesPanel.noChanges': 'No changes',
  'changesPanel.openAllChanges': 'Open all changes',
  'changesPanel.openChanges': 'Open changes',
} as const satisfies MessageCatalog
