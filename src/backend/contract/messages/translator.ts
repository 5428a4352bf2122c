import type { MessageCatalog, MessageEntry } from './catalog.ts'
import { english, type MessageKey, type ValueNames } from './english.ts'
import { formatMessage, type MessageValues } from './format-message.ts'
import type { ActiveLocale, LocaleTag } from './locales.ts'

/** What must be passed beside a key: nothing for a plain text, else a value for every name in braces. */
export type ValuesOf<Key extends MessageKey> = MessageKey extends Key
  ? [values?: MessageValues]
  : [ValueNames<Key>] extends [never]
    ? [values?: MessageValues]
    : [values: Readonly<Record<ValueNames<Key>, string | number>>]

/** Looks texts up in one language. `locale` goes to the platform's formatting of numbers, dates and lists. */
export interface Translator {
  <Key extends MessageKey>(key: Key, ...values: ValuesOf<Key>): string
  readonly locale: LocaleTag
}

export function createTranslator({ locale, overrides }: ActiveLocale): Translator {
  const translate = (key: MessageKey, values?: MessageValues) => formatMessage(findEntry(overrides, key), values)
  return Object.assign(translate, { locale })
}

export const translateToEnglish: Translator = createTranslator({ locale: 'en', overrides: {} })

/**
 * Finds a text. A key that only a cast could bring here answers itself, so that the gap shows instead of crashing a
 * page.
 */
function findEntry(overrides: MessageCatalog, key: string): MessageEntry {
  return overrides[key] ?? (english as MessageCatalog)[key] ?? key
}
