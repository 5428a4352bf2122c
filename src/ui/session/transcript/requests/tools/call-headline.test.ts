/*
 * Checks that a path relative to the session's folder gets that folder in front, while absolute
 * POSIX and Windows paths stay as they are.
 */
import { expect, test } from 'vitest'
import { openTargetOf } from './call-headline.ts'

test.each([
  { named: 'src/a.ts', opened: '/work/src/a.ts' },
  { named: '/other/a.ts', opened: '/other/a.ts' },
  { named: String.raw`C:\other\a.ts`, opened: String.raw`C:\other\a.ts` },
])('a call that names $named opens $opened', ({ named, opened }) => {
  expect(openTargetOf({ locations: [{ path: named, line: 3 }] }, '/work')).toEqual({ path: opened, line: 3 })
})
