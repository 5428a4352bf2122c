/*
 * Drives ConnectionRecords through fake ports, with no real window, network or timer. The ports
 * write what they are asked into one list of strings, so a test can check both what happened and
 * in which order. Most of the work runs in a chain that starts a microtask later, which is why
 * tests read the state at once for what is queued and poll for what follows.
 */
import { expect, test, vi } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import type { RemoteBinding } from '../../windows/first-load.ts'
import { ConnectionRecords, type RecordPorts } from './connection-records.ts'
import type { HealthEvent } from './health-probe.ts'

const config = { id: 'c1', name: 'Far', type: 'ssh', sshHost: 'far' } as const
const bindingTo = (token: string): RemoteBinding => ({ kind: 'remote', baseUrl: 'http://127.0.0.1:1', token, config })
const connected = { phase: 'connected', config, rtt: null } as const

type RecordFollow = (windowId: number, signal: AbortSignal) => ReturnType<RecordPorts['follow']>

/** Windows that follow as the test says; without an answer, a follow binds its window to the newest server. */
function createRecords(follow?: RecordFollow) {
  const bindings = new Map<number, RemoteBinding>()
  const done: string[] = []
  const probes: ((event: HealthEvent) => void)[] = []
  let newest = bindingTo('first')
  const retries = vi.fn<RecordPorts['followRetry']>()
  // The map is set before bound is called, because bound reads the bindings back through the
  // ports. A binding given here also becomes the newest one, so a later follow without an answer
  // lands on it.
  const bind = (windowId: number, binding = newest) => {
    newest = binding
    bindings.set(windowId, binding)
    records.bound(windowId, binding)
  }
  const records: ConnectionRecords = new ConnectionRecords({
    getBinding: (id) => bindings.get(id),
    boundWindows: () => bindings.keys(),
    notify: (id) => void done.push(`notify ${id}`),
    isExiting: () => false,
    async follow(windowId, _configId, { surface }, signal) {
      done.push(`follow ${windowId} ${surface}`)
      if (follow) return follow(windowId, signal)
      bind(windowId)
      return 'attached'
    },
    followRetry: retries,
    landSafely(windowId, _configId, _entry, reason) {
      done.push(`land ${windowId} ${JSON.stringify(reason)}`)
      return undefined
    },
    createHealthProbe({ baseUrl }, onEvent) {
      probes.push(onEvent)
      return { baseUrl, hurry() {}, stop() {} }
    },
    onDegraded: (configId) => void done.push(`degraded ${configId}`),
    log: createRecordingLogger().logger,
  })
  // Reading the list empties it, so each call to done gives only what was added since the last.
  // Health events go to the probe that was made last.
  return { records, bind, retries, done: () => done.splice(0), health: (event: HealthEvent) => probes.at(-1)!(event) }
}

test('when one window finds a new server, the others follow it', async () => {
  const { records, bind, done } = createRecords()
  bind(1)
  bind(2)
  done()
  bind(1, bindingTo('second'))
  // The chain has not taken its first step yet, so window 2 is seen here while it still waits with
  // its old token.
  expect([records.isStale(1), records.isStale(2), records.waitingOn(2)]).toEqual([false, true, 'c1'])
  await expect.poll(() => records.isStale(2)).toBe(false)
  expect(done()).toEqual(['notify 2', 'follow 2 remote'])
})

test('a window that has followed does so again when the server changes before all others have', async () => {
  const { records, bind } = createRecords(async (windowId) => {
    // Window 3 finds a third server while it follows the second. By then window 2 has followed to
    // the second, so windows 1 and 2 are both stale again and must be taken up by the same chain.
    bind(windowId, windowId === 3 ? bindingTo('third') : undefined)
    return 'attached'
  })
  for (const id of [1, 2, 3]) bind(id)
  bind(1, bindingTo('second'))
  await expect.poll(() => [1, 2, 3].map((id) => records.isStale(id))).toEqual([false, false, false])
})

test('a window that can’t follow is tried again as often as allowed, and then gets a page that says why', async () => {
  const { records, retries, done } = createRecords(() => Promise.reject(new Error('refused')))
  // Failures 1 and 2 get a retry that is due at once and failure 3 gets none, which makes three
  // tries before the landing.
  retries.mockImplementation((_id, _config, failures) => (failures <= 2 ? Promise.resolve() : undefined))
  records.wait(1, 'c1', { surface: 'splash', route: '#/' })
  const tries = Array.from({ length: 3 }, () => 'follow 1 splash')
  await expect.poll(() => records.waitingOn(1)).toBeUndefined()
  expect(done()).toEqual(['notify 1', ...tries, 'land 1 {"error":"refused"}'])
})

test('a person who cancels is not followed after all', async () => {
  const { records, done } = createRecords((_id, signal) => {
    const { promise, resolve } = Promise.withResolvers<'cancelled'>()
    signal.addEventListener('abort', () => resolve('cancelled'))
    return promise
  })
  records.wait(1, 'c1', { surface: 'recovery', postConnectRoute: '#/' })
  await expect.poll(() => records.followingWindow('c1')).toBe(1)
  // The second call answers false: the follow is marked as cancelled already, no retry is
  // scheduled, and the window acts in no operation.
  expect([records.cancel(1), records.cancel(1)]).toEqual([true, false])
  await expect.poll(() => records.followingWindow('c1')).toBeUndefined()
  expect(done()).toEqual(['notify 1', 'follow 1 recovery', 'land 1 {}'])
})

test('one thing at a time is done to a server, and its windows see what', async () => {
  const { records, bind } = createRecords()
  bind(1)
  const update = records.request('c1', 'update', 1)
  expect([records.request('c1', 'update', 2), records.request('c1', 'reconnect', 2)]).toMatchObject([
    { kind: 'join' },
    { kind: 'busy', running: 'update' },
  ])
  // Window 2 is bound to nothing, yet it sees the update, because the action is looked up by the
  // config in the state it passes in.
  expect([1, 2].map((id) => records.compose(id, connected).serverAction)).toEqual([
    { kind: 'update', startedHere: true },
    { kind: 'update', startedHere: false },
  ])
  if (update.kind === 'start') update.end()
  // With nothing left to add, the very same object comes back, not an equal copy.
  expect(records.compose(1, connected)).toBe(connected)
})

test('pages hear of the health of their server only when it changes', () => {
  const { records, bind, done, health } = createRecords()
  bind(1)
  done()
  health({ kind: 'healthy', rtt: 12 })
  // The same round trip a second time must not lead to another notify.
  health({ kind: 'healthy', rtt: 12 })
  expect([done(), records.compose(1, connected).rtt]).toEqual([['notify 1'], 12])
  health({ kind: 'restarted' })
  expect([done(), records.isDegraded('c1')]).toEqual([['notify 1', 'degraded c1'], true])
  // Binding again with the same token is enough to end the degraded state.
  bind(1)
  expect(records.isDegraded('c1')).toBe(false)
})
