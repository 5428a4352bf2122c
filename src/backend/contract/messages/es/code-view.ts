/*
 * Holds the Spanish texts of a code view: commenting, copying, and unfolding long lines or
 * unchanged stretches.
 */
import type { TranslationOf } from '../catalog.ts'
import type { codeView as english } from '../en/code-view.ts'

/**
 * The two copy errors differ: one blames the clipboard, the other says the rest of the file could
 * not be read and that nothing was copied. Unchanged lines that are unread get a label without a
 * count.
 */
export const codeView: TranslationOf<typeof english> = {
  'codeView.commentOnLine': 'Comentar esta línea',
  'codeView.copy.clipboardFailed': 'No se pudo copiar el texto',
  'codeView.copy.failed': 'No se pudo leer el resto del archivo, así que no se copió nada',
  'codeView.expandAll': 'Mostrar todas las líneas',
  'codeView.expandLine': 'Mostrar la línea completa',
  'codeView.noFinalLineBreak': 'Sin salto de línea al final del archivo',
  'codeView.unchangedLines': { one: '{count} línea sin cambios', other: '{count} líneas sin cambios' },
  'codeView.unreadLines': 'Mostrar líneas sin cambios',
}
