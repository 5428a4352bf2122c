/*
 * Checks which folder is offered for trusting, which trusted folder holds a path, and when a
 * parent or a home folder rules an offer out. POSIX paths, drives and network shares are all
 * covered, since each has its own kind of root.
 */
import { expect, test } from 'vitest'
import { closestTrustedFolder, coversHomeFolder, parentTrustCandidate, trustSuggestionFor } from './trust-rules.ts'

const home = '/home/ana'

// `/home` is refused because it would take in the home folder, and `/srv/trusted/app` because a
// trusted folder already holds it.
test.each([
  ['/home/ana/code', '/home/ana/code'],
  ['/home/ana', undefined],
  ['/home', undefined],
  ['/', undefined],
  ['C:\\', undefined],
  ['C:\\work', 'C:\\work'],
  ['\\\\files\\team', undefined],
  ['\\\\files\\team\\app', '\\\\files\\team\\app'],
  ['code/app', undefined],
  ['/srv/trusted/app', undefined],
])('of %s, the folder to trust is %s', (path, expected) => {
  expect(trustSuggestionFor(path, [{ path: '/srv/trusted' }], home)).toBe(expected)
})

test('the deepest trusted folder counts, and names that only begin alike do not', () => {
  // `/srv/co` begins like `/srv/code/app` but isn't followed by a separator there, so it doesn't
  // hold it.
  const folders = ['/srv', '/srv/code', '/srv/co'].map((path) => ({ path }))
  expect(closestTrustedFolder('/srv/code/app', folders)).toBe(folders[1])
  expect(closestTrustedFolder('/srvx', folders)).toBe(undefined)
})

test('a parent is offered unless it is a root, and a drive can hold the home folder', () => {
  expect(parentTrustCandidate('/srv/code/')).toBe('/srv')
  expect(parentTrustCandidate('/srv')).toBe(undefined)
  expect(parentTrustCandidate('C:\\code')).toBe(undefined)
  expect(parentTrustCandidate('\\\\files\\team\\app')).toBe(undefined)
  expect(parentTrustCandidate('\\\\files\\team\\app\\web')).toBe('\\\\files\\team\\app')
  expect(coversHomeFolder('C:', 'c:\\Users\\Ana')).toBe(true)
  // Without a home the answer must be false: an empty home would otherwise equal the root, which
  // also compares as empty.
  expect(coversHomeFolder('/', undefined)).toBe(false)
})
