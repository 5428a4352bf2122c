import { foldLetters } from '#common/text/fold-letters.ts'

/** Normalizes a text for the search: case and kinds of whitespace don't matter. */
export const foldText = (text: string): string =>
  foldLetters(text).replaceAll('\n', ' ').replaceAll('\t', ' ').replaceAll('\u00a0', ' ')

/** The text to search for; empty when the query has none. */
export const needleOf = (query: string): string => foldText(query.normalize('NFC').trim())
