import type { MessageCatalog } from '../catalog.ts'

export const auth = {
  'auth.aiCredits.title': 'AI credits',
} as const satisfies MessageCatalog
