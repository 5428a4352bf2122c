import type { MessageCatalog } from '../catalog.ts'

export const window = {
  'window.context.dashboard.tasks': 'Tasks',
  'window.context.dashboard.todo': 'To do',
  'window.context.preview': '{title} (preview)',
  'window.context.previewMultiple': { one: '{title} and {count} more', other: '{title} and {count} more' },
  'window.context.changes': 'Changes in {title}',
  'window.context.settings': 'Settings: {page}',
  'window.unsaved.message': 'This window has changes that are not saved. Close it all the same?',
  'window.unsaved.detail': 'Closing the window discards them.',
  'window.unsaved.close': 'Discard and close',
  'window.unsaved.reloadMessage': 'This window has changes that are not saved. Reload it all the same?',
  'window.unsaved.reloadDetail': 'Reloading the window discards them.',
  'window.unsaved.reload': 'Discard and reload',
} as const satisfies MessageCatalog
