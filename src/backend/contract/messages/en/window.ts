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
  'window.unsaved.replaceMessage': 'This window has changes that are not saved. Discard them?',
  'window.unsaved.replaceDetail': 'Its page is loaded anew, and they are lost with it.',
  'window.unsaved.replace': 'Discard changes',
} as const satisfies MessageCatalog
