/*
 * Compares what `cleanBranchName` makes of sample texts with the exact names expected.
 */
import { expect, test } from 'vitest'
import { cleanBranchName } from './clean-branch-name.ts'

// `-@-` gives an empty name because stripping its dashes leaves a lone `@`.
test.each([
  ['fix: crash.lock', 'fix-crash'],
  ['release/v1..2', 'release/v1.2'],
  ['.hidden/x.lock.lock', 'hidden/x'],
  ['  my new  branch ', 'my-new-branch'],
  ['@', ''],
  ['-@-', ''],
  ['update package.lock (!)', 'update-package'],
  ['--a//b.lock./.c.lock-', 'a/b/c'],
  ['cafe\u0301 @{1} ~^:?*[\\', 'café-@1'],
])('%j becomes %j', (text, expected) => {
  expect(cleanBranchName(text)).toBe(expected)
})
