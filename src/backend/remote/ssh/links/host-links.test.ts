/*
 * Exercises shared links, tunnels and update sessions against an SSH host that each test opens for
 * itself, and skips where none can be had. The registry gets the real factories, with only the
 * health check, hints, prompting check and forward retargeting replaced. Tests then break, silence
 * or refuse connections and judge the result by the host's own counts of sign-ins, clients and
 * processes. Those counts lag behind the calls, hence the polling.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { dirname, join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { serverFiles } from '#common/remote/server-files.ts'
import { shellQuote } from '#common/text/shell-quote.ts'
import { entryFile } from '#backend/foundation/entries.ts'
import { missingSshHost, type SshHost } from '#test/kit/ssh-host.ts'
import { HttpReadyTimeoutError, type WaitForRemoteHealth } from '#backend/remote/server-health.ts'
import { createCredentialMemory, type SshPrompter } from '../askpass/credentials.ts'
import { passwordAskpass } from '../askpass/handles.ts'
import { openProbeTunnel, openSshTunnel } from '../forward/tunnel.ts'
import { runSsh } from '../run-ssh.ts'
import type { Probe } from '../session/probing-session.ts'
import { SshCommandExecutor } from '../ssh-executor.ts'
import { createPerson, openHost } from '../testing/signing-in.ts'
import type { HostLinkFactories } from './host-link.ts'
import { SshHostLinkRegistry } from './host-links.ts'
import { createSshFactories } from './ssh-factories.ts'

const skipReason = missingSshHost()
afterEach(() => void vi.unstubAllEnvs())

/** A server that listens on the host's loopback interface. */
async function startDaemon() {
  const server = createServer((_request, response) => response.end('{}'))
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  return {
    port: (server.address() as AddressInfo).port,
    async [Symbol.asyncDispose]() {
      // `close` waits for open connections, and `fetch` may keep some alive, so they are cut
      // first.
      server.closeAllConnections()
      await new Promise((resolve) => server.close(resolve))
    },
  }
}

const waitForHealth: WaitForRemoteHealth = async (base) => {
  const { ok } = await fetch(`${base}/api/health`)
  return ok ? { latencyMs: 1 } : Promise.reject(new Error('no answer'))
}

function createRegistry(changes: Partial<HostLinkFactories> = {}) {
  // Collects the arguments of each retargeting: forward key, old local port, new target.
  const retargeted: unknown[] = []
  const factories = createSshFactories({
    waitForHealth,
    canPrompt: async () => true,
    retargetForward: (...args) => void retargeted.push(args),
    // With no hints, a link starts out not knowing the host's system or the server's last port.
    readHints: () => ({}),
    saveHints() {},
  })
  // `changes` comes last, so a test can override single factories.
  return { retargeted, registry: new SshHostLinkRegistry({ ...factories, ...changes }) }
}

test.skipIf(skipReason)(
  'windows on one host share a sign-in and a tunnel, also after the connection broke',
  async () => {
    await using host = await openHost()
    await using daemon = await startDaemon()
    const person = createPerson(host.password)
    const credentials = { prompter: person.prompter, memory: createCredentialMemory() }
    const { registry, retargeted } = createRegistry()

    // Config and credentials match, so both uses get one link, with a `refCount` of 2.
    const leases = await Promise.all([1, 2].map(() => registry.acquire(host.config, credentials, 'f')))
    // The first call sets `pendingMaster` before it yields, so the second waits for the same
    // sign-in instead of starting another.
    const masters = await Promise.all(leases.map((lease) => lease.ensureMaster(undefined)))
    expect(masters[1]).toBe(masters[0])
    const [first, second] = await Promise.all(leases.map((lease) => lease.openTunnel(daemon.port, undefined)))
    expect(second).toBe(first)
    expect(await fetch(`http://127.0.0.1:${first!.localPort}`).then((response) => response.text())).toBe('{}')
    // Joining counts as a further use of the link, so it needs a release of its own below.
    const joined = registry.joinLive(host.config, credentials)!
    expect(joined.tunnel).toBe(first)

    // Nobody tells the registry of this: the link keeps the dead master until `ensureMaster`
    // checks it and makes another.
    for (const { pid } of host.listClients()) process.kill(pid, 'SIGKILL')
    const [lease] = leases as [(typeof leases)[0]]
    await expect.poll(() => host.listClients()).toEqual([])
    const master = await lease.ensureMaster(undefined)
    expect(master.controlPath).not.toBe(first!.controlPath)
    // The link still holds the old tunnel, whose control path isn't the new master's, so it can't
    // be joined until `openTunnel` replaces it.
    expect(registry.joinLive(host.config, credentials)).toBeUndefined()
    const third = await lease.openTunnel(daemon.port, undefined)
    expect(await fetch(`http://127.0.0.1:${third.localPort}`).then(({ status }) => status)).toBe(200)
    // Only the replacement retargets, because the first tunnel had no predecessor. Windows keep
    // loading through the first port, which now leads to the third tunnel.
    expect(retargeted).toEqual([['f', first!.localPort, third.localPort]])

    // Also where nobody is there to ask, the answer is known.
    const unattended = await registry.acquire(host.config, { memory: credentials.memory }, 'f')
    await master.cleanup()
    await unattended.ensureMaster(undefined)
    expect(person.asked).toHaveLength(1)
    // One sign-in at the start, one after the kill and one after `cleanup` make three. The tunnels
    // add none, as they go through the master.
    await expect.poll(() => host.signIns()).toEqual({ accepted: 3, failed: 0 })

    // Four uses are given back here; the last one closes the link, which points the forward at no
    // port.
    await Promise.all([...leases, joined, unattended].map((use) => use.release()))
    expect(retargeted.at(-1)).toEqual(['f', third.localPort, undefined])
    expect(existsSync(dirname(master.controlPath!))).toBe(false)
    await expect.poll(() => host.listClients()).toEqual([])
  },
)

test.skipIf(skipReason)('a host that is silent on its old connection is reached by a new one', async () => {
  await using host = await openHost()
  const { prompter } = createPerson(host.password)
  const { registry } = createRegistry()
  const lease = await registry.acquire(host.config, { prompter, memory: createCredentialMemory() }, 'f')
  const master = await lease.ensureMaster(undefined)
  // The host still answers, so this must leave the master in place.
  await lease.dropSilentMaster(undefined)
  expect(await lease.ensureMaster(undefined)).toBe(master)

  await host.fallSilent()
  await lease.dropSilentMaster(undefined)
  const { controlPath } = await lease.ensureMaster(undefined)
  // No askpass is passed, so the command depends on the new master's connection.
  const executor = new SshCommandExecutor(host.config, undefined, undefined, controlPath)
  expect(await executor.execFile('true', [])).toMatchObject({ exitCode: 0 })
  await lease.release()
})

test.skipIf(skipReason)('a window that closes while the person is asked ends the sign-in', async () => {
  await using host = await openHost()
  const asked = Promise.withResolvers<void>()
  const prompter: SshPrompter = {
    isOpen: () => true,
    ask(_request, signal) {
      asked.resolve()
      // The question stays open until it is aborted, so the release below surely comes in the
      // middle of the sign-in.
      return new Promise((resolve) => signal.addEventListener('abort', () => resolve({ type: 'cancel' })))
    },
  }
  const { registry } = createRegistry()
  const lease = await registry.acquire(host.config, { prompter, memory: createCredentialMemory() }, 'f')
  const master = lease.ensureMaster(undefined)
  await asked.promise
  // This is the link's only use, so its release aborts the sign-in and waits for it to end. The
  // rejection is awaited alongside, so that it is handled when it comes.
  await Promise.all([lease.release(), expect(master).rejects.toThrow('The connection to the host was closed')])
  await expect.poll(() => host.listClients()).toEqual([])
  await expect.poll(() => host.signIns()).toEqual({ accepted: 0, failed: 0 })
})

/**
 * Exit code 4 differs from the usual 0 and 1, which shows that the script's own status comes
 * through. `takeStages` finds no stages and hands everything back, so the output stays whole.
 */
const probe: Probe = {
  script: 'echo "HOME=$HOME"; exit 4',
  takeStages: (rest) => ({ stages: [], rest }),
  onStage() {},
  log: { warn() {} },
}

test.skipIf(skipReason)('one connection answers a probe and then carries the tunnel', async () => {
  await using host = await openHost()
  await using daemon = await startDaemon()
  const { config, home, password } = host
  const askpass = await passwordAskpass(password, { target: config, exec: runSsh })
  const way = await openProbeTunnel(config, daemon.port, askpass, 'posix', probe, undefined, waitForHealth)
  expect(await way.answer).toEqual({ output: `HOME=${home}`, exitCode: 4 })
  const tunnel = await way.serve(undefined)
  expect(await fetch(`http://127.0.0.1:${tunnel.localPort}`).then(({ status }) => status)).toBe(200)
  // The probe and the tunnel together took a single sign-in.
  await expect.poll(() => host.signIns()).toEqual({ accepted: 1, failed: 0 })
  expect(tunnel.isDead()).toBe(false)
  await host.drop()
  await expect.poll(() => tunnel.isDead()).toBe(true)
  await askpass?.cleanup()
})

test.skipIf(skipReason)('a tunnel that the host refuses says why', async () => {
  await using host = await openHost({ settings: ['AllowTcpForwarding no'] })
  await using daemon = await startDaemon()
  const { config, password } = host
  const askpass = await passwordAskpass(password, { target: config, exec: runSsh })
  const open = openSshTunnel(config, daemon.port, askpass, undefined, 'no-command', undefined, async (base) => {
    // A request has to go through the tunnel before the host can refuse it. The error thrown next
    // plays a health check that ran out of time.
    await fetch(base).catch(() => {})
    throw new HttpReadyTimeoutError(base, 1)
  })
  const refusal = expect.stringContaining('administratively prohibited') as string
  await expect(open).rejects.toMatchObject({ name: 'HttpReadyTimeoutError', sshStderr: refusal })
  await askpass?.cleanup()
})

/** Puts our Orbiter at the place where an install has it. */
function installOrbiter(host: SshHost, remoteDirName: string) {
  // Quoted, since both paths end up in a shell script and may contain blanks.
  const [runtime, orbiter] = [process.execPath, entryFile('orbiter')].map(shellQuote)
  host.write(join(remoteDirName, serverFiles.orbiter), `#!/bin/sh\nexec ${runtime} ${orbiter} "$@"\n`, 0o755)
}

test.skipIf(skipReason)('where clients share no connection, one session runs all commands of an install', async () => {
  // The blank in the home's name tests the quoting of remote paths.
  await using host = await openHost({ homeName: 'a tester' })
  const person = createPerson(host.password)
  const credentials = { prompter: person.prompter, memory: createCredentialMemory() }
  // Without masters each client signs in by itself, and `openUpdateSession` returns sessions only
  // in this case.
  const { registry } = createRegistry({ hasMaster: () => false })
  const lease = await registry.acquire(host.config, credentials, 'f')
  const spec = { ...probe, remoteDirName: '.orvane-server' }
  const sniff = async () => {
    const { exitCode } = await new SshCommandExecutor(host.config, lease.askpass).execFile('true', [])
    return exitCode !== 0
  }
  // The host's system isn't known yet, so no session is even started.
  expect(await lease.openUpdateSession(spec, undefined)).toBeUndefined()
  expect(await lease.detectWindowsTarget(sniff)).toBe(false)
  // The host is now known as POSIX, but the Orbiter isn't installed there yet, so the session
  // doesn't become ready.
  expect(await lease.openUpdateSession(spec, undefined)).toBeUndefined()

  installOrbiter(host, spec.remoteDirName)
  // A session that isn't over would be reused, so any leftover is ended to make the next call
  // start one that finds the Orbiter.
  await lease.liveUpdateSession()?.end()
  const hold = (await lease.openUpdateSession(spec, undefined))!
  const { session } = hold
  expect(await session.answer).toEqual({ output: `HOME=${host.home}`, exitCode: 4 })
  const executor = session.executor!
  expect(await executor.execFile('sh', ['-c', 'echo out; echo err >&2; exit 3'])).toEqual({
    stdout: 'out\n',
    stderr: 'err\n',
    exitCode: 3,
  })
  // A missing program rejects, whereas one that runs and fails resolves with its exit code, as
  // above.
  await expect(executor.execFile('/no/such/program', [])).rejects.toMatchObject({ code: 'ENOENT' })
  expect(await executor.execFile('sleep', ['600'], 50)).toMatchObject({
    exitCode: 1,
    stderr: 'sleep timed out after 50ms',
  })
  const source = join(host.clientHome, 'source')
  // Seven bytes don't divide the usual power-of-two chunk sizes, so a lost chunk or two swapped
  // neighbours would change the content.
  writeFileSync(source, Buffer.alloc(5_000_000, 'abcdefg'))
  await executor.copyToRemote(source, join(host.home, 'copy'))
  expect(readFileSync(join(host.home, 'copy')).equals(readFileSync(source))).toBe(true)
  expect((await executor.execFile('cat', [join(host.home, 'copy')])).stdout).toHaveLength(5_000_000)
  // The system check and the sessions signed in separately, but the memory answered after the
  // first question.
  expect(person.asked).toHaveLength(1)

  hold.release()
  await lease.release()
  await expect.poll(() => [host.listClients(), host.listProcesses()]).toEqual([[], []])
})
