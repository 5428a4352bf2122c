/*
 * Checks the way from text to speech stage by stage: numbers and decades, normalized text, the
 * forms of short words, whole phrases as phonemes, and the cutting of phonemes into chunks. The
 * normalizer gets a tiny lexicon of its own, while the phrases use the real CMU dictionary, so
 * their expected sounds depend on its entries.
 */
import { dictionary } from 'cmu-pronouncing-dictionary'
import { expect, test } from 'vitest'
import { splitPhonemes } from './chunks.ts'
import { applyFunctionWordForms } from './function-words.ts'
import { readDecade, readNumber } from './numbers.ts'
import { createPronunciation } from './phonemes.ts'
import { normalizeSpeechText } from './speech-text.ts'

// The rows mark where the style of reading changes: 123 and 20000 go digit by digit, 200 and 5000
// are round numbers, 1984 is read in pairs like a year, and 1234567 by magnitude. The last zero of
// 1.50 is dropped, but the first ones of 007 are spoken.
test.each([
  ['0', 'ZERO'],
  ['-7', 'MINUS SEVEN'],
  ['3.14', 'THREE POINT ONE FOUR'],
  ['1.50', 'ONE POINT FIVE'],
  ['123', 'ONE TWO THREE'],
  ['20000', 'TWO ZERO ZERO ZERO ZERO'],
  ['200', 'TWO HUNDRED'],
  ['5000', 'FIVE THOUSAND'],
  ['1984', 'NINETEEN EIGHTY FOUR'],
  ['2024', 'TWENTY TWENTY FOUR'],
  ['1905', 'NINETEEN OH FIVE'],
  ['2005', 'TWO THOUSAND FIVE'],
  ['1900', 'NINETEEN HUNDRED'],
  ['007', 'ZERO ZERO SEVEN'],
  ['1234567', 'ONE MILLION TWO HUNDRED THIRTY FOUR THOUSAND FIVE HUNDRED SIXTY SEVEN'],
])('%s is read %s', (digits, words) => expect(readNumber(digits)).toBe(words))

// Digits that name no decade, such as 05 and 3500, come back unchanged.
test.each([
  ['1990', 'NINETEEN NINETIES'],
  ['1900', 'NINETEEN HUNDREDS'],
  ['2000', 'TWO THOUSANDS'],
  ['80', 'EIGHTIES'],
  ['05', '05'],
  ['3500', '3500'],
])('the plural of %s is %s', (digits, words) => expect(readDecade(digits)).toBe(words))

const lexicon = new Set(['AND', 'MD', 'CACHE', 'TODO'])
test.each([
  ['v1.10.0', 'version one point ten point zero'],
  ['1.2.3 or 1.5', 'one point two point three or 1.5'],
  ['Open ~/src/notes.md.', 'Open home slash src slash notes dot md.'],
  ['and/or', 'and or'],
  ['.env and .github/code.md. AI', 'dot env and dot github slash code dot md. ay eye'],
  ['/usr/bin', 'slash usr slash bin'],
  ['e.g. foo.bar', 'e.g. foo dot bar'],
  ['`getUserName` of HTTPServer', 'get User Name of aitch tee tee pee Server'],
  ['A&B, 50%, A+B', 'A and B, 50 percent, A plus B'],
  ['pages 3-5 on 2024-12-28, +12 -4', 'pages 3 to 5 on 2024-12-28, plus 12 -4'],
  ['snake_case_name', 'snake case name'],
  ['12s, 1.5s and 1,250ms', '12 seconds, 1.5 seconds and 1250 milliseconds'],
  ['the 80s and 1990s', 'the 80s and 1990s'],
  ['TODOs, the CACHE and PRs', "TODO's, the CACHE and pee ar's"],
])('%s reads %s', (text, words) => expect(normalizeSpeechText(text, (word) => lexicon.has(word))).toBe(words))

test('short words are weak within a sentence and strong at its end', () => {
  const say = (...words: string[]) =>
    applyFunctionWordForms(words.map((word) => ({ word, phonemes: word === 'APPLE' ? 'ˈæpᵊl' : `x${'ˈ'}` }))).map(
      ({ phonemes }) => phonemes,
    )
  // THE has another vowel before the vowel of APPLE than before BOX, and IN loses its stress.
  expect(say('THE', 'APPLE', 'IN', 'THE', 'BOX')).toEqual(['ði', 'ˈæpᵊl', 'x', 'ðə', 'xˈ'])
  expect([say('IN'), say('BOX', 'THE')]).toEqual([['xˈ'], ['xˈ', 'ðˈi']])
})

test('technical text becomes sounds, and no word is left out', () => {
  const pronunciation = createPronunciation((word) => {
    const key = word.toLowerCase()
    // `hasOwn` keeps a word such as `constructor` from finding what each object inherits. What
    // follows ` #` in an entry isn't part of the sounds.
    return Object.hasOwn(dictionary, key) ? dictionary[key]!.split(' #', 1)[0] : undefined
  })
  expect(pronunciation.phonemize('Hello, the worktree has 2 commits.')).toBe('həlˈO, ðə wˈɜɹktɹˌi hæz tˈu kəmˈɪts.')
  expect(pronunciation.phonemize('1st 4th 12th 20th 123rd')).toBe(
    pronunciation.phonemize('first fourth twelfth twentieth one hundred twenty third'),
  )
  expect(pronunciation.phonemize('3500s')).toBe(pronunciation.phonemize('3500'))
  // `xqz` has no entry and is spelled, not skipped.
  expect(pronunciation.phonemize('constructor xqz')).toBe('kənstɹˈʌktəɹ ˈɛks kjˈu zˈi')
})

// A comma is preferred to a later space: `ab, cd` would fit into 6, yet the cut comes after `ab,`.
// Text without a place to cut is split at the limit.
test.each([
  { text: 'ab, cd ef', max: 6, chunks: ['ab,', 'cd ef'] },
  { text: 'abc def ghi', max: 5, chunks: ['abc', 'def', 'ghi'] },
  { text: 'abcdefgh', max: 3, chunks: ['abc', 'def', 'gh'] },
  { text: 'a?b', max: 9, chunks: ['a?b'] },
  { text: ' ', max: 1, chunks: [] },
])('"$text" is cut into $chunks', ({ text, max, chunks }) => {
  // Each character counts as a token here, so `max` is a number of characters.
  expect(splitPhonemes(text, () => true, max)).toEqual(chunks)
  expect(() => splitPhonemes(text, () => true, 0)).toThrow('maxTokens must be at least 1, got 0')
})
