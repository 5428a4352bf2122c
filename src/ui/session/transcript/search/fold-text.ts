import { foldLetters } from '#common/text/fold-letters.ts'

/** How texts are compared when somebody looks for a word: all kinds of space are the same, too. */
export const foldText = (text: string): string =>
  foldLetters(text).replaceAll('\n', ' ').replaceAll('\t', ' ').replaceAll('\u00a0', ' ')

/** What somebody looks for; empty when there is nothing to look for. */
export const needleOf = (query: string): string => foldText(query.normalize('NFC').trim())
