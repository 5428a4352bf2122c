/** The words of a search text in lower case; what stands in quotes is one. */
export const searchTerms = (text: string): string[] =>
  [...text.toLowerCase().matchAll(/"([^"]*)"|[^\s"]+/g)]
    .map(([word, phrase]) => (phrase ?? word).trim())
    .filter(Boolean)

/** Each term occurs in one of the texts, which are in lower case already. */
export const termsMatch = (terms: readonly string[], texts: readonly string[]): boolean =>
  terms.every((term) => texts.some((text) => text.includes(term)))
