/*
 * Holds the Spanish labels of a code block's copy and line-wrap controls. The wrap labels name the
 * action, not the current state.
 */
import type { TranslationOf } from '../catalog.ts'
import type { codeBlock as english } from '../en/code-block.ts'

export const codeBlock: TranslationOf<typeof english> = {
  'codeBlock.copied': 'Copiado',
  'codeBlock.copy': 'Copiar código',
  'codeBlock.unwrap': 'Desactivar el ajuste de línea',
  'codeBlock.wrap': 'Ajustar las líneas largas',
}
