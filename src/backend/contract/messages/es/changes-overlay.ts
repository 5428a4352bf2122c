/*
 * Supplies the Spanish label for commenting on a selection, typed against its English counterpart.
 */
import type { TranslationOf } from '../catalog.ts'
import type { changesOverlay as english } from '../en/changes-overlay.ts'

export const changesOverlay: TranslationOf<typeof english> = {
  'changesOverlay.commentOnSelection': 'Comentar en la selección',
}
