/*
 * Names for the two layouts of a comparison, and notices that stand in for lines where there are
 * none to compare, as with a binary file or a mere renaming.
 */
import type { MessageCatalog } from '../catalog.ts'

export const changesViewer = {
  'changesViewer.binary': 'Binary file',
  'changesViewer.empty': 'Empty file',
  'changesViewer.modeChange': 'Mode changed from {from} to {to}',
  'changesViewer.renamedOnly': 'Renamed without changes',
  'changesViewer.split': 'Side by side',
  'changesViewer.submodule': 'Submodule',
  'changesViewer.tooLarge': 'Too large to compare here',
  'changesViewer.unified': 'One column',
} as const satisfies MessageCatalog
