/*
 * Tells the user in Spanish that no preview is available.
 */
import type { TranslationOf } from '../catalog.ts'
import type { previewer as english } from '../en/previewer.ts'

export const previewer: TranslationOf<typeof english> = {
  'previewer.noPreviewAvailable': 'No hay vista previa disponible',
}
