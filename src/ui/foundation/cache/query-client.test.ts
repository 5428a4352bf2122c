import { QueryObserver } from '@tanstack/react-query'
import { expect, test } from 'vitest'
import { createPageQueryClient } from './query-client.ts'

test('what changes during the first read is read once that has come', async () => {
  const queryClient = createPageQueryClient()
  const reads: ((answer: string) => void)[] = []
  const queryFn = () => new Promise<string>((resolve) => reads.push(resolve))
  const observer = new QueryObserver(queryClient, { queryKey: ['resources'], queryFn })
  const stop = observer.subscribe(() => {})

  void queryClient.invalidateQueries({ queryKey: ['resources'] })
  expect(reads).toHaveLength(1)
  reads[0]!('before')
  await expect.poll(() => reads.length).toBe(2)
  expect(observer.getCurrentResult().data).toBe('before')
  reads[1]!('after')
  await expect.poll(() => observer.getCurrentResult().data).toBe('after')
  expect(reads).toHaveLength(2)
  stop()
})
