/*
 * Runs the typed search hook in a browser against an asked search that changes underneath it. The
 * first test covers how fields are merged and how a tab change drops the words, the second a list
 * that is still suspended when earlier words are taken over.
 */
import { use } from 'react'
import { expect, test, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import type { TaskSearch } from '../model/search/task-filters.ts'
import { useTypedSearch } from './use-typed-search.ts'

test('what another window changes joins the words of somebody who is typing, and another tab has its own', async () => {
  const onSettled = vi.fn<(search: TaskSearch) => void>()
  const initialProps: { tabId: string; asked: TaskSearch } = { tabId: 'a', asked: { q: 'ca' } }
  const { act, result, rerender } = await renderHook(
    ({ tabId, asked }: typeof initialProps = initialProps) => useTypedSearch(tabId, asked, onSettled),
    { initialProps },
  )
  await act(() => result.current.change({ filters: [], q: 'cart' }))
  // The filters differ from what was seen, so the asked ones win; `ca` was seen before, so the
  // typed `cart` stays.
  await rerender({ tabId: 'a', asked: { filters: ['bucket:running'], q: 'ca' } })
  const joined = { filters: ['bucket:running'], q: 'cart' }
  expect(result.current.search).toEqual(joined)
  await expect.poll(() => onSettled.mock.calls).toEqual([[joined]])

  // The answer to the first words comes when there are more.
  await act(() => result.current.change({ ...joined, q: 'carts' }))
  // `cart` is what was sent last, so `carts` stays. The filters are gone from the address, and so
  // they go here too.
  await rerender({ tabId: 'a', asked: { q: 'cart' } })
  expect(result.current.search).toEqual({ q: 'carts' })
  await rerender({ tabId: 'b', asked: { q: 'ca' } })
  expect(result.current.search).toEqual({ q: 'ca' })
})

test('the last words stay when those before are taken over while the list still draws', async () => {
  const drawn = Promise.withResolvers<void>()
  const onSettled = vi.fn<(search: TaskSearch) => void>()
  const { result, rerender } = await renderHook(
    ({ asked }: { asked: TaskSearch } = { asked: {} }) => {
      const typed = useTypedSearch('a', asked, onSettled)
      // Suspends the transition that draws `carts`, so `cart` stays on the screen until the
      // promise resolves.
      if (typed.search.q === 'carts') use(drawn.promise)
      return typed
    },
    { initialProps: { asked: {} } },
  )
  result.current.change({ filters: [], q: 'cart' })
  await expect.poll(() => result.current.search.q).toBe('cart')
  result.current.change({ filters: [], q: 'carts' })
  await expect.poll(() => onSettled.mock.calls.map(([{ q }]) => q)).toEqual(['cart'])
  // The address takes over `cart` while `carts` still waits to be drawn.
  await rerender({ asked: { q: 'cart' } })
  drawn.resolve()
  await expect.poll(() => result.current.search.q).toBe('carts')
  // `carts` gets a pause of its own once drawn, and `cart` isn't sent twice.
  await expect.poll(() => onSettled.mock.calls.map(([{ q }]) => q)).toEqual(['cart', 'carts'])
})
