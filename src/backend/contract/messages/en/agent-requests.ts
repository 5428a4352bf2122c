import type { MessageCatalog } from '../catalog.ts'

/** The notices in a window on which an agent has acted. */
export const agentRequests = {
  'askOrvane.ui.done': 'Done: {label}',
  'askOrvane.ui.keptDialog': 'Ask Orvane left the window as it is, because a dialog is open.',
  'askOrvane.ui.keptTyping': 'Ask Orvane left the window as it is, because you are typing.',
  'askOrvane.ui.showing': 'Showing {label}',
  'askOrvane.ui.target.note': 'the note',
  'askOrvane.ui.target.session': 'the session',
  'askOrvane.ui.target.setting': 'the setting',
  'askOrvane.ui.target.task': 'the task',
  'askOrvane.ui.target.view': 'the view',
  'settings.applied': '{label} changed from {from} to {to}',
  'settings.undoFailed': '{label} could not be changed back',
} as const satisfies MessageCatalog
