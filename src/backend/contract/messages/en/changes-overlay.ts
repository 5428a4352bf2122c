/*
 * The label for commenting on a selection in the changes.
 */
import type { MessageCatalog } from '../catalog.ts'

export const changesOverlay = {
  'changesOverlay.commentOnSelection': 'Comment on selection',
} as const satisfies MessageCatalog
