/*
 * Runs connect attempts, update lock leases and server restarts against a host lock that lives in
 * a closure variable. A settings text takes the place of the database, and a second `openRun` on
 * the same text plays the next run of the app. Resolvers and the connection manager are partial
 * objects, with just the members that a test reaches.
 */
import { expect, test, vi } from 'vitest'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import type { RemoteConnectResult } from '#backend/remote/connection-resolver.ts'
import type { UpdateLockClient } from '#backend/remote/install/update-lock.ts'
import type { ShellWindow } from '#platform/window.ts'
import type { ConnectionManager } from '../manager/connection-manager.ts'
import { createServerActions } from '../manager/server-actions.ts'
import { ConnectAttempts, type ConnectAttemptsOptions, type SharingResolver } from './connect-attempts.ts'
import { HeldUpdateLocks } from './held-update-locks.ts'
import { tryTakeUpdateLock } from './update-lock-lease.ts'

const config: ConnectionConfig = { id: 'box', name: 'Box', type: 'ssh', sshHost: 'box' }

/** A host's lock in memory. */
function createLock() {
  let owner: string | undefined
  // How many of the next releases fail.
  const failures = { release: 0 }
  const client: UpdateLockClient = {
    async tryAcquire(_config, _credentials, claim) {
      if (owner) return { acquired: false, holder: { owner, host: 'desk', startedAt: '', ageSeconds: 1 } }
      owner = claim.owner
      return { acquired: true }
    },
    async acquire(_config, _credentials, claim) {
      // Polls until the lock is free, so a take hangs here while an earlier owner is still noted,
      // and fails if that lasts too long.
      await vi.waitFor(() => expect(owner).toBeUndefined())
      owner = claim.owner
      return { waited: false }
    },
    refresh: async (_config, _credentials, own) => owner === own,
    async release(_config, _credentials, own) {
      // The count goes down on each call: from 2, two releases throw and the third goes through.
      // From 0 none throws.
      if (failures.release-- > 0) throw new Error('no route')
      if (owner === own) owner = undefined
    },
  }
  return { client, failures, owner: () => owner }
}

function openRun(
  stored: { text: string },
  lock: ReturnType<typeof createLock>,
  more: Partial<ConnectAttemptsOptions> = {},
) {
  // The constructor reads the stored text, so what counts as left over is settled at this moment.
  // Later takes of the same run are not orphans.
  const heldLocks = new HeldUpdateLocks({
    getSettingParsed: () => JSON.parse(stored.text) as unknown,
    setSetting: (_key, text) => (stored.text = text),
  })
  const attempts = new ConnectAttempts({
    heldLocks,
    lockClientFor: () => lock.client,
    describeWindow: () => undefined,
    ...more,
  })
  return { attempts, heldLocks }
}

test('a lock that a crash left on a host is given back before the next connect', async () => {
  const stored = { text: '[]' }
  const lock = createLock()
  const lease = await openRun(stored, lock).attempts.acquireUpdateLock(config, {})
  // Without a release, the host keeps the lock and the settings keep its note, just as after a
  // crash.
  lease!.stopHeartbeat()
  const old = { configId: 'box', owner: 'old', takenAt: '2020-01-01T00:00:00Z' }
  // One entry is years old and the other is no record at all. Both have to be dropped on reading,
  // so that the real owner alone is left.
  stored.text = JSON.stringify([...(JSON.parse(stored.text) as object[]), old, 'nonsense'])

  const next = openRun(stored, lock)
  expect(next.heldLocks.orphans('box')).toEqual([lease!.owner])
  expect(next.attempts.abandonedLockOwner('box')).toBe(lease!.owner)
  // This can succeed only if the old lock is released first, as the lock in memory lets nobody in
  // while it has an owner.
  const taken = await next.attempts.acquireUpdateLock(config, {})
  expect(lock.owner()).toBe(taken!.owner)
  await next.attempts.quit()
  // Quitting releases the tracked lease, which clears the host and then the note.
  expect([lock.owner(), stored.text]).toEqual([undefined, '[]'])
  await expect(next.attempts.acquireUpdateLock(config, {})).rejects.toThrow('the app is quitting')
})

test('a lock that cannot be given back at once is so later', async () => {
  const stored = { text: '[]' }
  const lock = createLock()
  const { heldLocks } = openRun(stored, lock)
  const context = { lockClient: lock.client, config, credentials: {} }
  // Delays of a millisecond let the background retries run within the test.
  const options = { ledger: heldLocks.ledgerFor('box'), timers: { heartbeatMs: 10, releaseRetriesMs: [1, 1, 1] } }
  const taken = await tryTakeUpdateLock(context, options)
  expect(await tryTakeUpdateLock(context, options)).toMatchObject({ kind: 'held', holder: { host: 'desk' } })
  if (taken.kind !== 'acquired') throw new Error('It was free')
  // The first release and the first retry fail, and the second retry succeeds. The third delay is
  // not used.
  lock.failures.release = 2
  // Settles although the host refused, because the lease catches the error and retries on its own.
  // Hence the wait on the next line.
  await taken.lease.release()
  await vi.waitFor(() => expect([lock.owner(), stored.text]).toEqual([undefined, '[]']))
})

test('a new window joins the live connection of another, if that still leads to the same server', async () => {
  // The name differs from that of `config`, which must not keep the window from joining. The round
  // trip of 3 differs from the 9 of `live`, to show which one the result carries.
  const binding = { config: { ...config, name: 'Other name' }, token: 't', daemonStarted: 5, roundTripMs: 3 }
  const sibling = { binding, localPort: 4000, isConnecting: false }
  const { attempts } = openRun({ text: '[]' }, createLock(), { describeWindow: () => sibling })
  const cleanup = vi.fn<() => Promise<void>>(async () => {})
  const live: RemoteConnectResult = {
    localPort: 4000,
    token: 't',
    daemonStarted: 5,
    roundTripMs: 9,
    uiMode: 'desktop',
    cleanup,
  }
  const attachLive = vi.fn<NonNullable<SharingResolver['attachLive']>>(async () => live)
  const resolver = { attachLive } as unknown as SharingResolver

  const found = attempts.liveSiblingFor(resolver, config, 1, { trigger: 'new-window' })
  expect(found).toMatchObject({ windowId: 1, localPort: 4000, daemonStarted: 5 })
  const { signal } = new AbortController()
  expect(await attempts.attachToLive(resolver, config, {}, found!, signal)).toMatchObject({
    roundTripMs: 3,
    joinedWindowId: 1,
  })
  // Port and token still match, but a start of 6 in place of 5 means another run of the server.
  // The one cleanup belongs to this refusal, since the successful join before it must not clean
  // up.
  attachLive.mockResolvedValue({ ...live, daemonStarted: 6 })
  expect(await attempts.attachToLive(resolver, config, {}, found!, signal)).toBeUndefined()
  expect(cleanup).toHaveBeenCalledOnce()

  for (const options of [
    { trigger: 'restore' },
    { trigger: 'new-window', replaceRunning: true },
    { trigger: 'new-window', replaceStaleDaemon: 'always' as const },
  ])
    expect(attempts.liveSiblingFor(resolver, config, 1, options)).toBeUndefined()
  expect(attempts.liveSiblingFor(resolver, { ...config, sshHost: 'x' }, 1, { trigger: 'new-window' })).toBeUndefined()
})

test('a server whose restart breaks off is started again, unless it was stopped on purpose', async () => {
  const lock = createLock()
  const { attempts } = openRun({ text: '[]' }, lock)
  const cleanup = vi.fn<() => Promise<void>>(async () => {})
  const install = vi.fn<SharingResolver['install']>(async () => {})
  const start = vi.fn<SharingResolver['start']>(async () => ({ cleanup }) as unknown as RemoteConnectResult)
  const resolver = { install, start } as unknown as SharingResolver
  const manager = {
    records: { request: () => ({ kind: 'start', setCancel() {}, end() {} }) },
    credentialsFor: () => ({}),
    getLiveStatusForConfig: () => undefined,
    // Breaks the restart off after the person's request, which is what has to set off the
    // recovery.
    openConnection: async () => {
      throw new Error('the line broke')
    },
  } as unknown as ConnectionManager
  const actions = createServerActions({
    manager: () => manager,
    ways: async () => ({ resolverFor: () => resolver, attempts, availableBuildId: () => '' }),
    attach: async () => {},
    onProgress() {},
    log: createRecordingLogger().logger,
  })
  await expect(actions.restartServer({ id: 1 } as ShellWindow, config)).rejects.toThrow('the line broke')
  // The recovery cleans up after installing and starting, so both mocks have their calls by the
  // time the next line reads them.
  await vi.waitFor(() => expect(cleanup).toHaveBeenCalledOnce())
  // Index 4 is the options argument, after config, credentials, signal and progress.
  for (const step of [install, start]) expect(step.mock.lastCall?.[4]).toMatchObject({ respectDeliberateStop: true })
  await vi.waitFor(() => expect(lock.owner()).toBeUndefined())
})
