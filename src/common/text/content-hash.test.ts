/*
 * Pins one key: the length 3, then the hash in base 36.
 */
import { expect, test } from 'vitest'
import { contentHashKey } from './content-hash.ts'

test('pages and back ends of different versions get the same key', () => {
  expect(contentHashKey('abc').key).toBe('3-1dtlchkfkb1')
})
