import type { TranslationOf } from '../catalog.ts'
import type { primitives as english } from '../en/primitives.ts'

export const primitives: TranslationOf<typeof english> = {
  'primitives.batchBar.clear': 'Borrar',
  'primitives.timeField.options': 'Horas',
}
