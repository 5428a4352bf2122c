/*
 * Reports in Spanish that the hidden provider items could not be read, or that they were changed
 * elsewhere and need another look.
 */
import type { TranslationOf } from '../catalog.ts'
import type { providers as english } from '../en/providers.ts'

export const providers: TranslationOf<typeof english> = {
  'providers.hiddenScope.failed': 'No se pudo leer qué ocultas de tus proveedores.',
  'settings.providers.visibility.superseded': 'Lo oculto se cambió en otro lugar. Vuelve a revisarlo.',
}
