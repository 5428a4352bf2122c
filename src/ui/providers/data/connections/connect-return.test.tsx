/*
 * Checks how a return from a provider's sign-in is heard, when coming back to the window leads to
 * a refresh, and which back-end calls each kind of return makes. Dispatched storage events play
 * the other windows, a fake attention source plays the person, and a fake client notes its calls
 * in order.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { createPageQueryClient } from '#ui/foundation/cache/query-client.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { onConnectReturned, refreshProvidersAfterReturn, scheduleFocusRefresh } from './connect-return.ts'

const key = 'orvane:providers:connect-returned'

afterEach(() => {
  vi.useRealTimers()
  localStorage.removeItem(key)
})

test('a return is heard once from before, and from other windows, but never from the future', async () => {
  const heard: string[] = []
  const listen = async (since: number) => {
    const stop = onConnectReturned((kind) => heard.push(kind), since)
    // A return stored earlier is reported in a microtask, so the listener needs this turn before
    // it is stopped or checked.
    await Promise.resolve()
    return stop
  }
  localStorage.setItem(key, String(Date.now() + 60_000))
  ;(await listen(0))()
  // The stored time must be later than `since`: 1000 against 1000 stays silent, while 999 further
  // down hears it.
  localStorage.setItem(key, '1000')
  ;(await listen(1000))()
  expect(heard).toEqual([])
  const stop = await listen(999)
  expect(heard).toEqual(['link'])
  // Removing the key fires a storage event as well, but without a time it is no return.
  dispatchEvent(new StorageEvent('storage', { key, newValue: null }))
  dispatchEvent(new StorageEvent('storage', { key, newValue: '2000' }))
  stop()
  dispatchEvent(new StorageEvent('storage', { key, newValue: '3000' }))
  expect(heard).toEqual(['link', 'link'])
})

test('coming back to the window refreshes once its reason holds, unless the person leaves again', () => {
  vi.useFakeTimers()
  let isAttended = true
  let change = () => {}
  const refresh = vi.fn<() => void>()
  // Each question takes one delay off this list, so its length tells how often `delayOf` was
  // asked.
  const delays = [5000, 0]
  const stop = scheduleFocusRefresh({
    refresh,
    delayOf: () => delays.shift(),
    attention: {
      isAttended: () => isAttended,
      subscribe: (listener) => {
        change = listener
        return () => {}
      },
    },
  })
  const attend = (next: boolean) => {
    isAttended = next
    change()
  }
  attend(false)
  attend(true)
  // Leaving within the settling time of 500 ms clears the timer, so nobody asks for a delay and
  // both remain.
  attend(false)
  vi.advanceTimersByTime(10_000)
  expect(delays).toHaveLength(2)
  attend(true)
  // The refresh is due 500 + 5000 = 5500 ms after the return: 5400 is too early, and 200 more go
  // past it.
  vi.advanceTimersByTime(5400)
  expect(refresh).not.toHaveBeenCalled()
  vi.advanceTimersByTime(200)
  expect(refresh).toHaveBeenCalledOnce()
  stop()
})

test.each([
  { name: 'a link', kind: 'link' as const, settled: [], calls: ['refresh link'] },
  { name: 'a focus', kind: 'focus' as const, settled: [], calls: ['resolve', 'refresh undefined'] },
  {
    name: 'a focus with a new connection',
    kind: 'focus' as const,
    settled: ['github' as const],
    calls: ['resolve', 'list', 'refresh undefined'],
  },
  {
    name: 'a focus at an older back end',
    kind: 'focus' as const,
    settled: undefined,
    calls: ['resolve', 'refresh focus'],
  },
])('$name asks for $calls', async ({ kind, settled, calls }) => {
  const made: string[] = []
  const client = fakeClient({
    app: { setSetting: async () => {} },
    provider: {
      async resolveConnectReturn() {
        made.push('resolve')
        // Plays a back end that does not offer the method, which must lead to a plain refresh
        // marked `focus` instead of an error.
        if (!settled) throw new CodedError('method_not_found', '')
        return settled
      },
      async listProviders() {
        made.push('list')
        return []
      },
      async refresh(opts) {
        made.push(`refresh ${opts?.connectReturn}`)
        return { providers: [], allVisibleDropToken: 1 }
      },
    },
  })
  await refreshProvidersAfterReturn(client, createPageQueryClient(), kind)
  expect(made).toEqual(calls)
})
