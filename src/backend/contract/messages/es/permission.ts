import type { TranslationOf } from '../catalog.ts'
import type { permission as english } from '../en/permission.ts'

export const permission: TranslationOf<typeof english> = {
  'permission.allow': 'Permitir',
}
