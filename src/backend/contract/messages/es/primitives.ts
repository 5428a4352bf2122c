/*
 * Names keyboard keys in Spanish and labels a few shared controls, such as the batch bar, chips,
 * inline edits and the time field.
 */
import type { TranslationOf } from '../catalog.ts'
import type { primitives as english } from '../en/primitives.ts'

/**
 * Key names follow what a Spanish keyboard shows, for example 'Supr', 'Intro' and 'Mayús', so some
 * stay the same as in English. control and ctrl are separate entries because one is written out
 * and the other abbreviated.
 */
export const primitives: TranslationOf<typeof english> = {
  'primitives.batchBar.clear': 'Quitar selección',
  'primitives.chip.remove': 'Quitar',
  'primitives.inlineEdit.edit': 'Editar {label}',
  'primitives.key.alt': 'Alt',
  'primitives.key.arrowDown': 'Flecha abajo',
  'primitives.key.arrowLeft': 'Flecha izquierda',
  'primitives.key.arrowRight': 'Flecha derecha',
  'primitives.key.arrowUp': 'Flecha arriba',
  'primitives.key.backspace': 'Retroceso',
  'primitives.key.command': 'Comando',
  'primitives.key.control': 'Control',
  'primitives.key.ctrl': 'Ctrl',
  'primitives.key.delete': 'Supr',
  'primitives.key.enter': 'Intro',
  'primitives.key.escape': 'Esc',
  'primitives.key.option': 'Opción',
  'primitives.key.pageDown': 'Av Pág',
  'primitives.key.pageUp': 'Re Pág',
  'primitives.key.shift': 'Mayús',
  'primitives.key.space': 'Espacio',
  'primitives.key.tab': 'Tab',
  'primitives.timeField.options': 'Horas',
}
