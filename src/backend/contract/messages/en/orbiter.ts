/*
 * Texts for copying diagnostics: the action, and word that it worked.
 */
import type { MessageCatalog } from '../catalog.ts'

export const orbiter = {
  'orbiter.diagnostics.copied': 'Diagnostics copied to clipboard.',
  'orbiter.diagnostics.copy': 'Copy diagnostics',
} as const satisfies MessageCatalog
