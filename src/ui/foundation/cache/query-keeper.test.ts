import { QueryClient } from '@tanstack/react-query'
import { expect, test } from 'vitest'
import { createQueryKeeper, type KeptQuery } from './query-keeper.ts'

test('a query that is named twice is kept once, and let go of with the last one who needs it', () => {
  const client = new QueryClient()
  const keeper = createQueryKeeper(client)
  const shared: KeptQuery = { queryKey: ['signals', '/shop'], queryFn: () => 'clean' }
  const observers = () => client.getQueryCache().find({ queryKey: shared.queryKey })?.getObserversCount()
  keeper.keep([shared, { ...shared }])
  expect(observers()).toBe(1)
  keeper.keep([{ ...shared }, shared])
  expect(observers()).toBe(1)
  keeper.keep([])
  expect(observers()).toBe(0)
})
