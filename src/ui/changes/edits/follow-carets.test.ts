import { expect, test } from 'vitest'
import { followCarets } from './follow-carets.ts'

// In the last case four lines become one, so the caret's offset of 2 within them is capped at 0.
test.each([
  {
    name: 'a caret stays at its word below lines that are new',
    after: 'new one two three four five six',
    word: 'four',
  },
  { name: 'a caret stands where its lines were removed', after: 'one six seven', word: 'six' },
  { name: 'a caret stays in fewer lines that took the place of its own', after: 'one 2 six seven', word: '2' },
])('$name', ({ after, word }) => {
  const [before, text] = ['one two three four five six seven', after].map((words) => words.replaceAll(' ', '\n'))
  const caret = { line: 3, character: 0 }
  const [moved] = followCarets(before!, text!, [{ start: caret, end: caret }])
  expect(text!.split('\n')[moved!.start.line]).toBe(word)
})
