/*
 * Supplies the Spanish texts for downloading or saving a file, where {limit} is the largest size
 * this window can download, not the file's own size.
 */
import type { TranslationOf } from '../catalog.ts'
import type { files as english } from '../en/files.ts'

export const files: TranslationOf<typeof english> = {
  'files.download': 'Descargar',
  'files.saveAs': 'Guardar como…',
  'files.saveFailed': 'No se pudo guardar el archivo.',
  'files.saveTooLarge': 'En esta ventana no se puede descargar un archivo de más de {limit}.',
  'files.saving': 'Guardando {name}…',
}
