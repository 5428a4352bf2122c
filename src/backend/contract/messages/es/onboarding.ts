/*
 * Supplies the Spanish 'or' that stands between choices in guided onboarding.
 */
import type { TranslationOf } from '../catalog.ts'
import type { onboarding as english } from '../en/onboarding.ts'

export const onboarding: TranslationOf<typeof english> = {
  'onboarding.guided.choose.or': 'o',
}
