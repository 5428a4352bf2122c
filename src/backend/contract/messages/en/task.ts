import type { MessageCatalog } from '../catalog.ts'

export const task = {
  'task.actions.share': 'Share task',
} as const satisfies MessageCatalog
