import type { MessageCatalog } from '../catalog.ts'

export const primitives = {
  'primitives.batchBar.clear': 'Clear',
  'primitives.timeField.options': 'Times',
} as const satisfies MessageCatalog
