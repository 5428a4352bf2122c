import { mergeFamilies, type TranslationOf } from './catalog.ts'
import type { EnglishCatalog } from './english.ts'
import * as families from './es/families.ts'

/** Loaded only when Spanish is the chosen language: import it through `loadLocale`. */
export const spanish: TranslationOf<EnglishCatalog> = mergeFamilies(families)
