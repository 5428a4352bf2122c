import type { TranslationOf } from '../catalog.ts'
import type { updater as english } from '../en/updater.ts'

export const updater: TranslationOf<typeof english> = {
  'updater.relocate.title': 'Mueve Orvane para instalar la actualización',
  'updater.relocate.dismiss': 'Aceptar',
}
