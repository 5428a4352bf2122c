import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createAccountHttp } from '#backend/account/account-http.ts'
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { listOwnFiles } from '#backend/foundation/files/own-files.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { createRelaySshDialer, type RelayDialer, type RelayExit } from '#backend/remote/ssh/relay-dialer.ts'
import { openAppDatabase } from '#backend/storage/app-database.ts'
import { startAccountService } from '#test/kit/account-service.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { startRelay } from '#test/kit/relay.ts'
import { skipWithout } from '#test/kit/system-programs.ts'
import { generateKey, publicKeyBlob } from './openssh-key.ts'
import { guardAgainstOrphans } from './orphan-dial.ts'
import { parseRelayHostKeys } from './relay-host-keys.ts'
import { createRemoteAccessTunnel, type RemoteAccessTunnelOptions } from './remote-access-tunnel.ts'
import { createTunnelApi } from './tunnel-api.ts'
import { createTunnelKeyFile } from './tunnel-key.ts'
import { acceptRegistration } from './tunnel-session.ts'

const { logger } = createRecordingLogger()
const never = 3_600_000

/** Opens a tunnel whose connections are played by the test. With `refusal` each ends at once. */
async function openTunnel(more: Partial<RemoteAccessTunnelOptions> = {}) {
  const stack = new AsyncDisposableStack()
  onTestFinished(() => stack.disposeAsync())
  const dataDir = join(stack.use(temporaryFolder({ 'my data/x': '' })).path, 'my data')
  const [relay, service] = [stack.use(await startRelay()), stack.use(await startAccountService())]
  service.routes.unshift(relay.route)
  const db = stack.adopt(openAppDatabase(join(dataDir, 'app.db')), (opened) => opened.close())
  const world = {
    user: undefined as { id: string; token: string } | undefined,
    refusal: undefined as 'auth' | 'sign-in' | undefined,
    running: new Set<(exit: RelayExit) => void>(),
    signIn: (name: string) => (world.user = { id: `id-${name}`, token: service.addAccount(name) }),
    drop(why?: 'auth' | 'sign-in') {
      const tests = { signInEnded: () => why === 'sign-in', authRefused: () => why === 'auth' }
      for (const onExit of world.running) onExit({ code: 255, signal: null, errorOutput: '', ...tests })
      world.running.clear()
    },
  }
  world.signIn('ada')
  const dialer: RelayDialer = {
    dial({ onExit }) {
      world.running.add(onExit)
      if (world.refusal) queueMicrotask(() => world.drop(world.refusal))
      return { pid: undefined, stop: async () => void world.running.delete(onExit) }
    },
  }
  const create = () =>
    stack.adopt(
      createRemoteAccessTunnel({
        db,
        dataDir,
        logger,
        dialer,
        events: new BackendEventEmitter(),
        api: createTunnelApi(createAccountHttp({ apiUrl: service.url, fetch })),
        account: {
          getAccessToken: () => world.user?.token,
          getUserId: async () => world.user?.id ?? null,
          getOrgId: async () => null,
          confirmRejected: async () => true,
        },
        consoleUrl: relay.env.ORVANE_RELAY_URL,
        relayHostKeys: parseRelayHostKeys(relay.env.ORVANE_RELAY_HOST_KEYS),
        getLocalServerPort: () => 1,
        dropDeviceGrants: async () => {},
        times: { settleMs: 1, fastRetryMs: [1], slowRetryMs: never, slowJitterMs: 0, upTimeResetMs: never },
        ...more,
      }),
      (created) => created.dispose(),
    )
  const tunnel = create()
  const reach = (state: object) => vi.waitFor(() => expect(tunnel.getState()).toMatchObject(state), 60_000)
  const countRegistrations = () => service.requests.filter((line) => line === 'POST /v1/tunnels').length
  return { tunnel, create, reach, world, relay, service, db, countRegistrations }
}

test('OpenSSH reads our key, no page does, and a damaged one is replaced', ({ skip }) => {
  skipWithout('ssh', skip)
  using folder = temporaryFolder()
  const file = createTunnelKeyFile(folder.path, logger)
  const { privateKeyPath: path, publicKeyLine, fingerprint } = file.load()
  expect(String(execFileSync('ssh-keygen', ['-y', '-f', path])).trim()).toBe(publicKeyLine)
  expect(String(execFileSync('ssh-keygen', ['-l', '-f', path]))).toContain(fingerprint)
  expect(statSync(path).mode & 0o777).toBe(0o600)
  expect(listOwnFiles().at(-1)).toMatch(/id_ed25519_tunnel$/)
  expect(file.load().fingerprint).toBe(fingerprint)
  writeFileSync(path, Buffer.from('openssh-key-v1\0\0').toString('base64'))
  expect(file.load().fingerprint).not.toBe(fingerprint)
  file.dispose()
})

const id = '3f2b8c1e-0000-4000-8000-00000000000a'
const accept = (more: object) =>
  acceptRegistration(
    { id, url: `${id}.relay.example`, sshHost: 'relay.example', sshPort: 22, ...more },
    { consoleUrl: 'https://console.example', logger },
  )

test.each([
  { id: '-oProxyCommand=x' },
  { url: `https://${id}.relay.example/path` },
  { url: `https://ada@${id}.relay.example` },
  { url: `https://other.relay.example` },
  { url: `https://${id}.evil-relay.example` },
])('a registration with %o is refused', (more) => {
  expect(() => accept(more)).toThrow(/^identity returned/)
})

test('an address is always HTTPS, and a share link of another origin is dropped', () => {
  const accepted = accept({ url: `http://${id}.relay.example`, shareUrl: 'https://console.example.evil/x' })
  expect(accepted).toEqual({
    sessionId: id,
    sshHost: 'relay.example',
    sshPort: 22,
    base: `https://${id}.relay.example`,
  })
})

test('without host keys nothing is stored or sent', async () => {
  const { tunnel, db, service } = await openTunnel({ relayHostKeys: new Map() })
  await expect(tunnel.enable()).rejects.toThrow('No relay is set up')
  expect([tunnel.getState(), db.getSettings(), service.requests]).toEqual([
    { status: 'off', unavailable: true },
    [],
    [],
  ])
})

test('the real ssh does not go through a relay with another host key', async ({ skip }) => {
  skipWithout('ssh', skip)
  const other = `localhost ssh-ed25519 ${publicKeyBlob(generateKey().publicKey).toString('base64')}`
  const { tunnel, relay } = await openTunnel({
    dialer: createRelaySshDialer(),
    relayHostKeys: parseRelayHostKeys(other),
    times: { settleMs: never, fastRetryMs: [never], slowRetryMs: never, slowJitterMs: 0, upTimeResetMs: never },
  })
  const error = 'ssh exited before the tunnel came up (code 255)'
  expect(await tunnel.enable()).toMatchObject({ status: 'reconnecting', error })
  expect(relay.countForwards()).toBe(0)
})

test.each([
  { answer: { code: 'tunnel_session_limit', message: 'Too many' }, errorKind: 'session-limit' },
  { answer: { error: 'Too many' }, errorKind: undefined },
])('a registration that is refused three times with $answer waits', async ({ answer, errorKind }) => {
  const { tunnel, reach, service, countRegistrations } = await openTunnel()
  service.routes.unshift(({ request }) => (request.method === 'POST' ? [400, answer] : undefined))
  await tunnel.enable()
  await reach({ status: 'waiting', error: 'Too many' })
  expect([tunnel.getState().errorKind, countRegistrations()]).toEqual([errorKind, 3])
  service.routes.shift()
  tunnel.retryNow()
  await reach({ status: 'active' })
})

test('a rejected token is not sent again, and the next sign-in brings the tunnel up', async () => {
  const { tunnel, reach, service, world, countRegistrations } = await openTunnel()
  service.revoke(world.user!.token)
  expect(await tunnel.enable()).toMatchObject({ status: 'waiting' })
  expect(await tunnel.enable()).toMatchObject({ status: 'waiting' })
  expect(countRegistrations()).toBe(1)
  world.signIn('ada')
  await tunnel.onAuthChanged({ authenticated: true })
  await reach({ status: 'active' })
})

test('a session outlives drops and a sign-out, but not a relay that keeps refusing it', async () => {
  const { tunnel, reach, world, relay } = await openTunnel()
  const { sessionId } = await tunnel.enable()
  world.user = undefined
  await tunnel.onAuthChanged({ authenticated: false })
  world.drop()
  expect(await tunnel.validateConnectToken(relay.issueConnectToken('id-ada', sessionId!))).toEqual({
    status: 'invalid',
  })
  await reach({ status: 'active', sessionId })
  world.drop('sign-in')
  expect(tunnel.getState()).toMatchObject({ status: 'waiting', sessionId })

  world.refusal = 'auth'
  await vi.waitFor(() => {
    tunnel.retryNow()
    expect(relay.sessions.has(sessionId!)).toBe(false)
  }, 60_000)
  world.refusal = undefined
  tunnel.retryNow()
  await reach({ status: 'active' })
  expect(relay.sessions.size).toBe(1)
})

test('another account turns remote access off, also when it signed in between two runs', async () => {
  const { tunnel, create, world, relay } = await openTunnel()
  await tunnel.enable()
  world.signIn('eve')
  await tunnel.onAuthChanged({ authenticated: true })
  expect([tunnel.getState().status, world.running.size, relay.sessions.size]).toEqual(['off', 0, 0])

  expect(await tunnel.enable()).toMatchObject({ status: 'active' })
  await tunnel.dispose()
  world.signIn('ada')
  const next = create()
  await next.resume()
  expect([next.getState().status, world.running.size]).toEqual(['off', 0])
})

test('turning off during a registration leaves no session and no process', async () => {
  const { tunnel, service, relay, world } = await openTunnel()
  service.routes.unshift(async ({ request }) => {
    if (request.method === 'POST') await tunnel.disable()
    return undefined
  })
  expect(await tunnel.enable()).toEqual({ status: 'off' })
  expect([relay.sessions.size, world.running.size]).toEqual([0, 0])
})

test('a token is unavailable while the identity service is, and a capability says whose it is', async () => {
  const { tunnel, service, relay } = await openTunnel()
  const { sessionId } = await tunnel.enable()
  const verdict = await tunnel.validateCapabilityToken(relay.issueConnectToken('id-eve', sessionId!))
  expect(verdict).toEqual({ status: 'ok', scope: 'read', callerUserId: 'id-eve', isOwner: false })
  service.routes.unshift(() => [503])
  expect(await tunnel.validateConnectToken('token')).toEqual({ status: 'unavailable' })
})

test('the ssh of a back end that was killed is ended by the next one', async () => {
  using folder = temporaryFolder()
  const child = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'])
  onTestFinished(() => void child.kill('SIGKILL'))
  const dialer = { dial: () => ({ pid: child.pid, stop: async () => {} }) }
  guardAgainstOrphans(dialer, folder.path, logger).dial({} as never)
  await vi.waitFor(() => expect(existsSync(join(folder.path, 'tunnel/ssh-process.json'))).toBe(true), 60_000)
  const exited = once(child, 'exit')
  await guardAgainstOrphans(dialer, folder.path, logger).endOrphan()
  expect(await exited).toEqual([null, 'SIGTERM'])
})
