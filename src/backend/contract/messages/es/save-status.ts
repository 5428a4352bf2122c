/*
 * Reports in Spanish whether a setting is being saved, was saved or failed to save, with or
 * without its label.
 */
import type { TranslationOf } from '../catalog.ts'
import type { saveStatus as english } from '../en/save-status.ts'

/**
 * recordField joins two names into one: record 'Casa' and field 'Color' give 'Casa: Color'. The
 * orphanFailed texts name the setting or say 'un ajuste' when there is no label.
 */
export const saveStatus: TranslationOf<typeof english> = {
  'saveStatus.failed': 'No se pudo guardar',
  'saveStatus.failedReason': 'No se pudo guardar: {reason}',
  'saveStatus.orphanFailed': 'No se pudo guardar «{label}»',
  'saveStatus.orphanFailedUnnamed': 'No se pudo guardar un ajuste',
  'saveStatus.recordField': '{record}: {field}',
  'saveStatus.saved': 'Guardado',
  'saveStatus.savedLabel': 'Se ha guardado «{label}»',
  'saveStatus.saving': 'Guardando',
  'saveStatus.savingLabel': 'Guardando «{label}»',
}
