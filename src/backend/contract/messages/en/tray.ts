/*
 * Texts for the tray: its menu entries, the state of profiles, and counts of tasks that need a
 * person, are unread or in progress.
 */
import type { MessageCatalog } from '../catalog.ts'

/**
 * The unreadMore and workingMore texts drop the noun, so they need a part before them that names
 * the tasks, as in "2 tasks need you · 1 unread". The spaces belong to the separator; trimmed, it
 * would run the parts together.
 */
export const tray = {
  'tray.open': 'Open {appName}',
  'tray.windows': 'Windows',
  'tray.quit': 'Quit',
  'tray.quitAll': 'Quit all profiles',
  'tray.quitAndEndSessions': 'Quit and end sessions',
  'tray.profilePaused': 'Not running',
  'tray.profileRunning': '{name} (running)',
  'tray.quitProfile': 'Quit {name}',
  'tray.status.none': 'Nothing needs you',
  'tray.status.separator': ' · ',
  'tray.tasks.attention': { one: '{count} task needs you', other: '{count} tasks need you' },
  'tray.tasks.unread': { one: '{count} unread task', other: '{count} unread tasks' },
  'tray.tasks.unreadMore': { one: '{count} unread', other: '{count} unread' },
  'tray.tasks.working': { one: '{count} task in progress', other: '{count} tasks in progress' },
  'tray.tasks.workingMore': { one: '{count} in progress', other: '{count} in progress' },
  'tray.askOrvane.answer': 'Ask Orvane waits for you',
  'tray.askOrvane.failed': 'Ask Orvane failed',
  'tray.askOrvane.unread': 'Ask Orvane has answered',
  'tray.row': '{title}: {word}',
  'tray.more': { one: '{count} more', other: '{count} more' },
} as const satisfies MessageCatalog
