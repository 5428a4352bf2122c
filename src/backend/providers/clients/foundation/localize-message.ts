import type { MessageKey } from '#contract/messages/english.ts'
import type { ActiveLocale } from '#contract/messages/locales.ts'
import { createTranslator, translateToEnglish, type ValuesOf } from '#contract/messages/translator.ts'

// Errors are made deep inside every client, and a process has one person and so one language.
let translate = translateToEnglish

export function setMessageLocale(locale: ActiveLocale): void {
  translate = createTranslator(locale)
}

/** A text of the provider layer in the person's language. */
export function localizeMessage<Key extends MessageKey>(key: Key, ...values: ValuesOf<Key>): string {
  return translate(key, ...values)
}
