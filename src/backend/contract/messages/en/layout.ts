import type { MessageCatalog } from '../catalog.ts'

export const layout = {
  'layout.crash.detail': 'Your agents and your work are not affected.',
  'layout.crash.retry': 'Try again',
  'layout.crash.title': 'This page ran into a fault',
  'layout.sash.resize': 'Resize panels',
  'layout.sash.resizeBetween': 'Resize {first} and {second}',
  'layout.sash.value': '{size} pixels',
} as const satisfies MessageCatalog
