/*
 * Labels for filling the window and for resizing panels.
 */
import type { MessageCatalog } from '../catalog.ts'

/**
 * The word “pixels” is part of the text, so {size} is a bare number: 320 gives “320 pixels”.
 */
export const layout = {
  'layout.maximize': 'Fill the window',
  'layout.resizeHeight': 'Resize height',
  'layout.resizeWidth': 'Resize width',
  'layout.restoreSize': 'Restore size',
  'layout.sash.resize': 'Resize panels',
  'layout.sash.resizeBetween': 'Resize {first} and {second}',
  'layout.sash.value': '{size} pixels',
} as const satisfies MessageCatalog
