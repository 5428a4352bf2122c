/*
 * Labels the action that copies diagnostics and confirms that they reached the clipboard.
 */
import type { TranslationOf } from '../catalog.ts'
import type { orbiter as english } from '../en/orbiter.ts'

export const orbiter: TranslationOf<typeof english> = {
  'orbiter.diagnostics.copied': 'Diagnóstico copiado al portapapeles.',
  'orbiter.diagnostics.copy': 'Copiar el diagnóstico',
}
