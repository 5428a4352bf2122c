/*
 * Checks that `pathBelow` matches a folder across accent forms and letter case on a Mac, while
 * Linux keeps accent forms apart.
 */
import { expect, test } from 'vitest'
import { pathBelow } from './paths.ts'

test.each([
  { platform: 'darwin', path: '/caf\u00e9/App/src/a', below: 'src/a' },
  { platform: 'darwin', path: '/caf\u00e9/apple', below: undefined },
  { platform: 'linux', path: '/caf\u00e9/app/src/a', below: undefined },
] as const)('a folder holds $path on $platform as its disk does', ({ platform, path, below }) => {
  expect(pathBelow('/cafe\u0301/app', path, platform)).toBe(below)
})
