/*
 * Checks which number matchBranchAutolinks reads from a branch name, with and without a prefix,
 * and where it must find none.
 */
import { expect, test } from 'vitest'
import { matchBranchAutolinks } from './match-autolinks.ts'

test.each([
  ['AB-', 'fix_ab-12.login', '12'],
  ['AB-', 'ÄAB-12', undefined],
  ['AB-', 'AB-12x', undefined],
  ['', 'feature/1234-login', '1234'],
  ['', 'fix-#12', '12'],
  ['', '123-login', '123'],
  ['', '123', '123'],
  ['', '12', undefined],
])('the prefix "%s" finds in the branch %s the number %s', (prefix, name, id) => {
  const reference = { prefix, url: 'https://example.com/<num>', alphanumeric: false, ignoreCase: true }
  // Without a match the array is empty, and the id is undefined.
  expect(matchBranchAutolinks(name, reference)[0]?.id).toBe(id)
})
