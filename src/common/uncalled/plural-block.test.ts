/*
 * Checks the offsets and branches of a parsed plural block, and the errors for malformed ones.
 */
import { expect, test } from 'vitest'
import { parsePluralBlock } from './plural-block.ts'

test('branches may hold placeholders', () => {
  // The space before the last brace and the nested `{n}` must not end the block early.
  const text = 'See {n, plural, one {a file} other {{n} files} }.'
  expect(parsePluralBlock(text)).toMatchObject({
    start: 4,
    end: text.length - 1,
    selector: 'n',
    otherBranch: '{n} files',
  })
})

test.each([
  ['{n, plural, one {a}}', 'plural block without an "other" branch'],
  ['{n, plural, other {a}', 'unterminated plural block'],
  ['{n, plural, other {{a}', 'unbalanced braces in plural block'],
])('%s is refused', (text, message) => {
  expect(() => parsePluralBlock(text)).toThrow(message)
})
