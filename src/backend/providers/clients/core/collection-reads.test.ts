/*
 * Checks how collection reads behave when paging stalls, a collection fails or a run is cancelled.
 * Fake readers stand in for a host and control the cursors, the failures and the moment each read
 * finishes. The common rule is that rows already read are kept and the result tells that something
 * is missing, except after a cancellation, which rejects the whole run.
 */
import { expect, test } from 'vitest'
import { CancellationError } from '#common/async/cancellation.ts'
import type { ProviderPageInfo } from '#common/providers/provider-records.ts'
import { drainPages } from '../facade/drain-pages.ts'
import { fanOutScopes, readAllProviderPages, runCollectionReads } from './collection-reads.ts'

const toCollectionScope = (repositoryId: string) => ({ providerId: 'bitbucket', repositoryId })

// `pages` counts the reads up to the stall, including the page with the bad continuation. With
// `a`, `b`, `a` the third page repeats a known cursor, so three pages of rows are kept.
test.each<{ name: string; steps: Omit<ProviderPageInfo, 'hasNextPage'>[]; pages: number }>([
  { name: 'a cursor that comes back', steps: [{ endCursor: 'a' }, { endCursor: 'b' }, { endCursor: 'a' }], pages: 3 },
  { name: 'a page number that does not grow', steps: [{ nextPage: 3 }, { nextPage: 3 }], pages: 2 },
  { name: 'no continuation', steps: [{ nextPage: null }], pages: 1 },
])('$name stalls the walk and keeps its rows', async ({ steps, pages }) => {
  let index = 0
  // `data` takes the index before `steps[index++]` raises it, so each page holds its own number.
  const read = await readAllProviderPages(async () => ({
    data: [index],
    pageInfo: { hasNextPage: true, ...steps[index++] },
  }))
  expect([read.stalled, read.data.length]).toEqual([true, pages])
})

test('a walk that never gets further ends after a few pages, however the host counts them', async () => {
  // The page number grows each time, so only the repeated row can show that the walk is stuck.
  let page = 0
  const read = await readAllProviderPages(async () => ({
    data: [{ url: 'https://host.test/1' }],
    pageInfo: { hasNextPage: true, nextPage: ++page },
  }))
  expect([read.stalled, page]).toEqual([true, 4])
  // `page` is not reset, so the second walk starts with cursor 5 and never repeats one either.
  const cursorOf = (value: number) => JSON.stringify({ type: 'page', value })
  const drained = await drainPages(
    async () => ({ values: [{ id: 1 }], paging: { more: true, cursor: cursorOf(++page) } }),
    100,
  )
  expect([drained.truncated, drained.values.length]).toEqual([true, 4])
})

test('collections keep their order, and one that fails is named', async () => {
  // `slow` finishes only once `full` runs, yet has to come first in the results. It holds one of
  // the two places while the others pass through the second; with a concurrency of 1 the test
  // would hang.
  const first = Promise.withResolvers<string>()
  const { successes, metadata } = await runCollectionReads(['slow', 'broken', 'skipped', 'full'], {
    async run(name) {
      if (name === 'broken') throw Object.assign(new Error('Down'), { status: 500 })
      if (name === 'full') first.resolve('slow')
      return name === 'slow' ? first.promise : name === 'full' ? name : undefined
    },
    toCollectionScope,
    completeness: (name) => (name === 'full' ? 'unknown' : 'complete'),
    concurrency: 2,
  })
  // `skipped` answers undefined, so it is neither a success nor a failure. The failure of `broken`
  // makes the whole `partial`, which outranks the `unknown` of `full`.
  expect(successes.map(({ result }) => result)).toEqual(['slow', 'full'])
  expect(metadata).toMatchObject({
    completeness: 'partial',
    failures: [{ scope: toCollectionScope('broken'), kind: 'provider' }],
    omissions: [{ scope: toCollectionScope('full'), kind: 'pagination-incomplete' }],
  })
})

test('a cancellation ends the whole run without waiting for the others', async () => {
  // `a` never settles, so the run can only end if the cancellation of `b` rejects it at once.
  const run = (name: string) => (name === 'a' ? new Promise(() => {}) : Promise.reject(new CancellationError()))
  await expect(runCollectionReads(['a', 'b'], { run, toCollectionScope })).rejects.toBeInstanceOf(CancellationError)
})

test('a scope that fails on its second page keeps its first', async () => {
  const { results, metadata } = await fanOutScopes(['a'], {
    openScope: () => async (cursor) =>
      cursor
        ? Promise.reject(new Error('fetch failed'))
        : { data: [1], pageInfo: { hasNextPage: true, endCursor: 'x' } },
    toCollectionScope,
  })
  // The error has no status or code; its message alone makes it a `network` failure.
  expect([results[0]?.data, metadata.failures?.[0]?.kind]).toEqual([[1], 'network'])
})
