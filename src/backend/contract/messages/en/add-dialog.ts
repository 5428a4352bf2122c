import type { MessageCatalog } from '../catalog.ts'

/** The frame of the dialog in which resources are picked. */
export const addDialog = {
  'taskDetail.addDialog.phone.backToKinds': 'All kinds',
  'taskDetail.addDialog.provider.noMatches': 'No matches',
  'taskDetail.addDialog.provider.preview': 'Preview',
  'taskDetail.addDialog.provider.previewHide': 'Hide the preview',
  'taskDetail.addDialog.provider.previewShow': 'Show the preview',
  'taskDetail.addDialog.typedIssue.failed': "{key} could not be looked up. Paste the issue's address instead.",
  'taskDetail.addDialog.typedIssue.looking': 'Looking for the issue…',
  'taskDetail.addDialog.typedIssue.missing': 'No connected tracker has an issue {key}.',
  'taskDetail.resources.picks.details': 'Details of {name}',
  'taskDetail.resources.picks.keep': 'Keep {name}',
  'taskDetail.resources.picks.preview': 'Details',
  'taskDetail.resources.picks.remove': 'Remove {name}',
  'taskDetail.resources.picks.toAdd': 'To add',
  'taskDetail.resources.picks.toRemove': 'To remove',
} as const satisfies MessageCatalog
