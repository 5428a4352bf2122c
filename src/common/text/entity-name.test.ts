/*
 * Runs names through the check beside two existing ones and expects the first reason that applies.
 */
import { expect, test } from 'vitest'
import { validateEntityName } from './entity-name.ts'

// 128 times `é` is 256 bytes in UTF-8, one more than allowed, though only 128 characters.
test.each([
  [' \t', 'empty'],
  ['..', 'separator'],
  ['a\\b', 'separator'],
  ['NUL .txt', 'reserved'],
  ['notes ', 'reserved'],
  ['a:b', 'reserved'],
  ['é'.repeat(128), 'too-long'],
  ['readme.MD', 'collision'],
  ['caf\u00E9', 'collision'],
])('%j is refused as %s', (name, reason) => {
  expect(validateEntityName(name, ['README.md', 'cafe\u0301'])).toEqual({ ok: false, reason })
})

test('leading white space is dropped', () => {
  expect(validateEntityName('  .env', [])).toEqual({ ok: true, name: '.env' })
})
