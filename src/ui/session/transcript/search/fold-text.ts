const accentedLetter = /[\u00c0-\u024f\u1e00-\u1eff]/g

/**
 * How texts are compared when somebody looks for a word: upper and lower case are the same, and so are letters with and
 * without accents, and all kinds of space. Every character keeps its place, so that a match can be found again in the text
 * as it was.
 */
export const foldText = (text: string): string =>
  text
    .replace(accentedLetter, (letter) => letter.normalize('NFD').charAt(0))
    .replaceAll('\n', ' ')
    .replaceAll('\t', ' ')
    .replaceAll('\u00a0', ' ')
    .toLowerCase()

/** What somebody looks for; empty when there is nothing to look for. */
export const needleOf = (query: string): string => foldText(query.normalize('NFC').trim())
