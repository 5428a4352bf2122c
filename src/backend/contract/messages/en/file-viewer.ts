/*
 * Texts for showing the contents of one file: loading it whole or in part, the reasons it can't be
 * shown, an edit that was not saved, and word that the file has changed meanwhile.
 */
import type { MessageCatalog } from '../catalog.ts'

/**
 * The partial text names no unit, so {shown} and {total} have to bring theirs: “2 MB” and “10 MB”
 * give “Showing the first 2 MB of 10 MB”.
 */
export const fileViewer = {
  'fileViewer.actions': 'More actions for {name}',
  'fileViewer.backToFile': 'Back to file',
  'fileViewer.contentsLabel': 'Contents of {name}',
  'fileViewer.draftKept': 'An edit of this file was not saved',
  'fileViewer.draftDiscard': 'Discard edit',
  'fileViewer.draftRestore': 'Keep editing',
  'fileViewer.loadRest': 'Load the rest',
  'fileViewer.loading': 'Loading file',
  'fileViewer.loadingRest': 'Loading the rest…',
  'fileViewer.missing': 'This file no longer exists',
  'fileViewer.noPreview': 'This file has no preview',
  'fileViewer.notAFile.directory': 'This is a folder',
  'fileViewer.notAFile.other': 'This is not a regular file',
  'fileViewer.partial': 'Showing the first {shown} of {total}',
  'fileViewer.retry': 'Try again',
  'fileViewer.showChanges': 'Show changes',
  'fileViewer.tooLarge': 'This file is too large to show ({size})',
  'fileViewer.unreadable': 'Unable to read this file. {message}',
  'fileViewer.updated': 'This file was updated',
  'fileViewer.updatedBy': '{title} updated this file',
} as const satisfies MessageCatalog
