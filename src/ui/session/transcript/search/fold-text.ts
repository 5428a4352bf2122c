/**
 * How texts are compared when somebody looks for a word: upper and lower case are the same, and so are all kinds of
 * space. Every character keeps its place, so that a match can be found again in the text as it was.
 */
export const foldText = (text: string): string =>
  // The one letter whose lower-case form is longer than itself.
  text.replaceAll('İ', 'i').replaceAll('\n', ' ').replaceAll('\t', ' ').replaceAll('\u00a0', ' ').toLowerCase()

/** What somebody looks for; empty when there is nothing to look for. */
export const needleOf = (query: string): string => foldText(query.trim())
