/*
 * Fixed labels for the terminals' region and for hiding, resizing, maximizing and restoring it.
 */
import type { MessageCatalog } from '../catalog.ts'

export const terminalDrawer = {
  'terminalDrawer.hide': 'Hide terminals',
  'terminalDrawer.maximize': 'Maximize terminals',
  'terminalDrawer.region': 'Terminals',
  'terminalDrawer.resize': 'Resize terminals',
  'terminalDrawer.restore': 'Restore terminals',
} as const satisfies MessageCatalog
