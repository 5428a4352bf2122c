import type { MessageCatalog } from '../catalog.ts'

/** What happened to a file, in lists of changes. */
export const changedFiles = {
  'changedFiles.movedFrom': 'From {path}',
  'changedFiles.status.added': 'Added',
  'changedFiles.status.copied': 'Copied',
  'changedFiles.status.deleted': 'Deleted',
  'changedFiles.status.modified': 'Modified',
  'changedFiles.status.renamed': 'Renamed',
  'changedFiles.status.typeChanged': 'Changed into another kind of file',
} as const satisfies MessageCatalog
