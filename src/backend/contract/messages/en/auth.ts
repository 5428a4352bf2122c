import type { MessageCatalog } from '../catalog.ts'

export const auth = {
  'auth.aiCredits.title': 'AI credits',
  'auth.gate.error.buildMismatch': 'This page and its server do not fit together',
  'auth.gate.error.buildMismatchDetail':
    'The server runs Orvane {server} and this page belongs to Orvane {app}. Load the page again, or update the older one.',
  'auth.gate.loading': 'Starting Orvane',
} as const satisfies MessageCatalog
