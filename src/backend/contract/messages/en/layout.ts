import type { MessageCatalog } from '../catalog.ts'

export const layout = {
  'layout.resizeHeight': 'Resize height',
  'layout.sash.resize': 'Resize panels',
  'layout.sash.resizeBetween': 'Resize {first} and {second}',
  'layout.sash.value': '{size} pixels',
} as const satisfies MessageCatalog
