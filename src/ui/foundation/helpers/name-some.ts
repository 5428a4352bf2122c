import type { Translator } from '#contract/messages/translator.ts'

const maxNames = 5

/** A list for the middle of a sentence, which may be cut off. */
export const nameSome = (t: Translator, names: readonly string[]): string =>
  `${new Intl.ListFormat(t.locale, { type: 'unit' }).format(names.slice(0, maxNames))}${names.length > maxNames ? '…' : ''}`
