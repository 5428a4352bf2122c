/*
 * Runs the real connection manager, remote windows and follow coordinator against each other,
 * while pages, resolver, sign-in and forwards are fakes that count or record their calls.
 * openRemoteWindows wires the three together and returns the counters and switches. A test binds
 * windows with openHere, upsets the connection through manager.records, then polls, because
 * reconnects go on after the triggering call has returned. Flags on host and account are read at
 * the moment of each call, so a test can change them midway.
 */
import { EventEmitter, once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import type { RemoteConnectResult } from '#backend/remote/connection-resolver.ts'
import { CancellationError } from '#common/async/cancellation.ts'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { ShellWindow } from '#platform/window.ts'
import { createWindowTracker } from '../../windows/window-tracker.ts'
import { createConnectionManager, type Ways } from '../manager/connection-manager.ts'
import { createFollowCoordinator } from './follow-coordinator.ts'
import { createRemoteWindows, type RemoteWindowPorts } from './remote-windows.ts'

const [far, near] = ['far', 'near'].map((id): ConnectionConfig => ({ id, name: id, type: 'ssh', sshHost: id })) as [
  ConnectionConfig,
  ConnectionConfig,
]
/**
 * The resolver below replaces localPort with an entry of ports, so far gets ports[0] and near
 * ports[1].
 */
const serverOf = ({ id }: ConnectionConfig): RemoteConnectResult => ({
  localPort: id === 'far' ? 1 : 2,
  token: `token of ${id}`,
  roundTripMs: 1,
  uiMode: 'server' as RemoteConnectResult['uiMode'],
  cleanup: async () => {},
})

/** Windows without pages. A host answers unless the test says otherwise. */
function openRemoteWindows({
  ports = [1, 2],
  unsaved,
  pageVerdict = unsaved ? 'server-restarted' : null,
}: { ports?: number[]; unsaved?: PromiseWithResolvers<void>; pageVerdict?: string | null } = {}) {
  const opened: ShellWindow[] = []
  const released: string[] = []
  // closed serves as a running number for the forwards: the first close yields [1], the second
  // [2], so reopened tells which close its ports came from.
  const forwards = { closed: 0, reopened: [] as number[] }
  const host = { answers: true, dialled: 0, shown: 0, landed: 0, isGivenUp: false }
  const { logger } = createRecordingLogger()
  const account = { asked: 0, isRefused: false }
  const lendNothing = async () => {
    // Counted before the refusal, so refused requests show up in asked too.
    account.asked++
    if (account.isRefused) throw new CancellationError()
    // Runs bind at once, as if the server had accepted the sign-in.
    return { commit: async (bind: () => void) => bind(), dispose() {} }
  }
  const pages = {
    // Every window counts as showing a host's page, so leave loads the local page for a window
    // that was no longer bound instead of merely ending its recovery.
    showsLocalPage: () => false,
    routeOf: () => '#/',
    showLocal: async () => {},
    async showRemote() {
      host.shown++
    },
    async showRecovery() {
      host.landed++
    },
  } as object as RemoteWindowPorts['pages']
  const resolver = {
    start(config: ConnectionConfig, _credentials: unknown, signal: AbortSignal) {
      host.dialled++
      if (host.answers) return Promise.resolve({ ...serverOf(config), localPort: ports[config === far ? 0 : 1]! })
      // A silent host never settles by itself. Only the abort signal ends the dial, and turning
      // answers back on later helps new dials, not this one.
      return new Promise((_resolve, reject) => signal.addEventListener('abort', () => reject(signal.reason as Error)))
    },
  }
  const attempts = { liveSiblingFor: () => undefined, abandonedLockOwner: () => undefined }
  const manager = createConnectionManager({
    getSaved: () => [far, near],
    ways: async () => ({ resolverFor: () => resolver, attempts, availableBuildId: () => '' }) as object as Ways,
    prompterFor: () => ({}) as never,
    onStateChanged: () => {},
    isExiting: () => false,
    // coordinator and remoteWindows are declared further down and need the manager themselves. The
    // arrows put off reading them until the call; naming them directly here would throw, as
    // neither const is initialised yet.
    follow: (...args) => coordinator.followWindow(...args),
    followRetry: () => undefined,
    landSafely: (...args) => remoteWindows.landWindowSafely(...args),
    // The probe never reports anything, so a connection degrades only when a test calls
    // records.degrade.
    createHealthProbe: ({ baseUrl }) => ({ baseUrl, hurry() {}, stop() {} }),
    onDegraded: (configId) => void coordinator.runReconnect(configId),
    log: logger,
  })
  const returnToPage: RemoteWindowPorts['returnToPage'] = (window, binding, previous) =>
    coordinator.landAfterFollow(window, binding, { surface: 'remote', previous })
  const remoteWindows = createRemoteWindows({
    shell: { windows: () => opened },
    windows: { setConnection() {} },
    tracker: createWindowTracker(),
    state: {},
    logger,
    manager: () => manager,
    pages,
    progress: { clear() {}, emit() {} },
    splashes: { converted() {} },
    presenceMayHaveChanged() {},
    beginSignIn: lendNothing,
    releaseSignIn: async ({ config }: { config: ConnectionConfig }) => void released.push(config.id),
    syncHost: async () => {},
    closeForwards: async () => [++forwards.closed],
    reopenForwards: async (_window: ShellWindow, wanted: number[]) => void forwards.reopened.push(...wanted),
    checkServerVersion: async () => {},
    unsavedPages: {
      // Depends on whether unsaved was passed, not on whether it has resolved: the page stays at
      // risk for the whole test.
      isAtRisk: () => unsaved !== undefined,
      mayReplace: async () => host.isGivenUp,
      // The coordinator gets the same promise, so one resolve() frees whoever waits for the page.
      // Without unsaved this is undefined and there is nothing to wait for.
      untilReplaceable: () => unsaved?.promise,
    },
    returnToPage,
  } as object as RemoteWindowPorts)
  const coordinator = createFollowCoordinator({
    manager,
    pages,
    findWindow: remoteWindows.find,
    bind: remoteWindows.bindRemoteWindow,
    beginSignIn: lendNothing,
    syncHost: async () => {},
    judgePage: async () => pageVerdict,
    untilReplaceable: () => unsaved?.promise,
    onProgress() {},
    log: logger,
  })
  const open = () => {
    const id = opened.length + 1
    // A real emitter, because bindRemoteWindow listens for 'closed' to disconnect the window.
    const window = Object.assign(new EventEmitter(), {
      id,
      destroyed: false,
      page: { send() {} },
      show() {},
      focus() {},
    })
    opened.push(window as object as ShellWindow)
    return opened.at(-1)!
  }
  return { manager, remoteWindows, host, open, released, account, forwards }
}

test('windows that wait for a host dial themselves when the one that dials for them is closed', async () => {
  const { manager, remoteWindows, host, open } = openRemoteWindows()
  const [first, second] = [open(), open()]
  await remoteWindows.openHere(first, far, {})
  host.answers = false
  manager.records.degrade(far.id)
  manager.records.wait(second.id, far.id, { surface: 'splash', route: '#/' })
  // One dial from openHere and one from the reconnect after degrade. Waiting for the second makes
  // sure that it is hanging before its window closes.
  await expect.poll(() => host.dialled).toBe(2)
  host.answers = true
  // Set before the event, so that find has stopped returning the window when its 'closed' handler
  // disconnects it.
  Object.assign(first, { destroyed: true })
  ;(first as object as EventEmitter).emit('closed')
  await expect.poll(() => manager.getState(second.id).phase, { timeout: 10_000 }).toBe('connected')
})

test('a page with unsaved work outlives the restart of its server until that work is dealt with', async () => {
  const server = createServer((_request, response) => response.end('{}')).listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  // Port 0 lets the system choose a free port, and address() has it only once the server listens.
  await once(server, 'listening')
  const unsaved = Promise.withResolvers<void>()
  const { manager, remoteWindows, host, open } = openRemoteWindows({
    ports: [(server.address() as AddressInfo).port],
    unsaved,
  })
  const window = open()
  await remoteWindows.openHere(window, far, {})
  manager.records.degrade(far.id)
  // Both values are read in one poll, so the second dial and the end of the degraded state must
  // hold together.
  await expect.poll(() => [host.dialled, manager.records.isDegraded(far.id)]).toEqual([2, false])
  // With the operation over, a count of 1 below means that the page was held back, not that the
  // check came too early.
  await expect.poll(() => manager.records.operation(far.id)).toBeUndefined()
  expect(host.shown).toBe(1)
  unsaved.resolve()
  await expect.poll(() => host.shown).toBe(2)
})

test('a page with unsaved work outlives the loss of its host, and comes back with it', async () => {
  const unsaved = Promise.withResolvers<void>()
  const { manager, remoteWindows, host, open } = openRemoteWindows({ unsaved, pageVerdict: null })
  const [window, other] = [open(), open()]
  // Gives up the host for the first window alone, so the other one is not named in any loss.
  const lose = () => manager.records.giveUp(far.id, [window.id], { error: 'nobody answered the question of the host' })
  const isBack = () => expect.poll(() => manager.getState(window.id).phase).toBe('connected')
  await remoteWindows.openHere(window, far, {})
  lose()
  await remoteWindows.openHere(window, far, {})
  await isBack()
  lose()
  // The first window is not asked to connect here: binding another window to the same host calls
  // landings.follow, which brings it back.
  await remoteWindows.openHere(other, far, {})
  await isBack()
  // Two pages were loaded: the first openHere of window and that of other. Both returns of window
  // kept its page, and no recovery screen was shown.
  expect(host).toMatchObject({ shown: 2, landed: 0 })
  lose()
  unsaved.resolve()
  await expect.poll(() => host.landed).toBe(1)
})

test('a host is not taken from a window whose page has unsaved work, unless the person gives that up', async () => {
  const { manager, remoteWindows, host, open } = openRemoteWindows({ unsaved: Promise.withResolvers<void>() })
  const window = open()
  await remoteWindows.openHere(window, far, {})
  // leaveHost puts its questions before any window leaves, so the refusal keeps the binding.
  await expect(remoteWindows.leaveHost(far.id)).rejects.toThrow('has changes that are not saved')
  expect(manager.getBinding(window.id)).toBeDefined()
  host.isGivenUp = true
  await remoteWindows.leaveHost(far.id)
  expect(manager.getBinding(window.id)).toBeUndefined()
})

test('a host that a window leaves for another one gives the sign-in back, unless a further window is there', async () => {
  const { remoteWindows, open, released } = openRemoteWindows()
  const [first, second] = [open(), open()]
  await remoteWindows.openHere(first, far, {})
  await remoteWindows.openHere(second, far, {})
  // The release of first finds second still bound to far, so the sign-in stays.
  await remoteWindows.openHere(first, near, {})
  // Same host again: release compares config ids, finds them equal and takes nothing back.
  await remoteWindows.openHere(second, far, {})
  expect(released).toEqual([])
  // No window is left on far now, so its sign-in is released, once.
  await remoteWindows.openHere(second, near, {})
  await expect.poll(() => released).toEqual(['far'])
})

test('forwarded ports are opened again when their host is back, and not when the window has left it', async () => {
  const { manager, remoteWindows, open, forwards } = openRemoteWindows()
  const window = open()
  await remoteWindows.openHere(window, far, {})
  // Leaving far closes forwards [1]. They are not reopened, since the window is now bound to near.
  await remoteWindows.openHere(window, near, {})
  manager.records.degrade(near.id)
  // The reconnect to near closes [2] and opens it again over the new connection; a 1 in the list
  // would mean that far's ports had followed the window.
  await expect.poll(() => forwards.reopened).toEqual([2])
})

test('a window whose person does not say which account its host is to use leaves it, and asks no more', async () => {
  const { manager, remoteWindows, open, account } = openRemoteWindows()
  const window = open()
  await remoteWindows.openHere(window, far, {})
  account.isRefused = true
  manager.records.degrade(far.id)
  await expect.poll(() => manager.getState(window.id).phase).toBe('disconnected')
  manager.records.wait(window.id, far.id, { surface: 'recovery', postConnectRoute: '#/' })
  await expect.poll(() => manager.getState(window.id).phase).toBe('disconnected')
  // One request from openHere, one from the reconnect after degrade and one from the wait. A retry
  // after either refusal would push the count higher.
  expect(account.asked).toBe(3)
})
