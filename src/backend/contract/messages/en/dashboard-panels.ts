import type { MessageCatalog } from '../catalog.ts'

/** Tasks that are open beside the dashboard's list. */
export const dashboardPanels = {
  'dashboard.panels.grid': 'Arrange in a grid',
  'dashboard.panels.label': 'Open tasks',
  'dashboard.panels.moveLeft': 'Move left',
  'dashboard.panels.moveRight': 'Move right',
  'dashboard.panels.moreConversations': {
    one: '{count} more, on the task’s page',
    other: '{count} more, on the task’s page',
  },
  'dashboard.panels.otherPrograms': 'Conversations of other programs',
  'dashboard.panels.pin': 'Pin',
  'dashboard.panels.sessions': 'Session {index} of {count}',
  'dashboard.panels.strip': 'Arrange side by side',
  'dashboard.panels.switcher': 'Switch to',
  'dashboard.preview.resizeAll': 'size all columns',
  'dashboard.preview.resizeColumn': 'Width of {name}',
  'dashboard.preview.resizeEven': 'even widths',
  'dashboard.preview.resizeGestureDoubleClick': 'Double-click: {action}',
  'dashboard.preview.resizeGestureDrag': 'Drag: {action}',
  'dashboard.preview.resizeOne': 'size this column',
  'dashboard.preview.run.more': 'Choose a command',
  'dashboard.preview.run.otherWorktrees': 'Other worktrees',
} as const satisfies MessageCatalog
