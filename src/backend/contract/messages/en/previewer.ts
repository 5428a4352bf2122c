/*
 * The text for something that has no preview.
 */
import type { MessageCatalog } from '../catalog.ts'

export const previewer = {
  'previewer.noPreviewAvailable': 'No preview available',
} as const satisfies MessageCatalog
