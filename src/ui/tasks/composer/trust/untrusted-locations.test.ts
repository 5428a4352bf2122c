/*
 * One call mixes a repeated id, a folder that shares a repository's id, a trusted repository and
 * an id without a record. Only 'a' and 'f' may be left, repository first.
 */
import { expect, test } from 'vitest'
import { untrustedStagedLocations } from './untrusted-locations.ts'

test('each place that is known to be untrusted is asked about once', () => {
  const found = untrustedStagedLocations({
    repoIds: ['a', 'a', 'b', 'unknown'],
    folders: [
      { resourceId: 'a', name: 'again' },
      { resourceId: 'f', name: 'notes' },
    ],
    repos: [
      { id: 'a', name: 'shop', trusted: false },
      { id: 'b', name: 'docs', trusted: true },
    ],
    resources: [{ id: 'f', trusted: false }],
    displayNames: new Map([['a', 'acme/shop']]),
  })
  expect(found).toEqual({
    locations: [
      { kind: 'repo', id: 'a' },
      { kind: 'folder', id: 'f' },
    ],
    names: ['acme/shop', 'notes'],
  })
})
