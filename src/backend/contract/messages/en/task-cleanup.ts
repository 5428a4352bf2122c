import type { MessageCatalog } from '../catalog.ts'

/** What is asked before tasks are archived or deleted. */
export const taskCleanup = {
  'taskCleanup.archive.body': {
    one: 'Its agents are stopped. You can restore it with everything that was said.',
    other: 'Their agents are stopped. You can restore them with everything that was said.',
  },
  'taskCleanup.archive.confirm': 'Archive',
  'taskCleanup.archive.title': 'Archive “{name}”?',
  'taskCleanup.archive.titleMany': { one: 'Archive {count} task?', other: 'Archive {count} tasks?' },
  'taskCleanup.changed': 'There is new work in these worktrees. Look at them once more.',
  'taskCleanup.checkFailed': 'The worktrees could not be checked, so they all stay: {reason}',
  'taskCleanup.checking': 'Checking what its worktrees hold…',
  'taskCleanup.delete.body': {
    one: 'Its conversations, notes and all files that it keeps outside of repositories are deleted. This can’t be undone.',
    other:
      'Their conversations, notes and all files that they keep outside of repositories are deleted. This can’t be undone.',
  },
  'taskCleanup.delete.confirm': 'Delete',
  'taskCleanup.delete.title': 'Delete “{name}”?',
  'taskCleanup.delete.titleMany': { one: 'Delete {count} task?', other: 'Delete {count} tasks?' },
  'taskCleanup.deleteBranches': { one: 'Delete its branch too', other: 'Delete their branches too' },
  'taskCleanup.deleteRemoteBranches': 'Also on the remote',
  'taskCleanup.deleteRemoteBranchesHelp':
    'Only branches that were started here. One with an open pull request, or with commits that were never merged, stays.',
  'taskCleanup.deleteWorktrees': { one: 'Delete worktree', other: 'Delete worktrees' },
  'taskCleanup.holdsWork': 'The worktree holds work, and stays unless you tick it.',
  'taskCleanup.keptShared': 'Stays: “{name}” works in it too',
  'taskCleanup.madeByHand': 'Made by hand',
  'taskCleanup.programs': {
    one: 'A program that still runs in a terminal ends too: {names}',
    other: '{count} programs that still run in terminals end too: {names}',
  },
  'taskCleanup.progress': '{done} of {total} tasks are done',
} as const satisfies MessageCatalog
