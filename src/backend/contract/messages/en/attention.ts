import type { MessageCatalog } from '../catalog.ts'

/** What waits for the person, wherever it is told. */
export const attention = {
  // The way through the waiting places
  'inboxJump.noAttention': 'Nothing asks for you',
  'inboxJump.noUnread': 'Nothing unread',
  'inboxJump.noNeedsYou': 'Nothing needs you',
  'inboxJump.loadFailed': 'What waits for you could not be read',
  'inboxJump.next': 'Go to the next one that needs you',

  // The middle of the top bar
  'titleBar.commandCenter.placeholder': 'Go to a task or command',
  'titleBar.commandCenter.none': 'Nothing needs you',
  'titleBar.commandCenter.needYou': { one: '{count} needs you', other: '{count} need you' },
  'titleBar.commandCenter.unread': '{count} unread',
  'titleBar.commandCenter.working': { one: '{count} working', other: '{count} working' },
  'titleBar.commandCenter.onMachine': '{count} on {machine}',
  'titleBar.commandCenter.onMachines': '{count} on {machines} machines',
  'titleBar.commandCenter.tip.needYou': 'Need you',
  'titleBar.commandCenter.tip.unread': 'Unread',
  'titleBar.commandCenter.tip.working': 'Working',
  'titleBar.commandCenter.listening': 'Listening',
  'titleBar.commandCenter.stopDictation': 'Stop dictation',
  'titleBar.commandCenter.stopDictationIn': 'Stop dictation in {target}',
  'topbar.devInstance.branch': 'Branch',
  'topbar.devInstance.worktree': 'Worktree',
  'topbar.devInstance.commit': 'Commit',
  'remote.chip.local': 'this computer',

  // Rows of the menus that list what waits
  'tray.row.untitled': 'Untitled task',
  'tray.row.failed': 'Failed',
  'tray.row.changesRequested': 'Changes requested',
  'tray.row.waiting': 'Waits for you',
  'dashboard.attention.usage-limit': 'A usage limit was reached, and the agent waits for your choice.',
  'dashboard.attention.turn-failed': 'The agent’s last turn failed.',
  'dashboard.attention.agent-stopped': 'The agent stopped by itself.',
  'dashboard.attention.ci-failing': 'The checks of a pull request fail.',
  'dashboard.attention.changes-requested': 'A reviewer requested changes.',

  // What brought a task back from its hold
  'dashboard.wake.merged': 'Merged',
  'dashboard.wake.closed': 'Closed',
  'dashboard.wake.gone': 'Gone',
  'dashboard.wake.ci-passed': 'Checks passed',
  'dashboard.wake.ci-failed': 'Checks failed',
  'dashboard.wake.changes-requested': 'Changes requested',
  'dashboard.wake.approved': 'Approved',
  'dashboard.wake.reviewed': 'Reviewed',
  'dashboard.wake.task-done': 'Task done',
  'dashboard.wake.time': 'Time is up',
  'dashboard.wake.anyLink': 'The pull request',
  'dashboard.wake.sentence.merged': '{link} was merged.',
  'dashboard.wake.sentence.closed': '{link} was closed without a merge.',
  'dashboard.wake.sentence.gone': 'What the task waited for is no longer there.',
  'dashboard.wake.sentence.ci-passed': 'The checks of {link} passed.',
  'dashboard.wake.sentence.ci-failed': 'The checks of {link} failed.',
  'dashboard.wake.sentence.changes-requested': 'A reviewer of {link} requested changes.',
  'dashboard.wake.sentence.approved': '{link} was approved.',
  'dashboard.wake.sentence.reviewed': '{link} was reviewed.',
  'dashboard.wake.sentence.task-done': 'The task that it waited for is done.',
  'dashboard.wake.sentence.time': 'Its time has come.',
} as const satisfies MessageCatalog
