import { foldLetters } from '#common/text/fold-letters.ts'

/** The words of a search text as `foldLetters` leaves them; what stands in quotes is one. */
export const searchTerms = (text: string): string[] =>
  [...foldLetters(text).matchAll(/"([^"]*)"|[^\s"]+/g)].map(([word, phrase]) => (phrase ?? word).trim()).filter(Boolean)

/** Whether each term occurs in one of the texts, which `foldLetters` has folded already. */
export const termsMatch = (terms: readonly string[], texts: readonly string[]): boolean =>
  terms.every((term) => texts.some((text) => text.includes(term)))
