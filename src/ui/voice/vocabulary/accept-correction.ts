import type { HeardAndWritten } from '../dictation/dictation-ledger.ts'
import { differenceOf, type EditRegion } from './edit-regions.ts'
import { joinKeys, joinTexts, type WordToken } from './tokens.ts'

const maxTokenLength = 40
const maxWords = { heard: 4, written: 3 }
const maxDifference = 0.55
const maxPairDifference = 0.75
/** Scripts without spaces between words, where words have few characters and each one counts. */
const denseScripts =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}]/u
const endings = ['s', 'es', 'd', 'ed', 'ing', 'ly', 'er', "'s"]

/**
 * Answers the correction of a misheard word, or nothing when the person reworded the text or changed the word's form.
 */
export function acceptCorrection({ heard, written, edge }: EditRegion): HeardAndWritten | undefined {
  if ([...heard, ...written].some(({ text }) => text.length > maxTokenLength)) return undefined
  if (!hasShape(heard, written, edge) || !hasChange(heard, written)) return undefined
  const phrases = { heard: joinTexts(heard), written: joinTexts(written) }
  if (!soundsAlike(phrases.heard, phrases.written)) return undefined

  const pairs = pairTokens(heard, written)
  if (pairs.some(([one, other]) => differenceOf(one, other) > maxPairDifference)) return undefined
  const isDense = denseScripts.test(phrases.heard)
  const isRefused = pairs.some(([one, other]) => (isDense ? !sharesHalf(one, other) : isInflection(one, other)))
  const isTooShort = !isDense && joinKeys(written).length < 3
  return isRefused || isTooShort ? undefined : phrases
}

/** Whether two texts sound alike, judged by their spelling. */
export const soundsAlike = (heard: string, written: string): boolean => differenceOf(heard, written) <= maxDifference

const hasShape = (heard: readonly WordToken[], written: readonly WordToken[], edge: boolean) =>
  heard.length > 0 &&
  written.length > 0 &&
  heard.length <= (edge ? maxWords.heard / 2 : maxWords.heard) &&
  written.length <= maxWords.written

/** Whether the correction changes a spelling. Changed numbers are changed facts, so they don't count. */
function hasChange(heard: readonly WordToken[], written: readonly WordToken[]): boolean {
  const isSame = heard.length === written.length && heard.every(({ key }, index) => key === written[index]!.key)
  return !isSame && [heard, written].every((side) => side.some(({ key }) => /\p{L}/u.test(key)))
}

/** Pairs the words one by one, or joins all of them when words were joined or split. */
function pairTokens(heard: readonly WordToken[], written: readonly WordToken[]): [string, string][] {
  if (heard.length !== written.length) return [[joinKeys(heard), joinKeys(written)]]
  return heard.map(({ key }, index) => [key, written[index]!.key])
}

function sharesHalf(one: string, other: string): boolean {
  const characters = Array.from(one)
  return characters.filter((character) => other.includes(character)).length * 2 >= characters.length
}

function isInflection(one: string, other: string): boolean {
  const [short, long] = one.length < other.length ? [one, other] : [other, one]
  return long.startsWith(short) && endings.includes(long.slice(short.length))
}
