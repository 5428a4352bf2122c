/*
 * Checks which capability record ends up in the query cache when reads, pushes, foreign writes and
 * reconnects cross each other. A fake page joins a real query client to the sync, with a
 * visibility switch and reads that stay open until the test answers them. Tests start a read, let
 * something overtake it, answer it, and then compare the shown name and the number of reads made.
 */
import { QueryObserver } from '@tanstack/react-query'
import { beforeEach, expect, test, vi } from 'vitest'
import { createPageQueryClient } from '#ui/foundation/cache/query-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { yieldingQueryOptions } from '#ui/foundation/cache/yielding-query.ts'
import { createAdapterCapabilitySync, type CapabilityRecord } from './capability-sync.ts'

const queryKey = queryKeys.adapterCapabilities('one')
/**
 * Without `order` the record has no `observation`, like those of older back ends. The name travels
 * in `defaultModelId`, which `shown` reads back.
 */
const record = (name: string, order?: number, lifetime = 'run 1') =>
  ({ defaultModelId: name, ...(order !== undefined && { observation: { lifetime, order } }) }) as CapabilityRecord

/** A picker that shows the agent's capabilities; the test answers each of its reads. */
function startPage({ visible = true } = {}) {
  // Syncs are kept per query client, so a new client also brings fresh numbers and an unknown run.
  const queryClient = createPageQueryClient()
  const reads: PromiseWithResolvers<CapabilityRecord | null>[] = []
  const page = { visible, show: () => {} }
  const sync = createAdapterCapabilitySync(queryClient, {
    isVisible: () => page.visible,
    onVisible(listener) {
      page.show = () => {
        page.visible = true
        listener()
      }
      // Nothing needs to unsubscribe, as the page is dropped with its test.
      return () => {}
    },
  })
  const fetch = () => {
    const answer = Promise.withResolvers<CapabilityRecord | null>()
    reads.push(answer)
    return answer.promise
  }
  const observe = () =>
    new QueryObserver(queryClient, {
      ...yieldingQueryOptions(queryClient, queryKey, ({ signal }) => sync.read('one', fetch, signal)),
      staleTime: Infinity,
    }).subscribe(() => {})
  // Extends the same object that `isVisible` looks at, so a test that sets `visible` changes what
  // the sync sees.
  return Object.assign(page, {
    queryClient,
    sync,
    reads,
    fetch,
    observe,
    shown: () => queryClient.getQueryData<CapabilityRecord | null>(queryKey)?.defaultModelId,
    async answer(given: CapabilityRecord | null) {
      // The first wait lets a read that is just starting reach `fetch`; otherwise `reads.at(-1)`
      // could be missing or an earlier one. The second lets the answer get to the cache.
      await settle()
      reads.at(-1)!.resolve(given)
      await settle()
    },
  })
}
/**
 * A timer runs after the promise callbacks that are already queued, which include the sync's
 * scheduled recovery.
 */
const settle = () => new Promise((resolve) => setTimeout(resolve))

let page: ReturnType<typeof startPage>
beforeEach(() => void (page = startPage()))

test.each([
  { name: 'newer than the read', pushed: record('pushed', 5), shown: 'pushed' },
  { name: 'older than the read', pushed: record('pushed', 2), shown: 'read' },
  { name: 'of another run', pushed: record('pushed', 9, 'run 0'), shown: 'read' },
])('a record that is pushed before the first read ends, and is $name', async ({ pushed, shown }) => {
  page.observe()
  expect(page.sync.push('one', pushed)).toBe(false)
  await page.answer(record('read', 3))
  expect(page.shown()).toBe(shown)
  // Holding a push back asks for a recovery read, but the answer of the first read settles that,
  // so no second one follows.
  expect(page.reads).toHaveLength(1)
})

test('a push overtakes a slow read and stays, and only what is newer replaces it', async () => {
  page.observe()
  await page.answer(record('first', 1))
  // Not awaited, because it ends only when the test answers the read further down.
  void page.queryClient.refetchQueries({ queryKey })
  expect(page.sync.push('one', record('pushed', 4))).toBe(true)
  await page.answer(record('slow', 3))
  expect(page.shown()).toBe('pushed')
  // The last written number is 4 by now: 2 is lower, and 9 comes from another run, so it isn't
  // compared at all.
  for (const late of [record('late', 2), record('stranger', 9, 'run 0')]) {
    expect(page.sync.push('one', late)).toBe(false)
  }
  expect(page.shown()).toBe('pushed')
  expect(page.reads).toHaveLength(2)
})

test('a push without a stamp makes the read void that was under way', async () => {
  page.observe()
  // With no number to compare, the push is written at once and raises the revision, so the
  // unstamped answer of the earlier read no longer fits.
  expect(page.sync.push('one', record('pushed'))).toBe(true)
  await page.answer(record('read'))
  expect(page.shown()).toBe('pushed')
})

test('until the first answer has told of the run, reads of an agent wait for one another', async () => {
  const both = [page.sync.read('one', page.fetch), page.sync.read('one', page.fetch)]
  await settle()
  expect(page.reads).toHaveLength(1)
  await page.answer(record('first', 1))
  expect(page.reads).toHaveLength(2)
  await page.answer(record('second', 2))
  await Promise.all(both)
  expect(page.shown()).toBe('second')
})

test('what others write is read again once somebody sees it', async () => {
  page.observe()
  await page.answer(record('first', 7))
  page.visible = false
  // A write from outside the sync resets the last number from 7 to 0 and asks for a recovery,
  // which has to wait while the page is hidden.
  page.queryClient.setQueryData(queryKey, record('foreign'))
  await settle()
  expect(page.reads).toHaveLength(1)
  page.show()
  await vi.waitFor(() => expect(page.reads).toHaveLength(2))
  // The order begins anew with it.
  await page.answer(record('again', 2))
  expect(page.shown()).toBe('again')
})

test('a read that was out of date before it ended is made again', async () => {
  page.observe()
  await page.answer(record('first', 1))
  void page.queryClient.refetchQueries({ queryKey })
  // `refetchType: 'none'` keeps the query client from reading by itself, so the third read below
  // comes from the sync's own recovery once the voided read has ended.
  await page.queryClient.invalidateQueries({ queryKey, refetchType: 'none' })
  await page.answer(record('outdated', 2))
  expect(page.reads).toHaveLength(3)
  await page.answer(record('current', 3))
  expect(page.shown()).toBe('current')
  expect(page.reads).toHaveLength(3)
})

test('after a restart of the back end, its records count from one again', async () => {
  page.observe()
  await page.answer(record('before', 50))
  // Forgets the run and the number 50; otherwise the record with number 1 of `run 2` would be
  // dropped.
  page.sync.reconnect()
  await settle()
  await page.answer(record('after', 1, 'run 2'))
  expect(page.shown()).toBe('after')
  expect(page.sync.push('one', record('pushed', 2, 'run 2'))).toBe(true)
  expect(page.shown()).toBe('pushed')
})
