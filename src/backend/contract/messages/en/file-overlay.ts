/*
 * Texts for browsing the folders around a file: the tree and its toggle, and listings that are
 * empty, cut short or failed.
 */
import type { MessageCatalog } from '../catalog.ts'

/**
 * The const assertion keeps keys and texts as literal types, while satisfies checks their shape
 * without widening them.
 */
export const fileOverlay = {
  'fileOverlay.emptyFolder': 'This folder is empty',
  'fileOverlay.folders': 'Folders of this file',
  'fileOverlay.hideTree': 'Hide folder',
  'fileOverlay.listingFailed': 'Unable to list this folder. {message}',
  'fileOverlay.moreFolders': 'More folders',
  'fileOverlay.showTree': 'Show folder',
  'fileOverlay.treeLabel': 'Files in {folder}',
  'fileOverlay.truncated': 'This folder holds more than is listed here',
} as const satisfies MessageCatalog
