import type { MessageCatalog } from '../catalog.ts'

/** The frame of the dialog in which resources are picked. */
export const addDialog = {
  'taskDetail.addDialog.phone.backToKinds': 'All kinds',
  'taskDetail.addDialog.provider.preview': 'Preview',
  'taskDetail.addDialog.provider.previewHide': 'Hide the preview',
  'taskDetail.addDialog.provider.previewShow': 'Show the preview',
  'taskDetail.resources.picks.details': 'Details of {name}',
  'taskDetail.resources.picks.keep': 'Keep {name}',
  'taskDetail.resources.picks.preview': 'Details',
  'taskDetail.resources.picks.remove': 'Remove {name}',
  'taskDetail.resources.picks.toAdd': 'To add',
  'taskDetail.resources.picks.toRemove': 'To remove',
} as const satisfies MessageCatalog
