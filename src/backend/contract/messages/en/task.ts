/*
 * Labels for three actions on a task, none with a placeholder.
 */
import type { MessageCatalog } from '../catalog.ts'

export const task = {
  'task.actions.markUnread': 'Mark as unread',
  'task.actions.openInNewWindow': 'Open in new window',
  'task.actions.share': 'Share task',
} as const satisfies MessageCatalog
