/*
 * Checks that a moment at the clock's own time, or 8000 ms ahead of it, gets the Spanish word for
 * now.
 */
import { expect, test } from 'vitest'
import type { Translator } from '#contract/messages/translator.ts'
import { formatAge } from './format-age.ts'

test.each([
  { name: 'right now', at: 1000, text: 'ahora' },
  { name: 'after the page last looked at its clock', at: 9000, text: 'ahora' },
])('what happened $name is not to come', ({ at, text }) => {
  expect(formatAge({ locale: 'es' } as Translator, at, 1000, true)).toBe(text)
})
