/*
 * Checks who shares a cached load, and when entries go: by failure, invalidation, age, idleness or
 * capacity. Loaders that hang, fail or settle on demand, and a faked clock, fix the order of
 * events without real delays. The last test covers the map of caches, which drops a repository
 * once nothing is held for it.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { CancellationError } from '#common/async/cancellation.ts'
import { PromiseCache, RepoPromiseCacheMap, type CacheLoader } from './promise-cache.ts'

afterEach(() => void vi.useRealTimers())

const fail = () => Promise.reject(new Error('down'))

test('callers share a load, which is aborted only when all of them have cancelled', async () => {
  const cache = new PromiseCache<string, number>()
  const load = vi.fn<CacheLoader<number>>(() => new Promise(() => {}))
  const callers = [new AbortController(), new AbortController()]
  const waits = callers.map(({ signal }) => cache.getOrCreate('a', load, { cancellation: signal }))
  expect(load).toHaveBeenCalledOnce()
  for (const [index, caller] of callers.entries()) {
    expect(load.mock.calls[0]![1].aborted).toBe(false)
    caller.abort()
    await expect(waits[index]).rejects.toThrow(CancellationError)
  }
  expect(load.mock.calls[0]![1].aborted).toBe(true)
  // The aborted load never settles, but its entry is invalidated, so this call loads anew instead
  // of joining it.
  expect(await cache.getOrCreate('a', () => 2)).toBe(2)
})

test('what failed or was invalidated is not kept, and takes no later entry with it', async () => {
  const cache = new PromiseCache<string, string>()
  await expect(cache.getOrCreate('a', fail)).rejects.toThrow('down')
  expect(await cache.getOrCreate('a', (controller) => (controller.invalidate(), 'once'))).toBe('once')

  const slow = Promise.withResolvers<string>()
  const stale = cache.getOrCreate('a', () => slow.promise)
  cache.invalidate('a')
  await cache.getOrCreate('a', () => 'fresh')
  // A late load removes its entry only while the key still holds that very entry, so `fresh`
  // stays.
  slow.resolve('stale')
  expect([await stale, await cache.get('a')]).toEqual(['stale', 'fresh'])
})

test('entries go by their age, by idleness and by capacity', async () => {
  vi.useFakeTimers()
  const cache = new PromiseCache<string, string>({ createTTL: 100, accessTTL: 60, capacity: 3 })
  for (const key of ['crowded out', 'read', 'idle']) cache.set(key, key)
  const onError = () => ({ value: 'instead', createTTL: 10, suppress: true })
  // A fourth key at a capacity of 3 pushes out the least recently read one; the substitute then
  // replaces the failed load.
  expect(await cache.getOrCreate('failed', fail, { onError })).toBe('instead')
  expect(cache.keys()).toEqual(['read', 'idle', 'failed'])
  vi.advanceTimersByTime(50)
  await cache.get('read')
  // At 50 ms `failed` has outlived its 10 ms, and being read has moved `read` to the end.
  expect(cache.keys()).toEqual(['idle', 'read'])
  vi.advanceTimersByTime(49)
  expect(cache.keys()).toEqual(['read'])
  // At 100 ms `createTTL` ends `read`, though its last read was only 50 ms ago.
  vi.advanceTimersByTime(1)
  expect(cache.size).toBe(0)
})

test('a repository leaves the map with its last entry', () => {
  const map = new RepoPromiseCacheMap<string, number>()
  map.set('repo', 'main|a', 1)
  map.set('repo', 'topic|a', 2)
  expect([map.deleteByKeyPrefix('repo', 'none'), map.invalidateByKeyPrefix('repo', 'main|')]).toEqual([false, true])
  expect([map.size, map.entryCount]).toEqual([1, 1])
  // Evaluated from left to right: the first delete empties the repository and removes it, so the
  // second finds no outer key.
  expect([map.delete('repo', 'topic|a'), map.size, map.delete('repo', 'topic|a')]).toEqual([true, 0, false])
})
