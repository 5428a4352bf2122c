/*
 * Checks that edits kept for one path come back newest first, and that an equal text kept twice is
 * stored once.
 */
import { expect, test } from 'vitest'
import { createKeptEdits } from './kept-edits.ts'

test('what was typed into a file stays when the person types into it anew before they take it up again', () => {
  const kept = createKeptEdits(() => {})
  const [first, second] = ['first', 'second'].map((text) => ({ path: 'a.ts', text, baseHash: '' }))
  for (const edit of [first!, second!, second!]) kept.keep(edit)
  expect([kept.take('a.ts'), kept.take('a.ts'), kept.take('a.ts')]).toMatchObject([second, first, undefined])
})
