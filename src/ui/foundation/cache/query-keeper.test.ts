/*
 * Checks the keeper from outside, by how many observers a query has and how often its function was
 * called. The second test drives a fake clock, and its client has to be mounted, since only then
 * does it listen to the focus manager.
 */
import { focusManager, QueryClient } from '@tanstack/react-query'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createQueryKeeper, type KeptQuery } from './query-keeper.ts'

test('a query that is named twice is kept once, and let go of with the last one who needs it', () => {
  const client = new QueryClient()
  const keeper = createQueryKeeper(client)
  const shared: KeptQuery = { queryKey: ['signals', '/shop'], queryFn: () => 'clean' }
  const observers = () => client.getQueryCache().find({ queryKey: shared.queryKey })?.getObserversCount()
  keeper.keep([shared, { ...shared }])
  expect(observers()).toBe(1)
  // Other objects in another order, but the same key: the observer from the first call is taken
  // over.
  keeper.keep([{ ...shared }, shared])
  expect(observers()).toBe(1)
  keeper.keep([])
  expect(observers()).toBe(0)
})

test('a kept query is read anew for a window that is looked at again once it is old, and needs no timer for that', async () => {
  vi.useFakeTimers()
  onTestFinished(() => {
    vi.useRealTimers()
    focusManager.setFocused(undefined)
  })
  const client = new QueryClient()
  client.mount()
  const keeper = createQueryKeeper(client)
  const queryFn = vi.fn<() => string>(() => 'clean')
  const lookAgain = async () => {
    focusManager.setFocused(false)
    focusManager.setFocused(true)
    await vi.advanceTimersByTimeAsync(1)
  }
  keeper.keep([{ queryKey: ['signals', '/shop'], queryFn, staleTime: 30_000 }])
  await vi.advanceTimersByTimeAsync(1)
  // The answer is there by now. An observer that was given the 30,000 ms itself would have a timer
  // running here.
  expect(vi.getTimerCount()).toBe(0)
  await lookAgain()
  expect(queryFn).toHaveBeenCalledTimes(1)
  vi.advanceTimersByTime(30_000)
  await lookAgain()
  expect(queryFn).toHaveBeenCalledTimes(2)
  keeper.keep([])
  client.unmount()
})
