import type { MessageCatalog } from './catalog.ts'

/** The languages of the picker, each under its own name. The setting `locale` holds one of the tags. */
export const locales = [
  { tag: 'en', name: 'English' },
  { tag: 'es', name: 'Español' },
] as const

export type LocaleTag = (typeof locales)[number]['tag']

/** A language with the texts that replace the English ones. */
export interface ActiveLocale {
  locale: LocaleTag
  overrides: MessageCatalog
}

/**
 * The language for the stored value of the setting `locale`, as its tag or as the JSON text of the tag.
 * English while nothing valid is stored.
 */
export function readLocaleTag(stored: unknown): LocaleTag {
  return locales.find(({ tag }) => tag === stored || JSON.stringify(tag) === stored)?.tag ?? 'en'
}

/**
 * Loads the texts of the chosen language. It fails when their table can't be loaded; the caller then keeps the language
 * it had.
 */
export async function loadLocale(stored: unknown): Promise<ActiveLocale> {
  const locale = readLocaleTag(stored)
  if (locale === 'en') return { locale, overrides: {} }
  const { spanish } = await import('./spanish.ts')
  return { locale, overrides: spanish }
}
