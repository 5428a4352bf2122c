/*
 * Texts for when what is hidden of providers can't be read, or was changed elsewhere meanwhile.
 */
import type { MessageCatalog } from '../catalog.ts'

export const providers = {
  'providers.hiddenScope.failed': 'What you hide of your providers could not be read.',
  'settings.providers.visibility.superseded': 'What is hidden was changed elsewhere. Look at it again.',
} as const satisfies MessageCatalog
