const accentedLetter = /[\u00c0-\u024f\u1e00-\u1eff]/g

/**
 * How letters are compared when somebody looks for words: in lower case and without accents, which many leave out as they
 * type. Every letter keeps its place, so that a match can be found again in the text as it was.
 */
export const foldLetters = (text: string): string =>
  text.replace(accentedLetter, (letter) => letter.normalize('NFD').charAt(0)).toLowerCase()
