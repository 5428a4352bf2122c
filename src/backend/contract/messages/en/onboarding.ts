/*
 * The single word “or”, for setting choices apart during onboarding.
 */
import type { MessageCatalog } from '../catalog.ts'

export const onboarding = {
  'onboarding.guided.choose.or': 'or',
} as const satisfies MessageCatalog
