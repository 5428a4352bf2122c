import type { TranslationOf } from '../catalog.ts'
import type { auth as english } from '../en/auth.ts'

export const auth: TranslationOf<typeof english> = {
  'auth.aiCredits.title': 'Créditos de IA',
}
