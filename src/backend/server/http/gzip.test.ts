/*
 * Checks that the best quality under either name of gzip decides before the wildcard does, and
 * that an unreadable quality counts as zero.
 */
import { expect, test } from 'vitest'
import { acceptsGzip } from './gzip.ts'

test.each([
  [undefined, false],
  ['gzip, deflate, br', true],
  ['x-gzip', true],
  ['GZIP;q=0.1', true],
  ['gzip;q=0, *', false],
  ['gzip;q=0, x-gzip', true],
  ['gzip;q=high', false],
  ['identity, *;q=0.5', true],
  ['identity, *;q=0', false],
  ['deflate', false],
])('accept-encoding %j takes gzip: %j', (header, expected) => {
  expect(acceptsGzip({ headers: { 'accept-encoding': header } })).toBe(expected)
})
