/*
 * Checks when discovered data stop being usable. The table publishes a session, then something
 * else, and compares lifetimes captured on either side of it; the last test lets reads of the
 * cache end out of order. No tracker is involved.
 */
import { expect, test } from 'vitest'
import { DiscoveryCache } from './discovery-cache.ts'
import { DiscoveryLedger, type Publication } from './discovery-ledger.ts'

const session = { id: 'c1', cloud: true, accessToken: 'first' }
const always = () => true

test.each<[string, Publication, { before: boolean; after: boolean }]>([
  [
    'another connection is published',
    { session: { ...session, id: 'c2' }, connectionId: 'c2' },
    { before: true, after: true },
  ],
  ['its local namesake is published', { session: { ...session, cloud: false } }, { before: true, after: true }],
  ['it is published again', { session }, { before: false, after: true }],
  [
    'it gets another token',
    { session: { ...session, accessToken: 'second' }, previousSessionId: 'c1' },
    { before: false, after: false },
  ],
  ['it is removed', { previousSessionId: 'c1' }, { before: false, after: false }],
  ['all credentials are retired', { retireAll: true }, { before: false, after: false }],
])('what was read with a session, when %s', (_name, publication, expected) => {
  const ledger = new DiscoveryLedger()
  ledger.publish({ session }, false)
  // Captured ahead of the second publication, this lifetime shows whether data already read
  // survive it. The one captured afterwards shows whether the same token may still be used for new
  // reads.
  const before = ledger.captureLifetime(session)
  ledger.publish(publication, false)
  expect({ before: before(), after: ledger.captureLifetime(session)() }).toEqual(expected)
})

test('a late read overwrites neither a newer one nor an invalidation', async () => {
  const cache = new DiscoveryCache<string>()
  const slow = Promise.withResolvers<string>()
  const overtaken = cache.read('key', () => slow.promise, { isCurrent: always })
  // Forcing skips the running read 1, so this is read 2 and is stored first. Read 1 is then
  // refused, as 1 < 2, and answers the stored 'new'.
  await cache.read('key', async () => 'new', { isCurrent: always, force: true })
  slow.resolve('old')
  expect([await overtaken, cache.get('key')]).toEqual(['new', 'new'])

  const invalidated = cache.read('other', async () => 'stale', { isCurrent: always })
  // Raises the generation before the loaded value arrives, so the caller still gets it but nothing
  // is stored.
  cache.clear()
  expect([await invalidated, cache.peek('other')]).toEqual(['stale', undefined])
})
