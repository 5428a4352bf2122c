import type { MessageCatalog } from '../catalog.ts'

export const updater = {
  'updater.relocate.title': 'Move Orvane to install the update',
  'updater.relocate.dismiss': 'OK',
} as const satisfies MessageCatalog
