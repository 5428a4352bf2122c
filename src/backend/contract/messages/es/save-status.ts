import type { TranslationOf } from '../catalog.ts'
import type { saveStatus as english } from '../en/save-status.ts'

export const saveStatus: TranslationOf<typeof english> = {
  'saveStatus.failed': 'No se ha podido guardar',
  'saveStatus.failedReason': 'No se ha podido guardar: {reason}',
  'saveStatus.orphanFailed': 'No se ha podido guardar «{label}»',
  'saveStatus.orphanFailedUnnamed': 'No se ha podido guardar un ajuste',
  'saveStatus.recordField': '{record}: {field}',
  'saveStatus.saved': 'Guardado',
  'saveStatus.savedLabel': 'Se ha guardado «{label}»',
  'saveStatus.saving': 'Guardando',
  'saveStatus.savingLabel': 'Guardando «{label}»',
}
