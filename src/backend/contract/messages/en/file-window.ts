/*
 * Texts for opening a file or folder, and for finding it gone.
 */
import type { MessageCatalog } from '../catalog.ts'

export const fileWindow = {
  'fileWindow.gone': 'This file or folder is no longer available',
  'fileWindow.loading': 'Opening file',
} as const satisfies MessageCatalog
