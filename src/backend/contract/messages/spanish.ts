import { mergeFamilies, type TranslationOf } from './catalog.ts'
import type { EnglishCatalog } from './english.ts'
import * as families from './es/families.ts'

/** The Spanish texts. They are loaded only when Spanish is the chosen language: import them through `loadLocale`. */
export const spanish: TranslationOf<EnglishCatalog> = mergeFamilies(families)
