/*
 * Gives the Spanish wording of a diff view: the two layouts, and the short texts that stand for a
 * file with no ordinary line diff.
 */
import type { TranslationOf } from '../catalog.ts'
import type { changesViewer as english } from '../en/changes-viewer.ts'

/**
 * The old mode comes first: from 644 to 755 reads "El modo cambió de 644 a 755".
 */
export const changesViewer: TranslationOf<typeof english> = {
  'changesViewer.binary': 'Archivo binario',
  'changesViewer.empty': 'Archivo vacío',
  'changesViewer.modeChange': 'El modo cambió de {from} a {to}',
  'changesViewer.renamedOnly': 'Renombrado sin cambios',
  'changesViewer.split': 'En paralelo',
  'changesViewer.submodule': 'Submódulo',
  'changesViewer.tooLarge': 'Demasiado grande para compararlo aquí',
  'changesViewer.unified': 'En una columna',
}
