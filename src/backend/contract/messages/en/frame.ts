import type { MessageCatalog } from '../catalog.ts'

/** What stands around every page: the top bar, the drawer, and the screens and dialogs of a whole window. */
export const frame = {
  'errors.crash.description': 'Your agents and your work are not affected. Load the page again to go on.',
  'errors.crash.goHome': 'Go to the dashboard',
  'errors.crash.reload': 'Reload',
  'errors.crash.title': 'This page ran into a fault',
  'goToFile.title': 'Go to file',
  'phone.drawer.nav': 'Navigation',
  'sessions.action.newTask': 'New task',
  'topbar.appMenu': 'Application menu',
  'topbar.connecting.body': 'This window opens as soon as the other machine answers.',
  'topbar.connecting.bodyAgain': 'The connection was lost. Agents on that machine keep working.',
  'topbar.connecting.title': 'Connecting to {name}',
  'topbar.connecting.titleUnnamed': 'Connecting',
} as const satisfies MessageCatalog
