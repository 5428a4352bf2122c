import type { MessageCatalog } from '../catalog.ts'

/** How far a task is, and until when it is set aside. */
export const taskStages = {
  'dashboard.holdUntil.announce': '{title}: {sentence}',
  'dashboard.holdUntil.announceCleared': '{title} stays on hold until you take it up again.',
  'dashboard.holdUntil.anyPullRequest': 'Any of its pull requests',
  'dashboard.holdUntil.hour': 'For an hour',
  'dashboard.holdUntil.noPullRequest': 'The task has no open pull request.',
  'dashboard.holdUntil.noTask': 'No other task',
  'dashboard.holdUntil.open': 'Until I take it up again',
  'dashboard.holdUntil.otherTime': 'Until another time…',
  'dashboard.holdUntil.pullRequest': 'Until a pull request changes',
  'dashboard.holdUntil.task': 'Until another task is done',
  'dashboard.holdUntil.taskSearch': 'Find a task',
  'dashboard.holdUntil.time': 'Time',
  'dashboard.holdUntil.timeTitle': 'Hold “{name}” until',
  'dashboard.holdUntil.tomorrow': 'Until tomorrow morning',
  'dashboard.holdUntil.week': 'Until Monday morning',
  'dashboard.rowMenu.beside': 'Show beside the list',
  'dashboard.rowMenu.children': 'Subtasks',
  'dashboard.rowMenu.stopAgents': { one: 'Stop the agent', other: 'Stop {count} agents' },
  'dashboard.selection.progressAnnounce': { one: '{count} task: {stage}', other: '{count} tasks: {stage}' },
  'dashboard.selection.progressAnnounceAutomatic': {
    one: '{count} task follows its work again',
    other: '{count} tasks follow their work again',
  },
  'dashboard.stage.announceAutomatic': '{title} follows its work again.',
  'dashboard.stage.announceSet': '{title}: {stage}',
  'dashboard.stage.menu.currentSr': 'current',
  'dashboard.stage.menu.label': 'Progress',
  'dashboard.stage.menu.reopen': 'Follow the work',
  'dashboard.stage.menu.reopenHint': 'Back to {stage}',
} as const satisfies MessageCatalog
