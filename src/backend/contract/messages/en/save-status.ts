/*
 * Texts for how saving goes: under way, done or failed, with or without the name of what is saved.
 */
import type { MessageCatalog } from '../catalog.ts'

/**
 * The unnamed orphan text is for a failure with no {label} to show, which would otherwise leave a
 * gap in the sentence.
 */
export const saveStatus = {
  'saveStatus.failed': 'Unable to save',
  'saveStatus.failedReason': 'Unable to save: {reason}',
  'saveStatus.orphanFailed': 'Unable to save {label}',
  'saveStatus.orphanFailedUnnamed': 'Unable to save a setting',
  'saveStatus.recordField': '{record}: {field}',
  'saveStatus.saved': 'Saved',
  'saveStatus.savedLabel': 'Saved {label}',
  'saveStatus.saving': 'Saving',
  'saveStatus.savingLabel': 'Saving {label}',
} as const satisfies MessageCatalog
