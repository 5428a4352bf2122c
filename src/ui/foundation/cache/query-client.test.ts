/*
 * Checks the page's query client through real observers: invalidation during a first read,
 * selected data that stays equal, and the forgetting of reads that were left.
 */
import { QueryObserver } from '@tanstack/react-query'
import { expect, test } from 'vitest'
import { createPageQueryClient } from './query-client.ts'
import { queryKeys } from './query-keys.ts'

test('what changes during the first read is read once that has come', async () => {
  const queryClient = createPageQueryClient()
  // Holds the `resolve` of each read, so the test decides when an answer comes and can count the
  // reads.
  const reads: ((answer: string) => void)[] = []
  const queryFn = () => new Promise<string>((resolve) => reads.push(resolve))
  const observer = new QueryObserver(queryClient, { queryKey: ['resources'], queryFn })
  const stop = observer.subscribe(() => {})

  void queryClient.invalidateQueries({ queryKey: ['resources'] })
  // The invalidation neither starts a second read at once nor is lost: that read follows the first
  // answer, which is shown meanwhile.
  expect(reads).toHaveLength(1)
  reads[0]!('before')
  await expect.poll(() => reads.length).toBe(2)
  expect(observer.getCurrentResult().data).toBe('before')
  reads[1]!('after')
  await expect.poll(() => observer.getCurrentResult().data).toBe('after')
  expect(reads).toHaveLength(2)
  stop()
})

test('who selects a part of the sessions is told only when that says something else', async () => {
  const queryClient = createPageQueryClient()
  const queryKey = queryKeys.agentSessions()
  const write = (states: string[]) =>
    queryClient.setQueryData(
      queryKey,
      states.map((state, id) => ({ id: `${id}`, state })),
    )
  write(['idle', 'idle'])
  const select = (sessions: { state: string }[]) => ({ first: sessions[0]!.state })
  const observer = new QueryObserver(queryClient, { queryKey, enabled: false, notifyOnChangeProps: ['data'], select })
  const told: unknown[] = []
  const stop = observer.subscribe(({ data }) => told.push(data))
  // Only the second session changes, so the selection still equals `{ first: 'idle' }` and nobody
  // is told. The next write changes the first one.
  write(['idle', 'running'])
  write(['running', 'running'])
  await expect.poll(() => told).toEqual([{ first: 'running' }])
  stop()
})

test('of what a person has left, the latest stays, whole pages together, and what was kept for good', async () => {
  const queryClient = createPageQueryClient()
  const isKept = (page: string) => queryClient.getQueryCache().findAll({ queryKey: [page] }).length
  const visit = async (page: string, reads: number, gcTime = 300_000) => {
    const stops = Array.from({ length: reads }, (_, index) => {
      const options = { queryKey: [page, index], queryFn: () => page, initialData: page, staleTime: Infinity, gcTime }
      return new QueryObserver(queryClient, options).subscribe(() => {})
    })
    // The stops run without a pause, so the reads of a page are left together and form one group.
    for (const stop of stops) stop()
    // The next page is left at another moment.
    await new Promise((resolve) => setTimeout(resolve))
  }
  await visit('notes', 1, Infinity)
  await visit('dashboard', 2000)
  await visit('old', 100)
  await visit('recent', 400)
  // With 500 to keep, 2500 reads are left after `recent`. Dropping the 2000 of `dashboard` leaves
  // exactly 500, but dropping `old` too would leave 400, so it stays.
  expect(['dashboard', 'old', 'recent'].map(isKept)).toEqual([0, 100, 400])
  await visit('dashboard', 2000)
  // The second dashboard alone exceeds 500, so both older groups go. `notes` survives through its
  // infinite `gcTime`.
  expect(['notes', 'old', 'recent', 'dashboard'].map(isKept)).toEqual([1, 0, 0, 2000])
})
