/*
 * Pins down what a copy writes for a range, when it asks for more text instead, and where a word
 * begins and ends.
 */
import { expect, test } from 'vitest'
import { splitLines } from '../patch/full-texts.ts'
import { createDocumentModel, wholeDocument } from '../rows/document-model.ts'
import { copyTextOf, wordRangeAt } from './copy-text.ts'

const at = (line: number, column: number) => ({ line, column })
/**
 * Infinity stands for the end of a text of whatever length.
 */
const whole = { start: at(1, 0), end: at(Infinity, Infinity) }

// In the fourth text the lone `\n` and `\r` have to survive beside the `\r\n` breaks.
test.each(['a\nb\n', 'a\nb', 'a\r\nb\r\n', 'a\r\nb\nc\rd\r\n', '\n\n', ''])(
  'the copy of the whole of %j has its bytes',
  (text) => {
    expect(copyTextOf(whole, wholeDocument(splitLines(text)))).toEqual({ text })
  },
)

test.each([
  { name: 'a caret copies its line', start: at(2, 1), end: at(2, 1), copied: 'two\n' },
  {
    name: 'an end at the start of a line copies the line break before it',
    start: at(1, 1),
    end: at(2, 0),
    copied: 'ne\n',
  },
  { name: 'a part of a line', start: at(2, 1), end: at(2, 2), copied: 'w' },
  { name: 'all lines but the end of the last', start: at(1, 0), end: at(3, 3), copied: 'one\ntwo\nthr' },
  { name: 'half a character takes none of it', start: at(4, 0), end: at(4, 1), copied: '' },
])('$name', ({ start, end, copied }) => {
  // The emoji takes two columns, so an end at column 1 falls inside it and moves back to 0.
  const model = wholeDocument(['one\n', 'two\n', 'three\n', '😀\n'])
  expect(copyTextOf({ start, end }, model)).toEqual({ text: copied })
})

test('what is not held has to be read', () => {
  const model = createDocumentModel(
    ['five\n', 'nine\n'],
    [
      { start: 5, count: 1, index: 0 },
      { start: 9, count: 1, index: 1 },
    ],
  )
  expect(copyTextOf({ start: at(5, 0), end: at(9, 4) }, model)).toEqual({ needsFullText: true })
  expect(copyTextOf(whole, model)).toEqual({ needsFullText: true })
  expect(copyTextOf({ start: at(9, 0), end: at(9, 4) }, model)).toEqual({ text: 'nine' })
})

// Offset 99 falls back to the last character, an emoji at columns 5 to 7.
test.each([
  ['let über_1 = 2', 5, [4, 10]],
  ['a  b', 1, [1, 3]],
  ['x => 😀', 99, [5, 7]],
  ['', 3, [0, 0]],
] as const)('the word in %j at %i', (text, offset, [start, end]) => {
  expect(wordRangeAt(text, offset)).toEqual({ start, end })
})
