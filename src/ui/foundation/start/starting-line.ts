import { isRecord, parseJson } from '#common/json/read.ts'
import type { Translator } from '#contract/messages/translator.ts'

/** What a starting page says, in the language that the person's last page had: its own texts come later. */
export interface StartingLine {
  locale: string
  text: string
}

const storageKey = 'orvane.startingLine'

export function rememberStartingLine(translate: Translator): void {
  const { locale } = translate
  // The entry document has the English text.
  if (locale === 'en') localStorage.removeItem(storageKey)
  else localStorage.setItem(storageKey, JSON.stringify({ locale, text: translate('auth.gate.loading') }))
}

export function readStartingLine(): StartingLine | undefined {
  const stored = parseJson(localStorage.getItem(storageKey) ?? '')
  if (!isRecord(stored) || typeof stored.locale !== 'string' || typeof stored.text !== 'string') return undefined
  return { locale: stored.locale, text: stored.text }
}
