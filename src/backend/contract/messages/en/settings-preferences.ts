import type { MessageCatalog } from '../catalog.ts'

/** Of the general settings, and those of appearance, chats, terminals, notifications and shortcuts. */
export const settingsPreferences = {
  'settings.section.windows': 'Windows and folders',
  'settings.section.insights': 'Insights',
  'settings.defaultEditor.firstFound': 'Automatic ({name})',
  'settings.defaultEditor.system': 'The system’s default app',
  'settings.sleepBlocking.status.idle': 'No agent is working now, so the computer may sleep.',
  'settings.sleepBlocking.status.blocking': 'Agents are working now, and the computer stays awake.',
  'settings.sleepBlocking.status.denied': 'The system refused to stay awake.',
  'settings.sleepBlocking.status.unsupported': 'This system has no way to stay awake for Orvane.',
  'settings.sleepBlocking.status.failed': 'Keeping the computer awake failed. Orvane tries again soon.',
} as const satisfies MessageCatalog
