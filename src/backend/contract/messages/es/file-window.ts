/*
 * Holds the Spanish texts of a file window while it opens and when its target is gone.
 */
import type { TranslationOf } from '../catalog.ts'
import type { fileWindow as english } from '../en/file-window.ts'

export const fileWindow: TranslationOf<typeof english> = {
  'fileWindow.gone': 'Este archivo o carpeta ya no está disponible',
  'fileWindow.loading': 'Abriendo el archivo',
}
