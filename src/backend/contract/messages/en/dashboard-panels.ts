import type { MessageCatalog } from '../catalog.ts'

/** Tasks that are open beside the dashboard's list. */
export const dashboardPanels = {
  'dashboard.panels.label': 'Open tasks',
  'dashboard.panels.moveLeft': 'Move left',
  'dashboard.panels.moveRight': 'Move right',
  'dashboard.panels.pin': 'Pin',
  'dashboard.panels.sessions': 'Session {index} of {count}',
  'dashboard.panels.switcher': 'Switch to',
} as const satisfies MessageCatalog
