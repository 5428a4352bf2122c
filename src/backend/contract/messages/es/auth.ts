import type { TranslationOf } from '../catalog.ts'
import type { auth as english } from '../en/auth.ts'

export const auth: TranslationOf<typeof english> = {
  'auth.aiCredits.title': 'Créditos de IA',
  'auth.gate.error.buildMismatch': 'Esta página y su servidor no son compatibles',
  'auth.gate.error.buildMismatchDetail':
    'El servidor ejecuta Orvane {server} y esta página es de Orvane {app}. Vuelve a cargar la página o actualiza el más antiguo.',
  'auth.gate.loading': 'Iniciando Orvane',
}
