export interface WordToken {
  /** The word as it is written. */
  text: string
  /** The word's comparison key: words with equal keys match. */
  key: string
  sentenceStart: boolean
}

const joiner = /^[-_./'’&@]$/
const wordCharacter = /[\p{L}\p{N}\p{M}]/u
const outerNoise = /^[^\p{L}\p{N}]+|[^\p{L}\p{N}\p{M}]+$/gu
const sentenceEnd = /[.!?…。！？\n]/

/** Normalizes a text, so that different spellings of one word are equal: lower case, NFKC, plain apostrophes. */
export const comparisonKey = (text: string): string => text.normalize('NFKC').replaceAll('’', "'").toLowerCase()

const segmenter = new Intl.Segmenter(undefined, { granularity: 'word' })

/** The words of a text. Words that a sign links, such as `use-state` or `src/app.ts`, count as one. */
export function tokenizeForLearning(text: string): WordToken[] {
  const found: { text: string; start: number; end: number }[] = []
  let isJoining = false
  for (const { segment, index, isWordLike } of segmenter.segment(text)) {
    const last = found.at(-1)
    const end = index + segment.length
    const continues = last?.end === index
    if (isWordLike && last && continues && isJoining) {
      last.text += segment
      last.end = end
      isJoining = false
    } else if (isWordLike) {
      found.push({ text: segment, start: index, end })
      isJoining = false
    } else {
      isJoining =
        continues && joiner.test(segment) && wordCharacter.test(text[index - 1]!) && wordCharacter.test(text[end] ?? '')
      if (last && isJoining) {
        last.text += segment
        last.end = end
      }
    }
  }

  const tokens: WordToken[] = []
  let previousEnd: number | undefined
  for (const { text: raw, start, end } of found) {
    const trimmed = raw.replace(outerNoise, '')
    if (trimmed === '') continue
    const wordStart = start + raw.indexOf(trimmed)
    tokens.push({
      text: trimmed,
      key: comparisonKey(trimmed),
      sentenceStart: previousEnd === undefined || sentenceEnd.test(text.slice(previousEnd, wordStart)),
    })
    previousEnd = Math.min(end, wordStart + trimmed.length)
  }
  return tokens
}

export const joinTexts = (tokens: readonly WordToken[]): string => tokens.map(({ text }) => text).join(' ')
export const joinKeys = (tokens: readonly WordToken[]): string => tokens.map(({ key }) => key).join(' ')
