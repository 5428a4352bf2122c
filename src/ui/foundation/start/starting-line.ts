import { isRecord, parseJson } from '#common/json/read.ts'
import type { Translator } from '#contract/messages/translator.ts'

/** What a starting page says, in the language that the person's last page had: its own texts come later. */
export interface StartingLine {
  locale: string
  text: string
  /** Heads the launcher's first frame. */
  newTask: string
}

const storageKey = 'orvane.startingLine'

export function rememberStartingLine(translate: Translator): void {
  const { locale } = translate
  // The entry document has the English text.
  if (locale === 'en') localStorage.removeItem(storageKey)
  else {
    const line: StartingLine = {
      locale,
      text: translate('auth.gate.loading'),
      newTask: translate('sessions.action.newTask'),
    }
    localStorage.setItem(storageKey, JSON.stringify(line))
  }
}

export function readStartingLine(): StartingLine | undefined {
  const stored = parseJson(localStorage.getItem(storageKey) ?? '')
  if (!isRecord(stored)) return undefined
  const { locale, text, newTask } = stored
  if (typeof locale !== 'string' || typeof text !== 'string' || typeof newTask !== 'string') return undefined
  return { locale, text, newTask }
}
