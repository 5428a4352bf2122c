/*
 * Runs the SSH resolver of a desktop against SSH hosts that are opened for the test, and checks
 * what it answers, which stages it reports and what it leaves behind on the host. A small desktop
 * offers a build that is kept in an object the tests can change, so one open resolver can meet a
 * new, damaged or broken build. The tests cover a server's whole life from an empty host to a
 * deliberate stop, the ways layers reach a host, the update lock, and the messages of failed
 * connects. Steps within a test build on each other: later ones rely on the server, the folders
 * and the open connections that earlier ones left.
 */
import { randomUUID } from 'node:crypto'
import { chmodSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import type { ConnectStage, StageProgress } from '#common/remote/connect-progress.ts'
import { defaultServerDirName, serverFiles } from '#common/remote/server-files.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { missingSshHost } from '#test/kit/ssh-host.ts'
import type { ConnectOptions } from '../connection-resolver.ts'
import { createRemoteServerBuildSource } from '../install/source/build-source.ts'
import { describeLayers, downloadWithFetch, startLayerStore } from '../install/testing/layer-store.ts'
import { packSmallBuild, smallBuildFiles } from '../install/testing/small-build.ts'
import { createUpdateLockClient } from '../install/update-lock.ts'
import { createCredentialMemory } from '../ssh/askpass/credentials.ts'
import { createPerson, openHost } from '../ssh/testing/signing-in.ts'
import { openDesktop } from '../testing/open-desktop.ts'
import { openHostAccess } from './host-access.ts'

/**
 * One answer for the whole run: when SSH hosts can't be opened here, the tests are skipped instead
 * of failing.
 */
const skipReason = missingSshHost()
// The last test changes PATH. This puts it back even when an expectation fails before the test
// does so itself.
afterEach(() => void vi.unstubAllEnvs())

const orbiter = fileURLToPath(new URL('../../../orbiter/main.ts', import.meta.url))

/** A build that starts at once, and runs the Orbiter of this checkout. */
const packBuild = (folder: string, build: string) => {
  // With `exec`, the program takes the place of the shell, so signals and the exit code belong to
  // it directly. The single quotes let both paths contain spaces.
  const run = `#!/bin/sh\nexec '${process.execPath}' '${orbiter}' "$@"\n`
  // The spread comes first, so the `orbiter` entry given here wins over one of the same name from
  // the small build.
  return packSmallBuild(folder, { ...smallBuildFiles(build), orbiter: { 'bin/orvane-orbiter': run } })
}

/** A desktop whose build is small. */
function openSmallDesktop(options: Parameters<typeof openDesktop>[1] = {}) {
  const folder = temporaryFolder()
  // `release` changes this very object instead of making a new one. That is how a resolver that is
  // already open comes to offer another version.
  const offered = { version: 'first', layers: packBuild(folder.path, 'first') }
  const desktop = openDesktop(offered, options)
  onTestFinished(async () => {
    // The desktop goes first, since the layers it offers lie in the folder.
    await desktop.dispose()
    folder.remove()
  })
  const release = (version: string) => {
    Object.assign(offered, { version, layers: packBuild(folder.path, version) })
  }
  return { resolver: desktop.resolver, offered, release }
}

test.skipIf(skipReason).each([{ hasMaster: true }, { hasMaster: false }])(
  'an empty host serves its page on a local port, after one password (shared connections: $hasMaster)',
  async ({ hasMaster }) => {
    // The space in the name of the home folder makes paths on the host fail if they are not
    // quoted.
    await using host = await openHost({ homeName: 'a tester' })
    // Both desktops of this test get the same object, so the second one starts with what the first
    // one noted in it.
    const hints = {}
    const { resolver, release } = openSmallDesktop({ hasMaster, hints })
    const person = createPerson(host.password)
    const credentials = { prompter: person.prompter, memory: createCredentialMemory() }
    const stages: ConnectStage[] = []
    const connect = (options: ConnectOptions = {}) =>
      resolver.start(
        host.config,
        credentials,
        new AbortController().signal,
        ({ stage }) => {
          // A stage can be reported many times in a row. Only changes are kept, which leaves the
          // order of the stages.
          if (stages.at(-1) !== stage) stages.push(stage)
        },
        options,
      )
    const ask = async (port: number) => (await fetch(`http://127.0.0.1:${port}/`)).json()

    const first = await connect()
    expect(first).toMatchObject({ token: 'secret-token', uiMode: 'host', daemonStarted: expect.any(Number) as number })
    expect(await ask(first.localPort)).toMatchObject({ build: 'first' })
    // On an empty host each of these stages must come exactly once and in this order. `detecting`
    // is left out of the comparison.
    expect(stages.filter((stage) => stage !== 'detecting')).toEqual([
      'probing',
      'uploading',
      'extracting',
      'starting',
      'tunneling',
    ])
    const joined = await resolver.attachLive(host.config, credentials, first, new AbortController().signal)
    expect(joined).toMatchObject({ localPort: first.localPort, daemonStarted: first.daemonStarted })
    // Gives up only the joined use. The next connect still finds the same port and the same
    // server.
    await joined!.cleanup()
    const second = await connect()
    // An equal start time shows that the server kept running, and an equal port that both
    // connections share one forward.
    expect(second).toMatchObject({ localPort: first.localPort, daemonStarted: first.daemonStarted })

    // A server that works is not replaced by a connect, but by an update that was brought before.
    release('second')
    await (await connect()).cleanup()
    expect(await ask(first.localPort)).toMatchObject({ build: 'first' })
    const signal = new AbortController().signal
    const prepared = await resolver.prepareUpdate(host.config, credentials, signal, () => {}, {})
    expect(prepared).toMatchObject({ needsInstall: true, probeVersion: 'first' })
    // `replaceRunning` is what lets this connect swap the running server. The plain connect above
    // left the first build in place.
    const updated = await connect({ prepared, replaceRunning: true })
    expect(prepared.spent).toBe(true)
    // Discarding an update that was already used must not take away the server it became: the page
    // below still has to come from the second build.
    await prepared.discard()
    expect(updated).toMatchObject({ localPort: first.localPort })
    expect(await ask(first.localPort)).toMatchObject({ build: 'second' })

    const lock = createUpdateLockClient((...request) => resolver.runUpdateLockOp(...request))
    const claim = { owner: 'ada', host: 'desk', startedAt: 'now' }
    expect(await lock.tryAcquire(host.config, credentials, claim)).toEqual({ acquired: true })
    await lock.release(host.config, credentials, 'ada')

    // The next start of the desktop signs in once, whether or not connections are shared.
    const { accepted } = host.signIns()
    const next = openSmallDesktop({ hasMaster, hints })
    const { password } = host
    // Gives the password directly and not through the prompter, so this connect adds nothing to
    // what the person was asked.
    const again = await next.resolver.start(host.config, { password }, signal, () => {}, {})
    expect(await ask(again.localPort)).toMatchObject({ build: 'second' })
    expect(host.signIns().accepted).toBe(accepted + 1)
    await again.cleanup()

    await resolver.stopServer(host.config, credentials, undefined, {})
    await expect(connect({ respectDeliberateStop: true })).rejects.toThrow('was stopped on purpose')
    // One question for all connects, the update, the lock and the stop, because they share one
    // credential memory.
    expect(person.asked).toHaveLength(1)
    await Promise.all([first, second, updated].map((each) => each.cleanup()))
    // The SSH clients may end a moment after the cleanups have returned, hence the polling.
    await expect.poll(() => host.listClients()).toEqual([])
  },
)

test.skipIf(skipReason)(
  'a host fetches the layers from their store, and gets them uploaded when it cannot',
  async () => {
    await using host = await openHost()
    using folder = temporaryFolder()
    const { address, state } = await startLayerStore(folder.path)
    const signal = new AbortController().signal
    const credentials = { password: host.password }
    const takeLayers = (isHost: boolean) => {
      // `splice(0)` empties the record, so each call sees just the requests since the last one.
      // The filter drops requests for manifests and those of the other side.
      const taken = state.asked.splice(0).filter((each) => each.isHost === isHost && each.path.endsWith('.tar.gz'))
      return taken.map(({ path }) => basename(path)).toSorted()
    }
    function release(version: string, hasMaster: boolean) {
      const layers = packBuild(folder.path, version)
      // Version and architecture are part of the name, so each release gets a manifest of its own
      // beside the layers in the store's folder.
      const manifest = `orvane-server-${version}-linux-${process.arch}.manifest.json`
      writeFileSync(join(folder.path, manifest), describeLayers(layers))
      const source = createRemoteServerBuildSource({
        appPath: folder.path,
        logger: createRecordingLogger().logger,
        isPackaged: true,
        r2PublicUrl: address,
        channel: 'stable',
        appVersion: version,
        buildId: null,
        userDataPath: join(folder.path, 'user'),
        download: downloadWithFetch,
        packLayers: async () => {},
      })
      const desktop = openDesktop({ version, layers }, { source, hasMaster })
      onTestFinished(() => desktop.dispose())
      return { resolver: desktop.resolver, files: layers.map(({ tarballPath }) => basename(tarballPath)).toSorted() }
    }

    const first = release('first', true)
    const connect = () => first.resolver.start(host.config, credentials, signal, () => {}, {})
    // Neither way can work now: the host gets damaged layers, and so does the desktop that would
    // upload them instead.
    state.damagedFor = 'everybody'
    await expect(connect()).rejects.toThrow('Unable to download the remote-server first')
    // The folder exists but is empty, so a failed delivery left no half-arrived layers in it.
    expect(readdirSync(join(host.home, defaultServerDirName))).toEqual([])
    // Forgets the requests of the failed attempt, which would otherwise be counted among those of
    // the next one.
    state.asked = []
    state.damagedFor = 'hosts'
    const connection = await connect()
    // Hosts get damaged layers, so the desktop has to download each layer itself and upload it.
    expect(takeLayers(false)).toEqual(first.files)

    state.damagedFor = 'nobody'
    // Through the one session that is held where clients can't share a connection.
    const { resolver, files } = release('second', false)
    const pulled: StageProgress[] = []
    const note = (progress: StageProgress) => {
      if (progress.stage === 'downloading') pulled.push(progress)
    }
    const prepared = await resolver.prepareUpdate(host.config, credentials, signal, note, {})
    const bytes = prepared.layerFiles.reduce((sum, layer) => sum + layer.bytes, 0)
    // The last report must have reached the total, and the total must be the sum of just the
    // layers that this update brings.
    expect(pulled.at(-1)).toEqual({ stage: 'downloading', bytesDone: bytes, bytesTotal: bytes })
    // Layers that both versions have in common keep their file name and are already on the host,
    // so only the new ones are asked for.
    expect(takeLayers(true)).toEqual(files.filter((file) => !first.files.includes(file)))
    const options = { prepared, replaceRunning: true }
    const updated = await resolver.start(host.config, credentials, signal, () => {}, options)
    expect(await (await fetch(`http://127.0.0.1:${updated.localPort}/`)).json()).toMatchObject({ build: 'second' })
    // `takeLayers` emptied the record after the preparation. Starting the prepared update must
    // therefore not turn to the store again.
    expect(state.asked).toEqual([])
    await resolver.stopServer(host.config, credentials, undefined, {})
    await Promise.all([connection, updated].map((each) => each.cleanup()))
  },
)

test.skipIf(skipReason)('of two desktops that come at once, one brings the server to a host', async () => {
  // Without SFTP, one of the two desktops must still manage to upload the build.
  await using host = await openHost({ hasSftp: false })
  const connect = async () => {
    // Each side has a desktop of its own, so only the lock on the host can keep the two apart.
    const { resolver } = openSmallDesktop()
    const lock = createUpdateLockClient((...request) => resolver.runUpdateLockOp(...request))
    const credentials = { password: host.password }
    const stages = new Set<ConnectStage>()
    const connection = await resolver.start(
      host.config,
      credentials,
      new AbortController().signal,
      ({ stage }) => void stages.add(stage),
      {
        async takeUpdateLock() {
          // A fresh owner each time, because a lock is released by its owner's name and both
          // desktops claim to be the same host.
          const claim = { owner: randomUUID(), host: 'desk', startedAt: 'now' }
          await lock.acquire(host.config, credentials, claim, {})
          return { owner: claim.owner, release: () => lock.release(host.config, credentials, claim.owner) }
        },
      },
    )
    await connection.cleanup()
    return { started: connection.daemonStarted, hasUploaded: stages.has('uploading') }
  }
  const [one, other] = await Promise.all([connect(), connect()])
  // The same start time means that both reached one server, not two that were started one after
  // the other.
  expect(one.started).toBe(other.started)
  // True only if exactly one of them uploaded. It fails when both did and when neither did.
  expect(one.hasUploaded).toBe(!other.hasUploaded)
})

test.skipIf(skipReason)(
  'a desktop that was killed while it updated a host does not wait there for itself',
  async () => {
    await using host = await openHost()
    const { resolver } = openSmallDesktop()
    const credentials = { password: host.password }
    const lock = createUpdateLockClient((...request) => resolver.runUpdateLockOp(...request))
    // Takes the lock and keeps it, as a desktop does that is killed in the middle of an update.
    await lock.acquire(host.config, credentials, { owner: 'killed', host: 'desk', startedAt: 'now' }, {})
    const waiting = new AbortController()
    const note = ({ stage }: StageProgress) => {
      // Ends the connect at the first sign of waiting, so a failure shows at once and not after a
      // long wait for the lock.
      if (stage === 'waiting-lock') waiting.abort(new Error('it waits'))
    }
    const options = { abandonedLockOwner: 'killed' }
    const connection = await resolver.start(host.config, credentials, waiting.signal, note, options)
    await connection.cleanup()
    expect(waiting.signal.aborted).toBe(false)
  },
)

test.skipIf(skipReason)('what keeps a server from being reached is said in words that help', async () => {
  // The folder `none` holds a single file called `x`. As the whole PATH it offers no program at
  // all.
  using programs = temporaryFolder({ 'none/x': '' })
  chmodSync(programs.path, 0o755)
  const replaceProgram = (name: string, script: string) =>
    writeFileSync(join(programs.path, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  replaceProgram('uname', 'echo SunOS sun4u')
  await using host = await openHost({ settings: ['AllowTcpForwarding no'] })
  const { resolver, offered } = openSmallDesktop()
  const connect = (config = host.config) =>
    resolver.start(config, { password: host.password }, new AbortController().signal, () => {}, {})

  // The replaced programs come first in the PATH of this host and hide the real ones, while all
  // others are still found.
  await using other = await openHost({ settings: [`SetEnv PATH=${programs.path}:/usr/bin:/bin`] })
  await expect(connect(other.config)).rejects.toThrow("Unsupported remote OS 'SunOS'. Supported: Linux, macOS (Darwin)")
  // Without this the connect would end at the unsupported system again and not get as far as
  // `mkdir`.
  rmSync(join(programs.path, 'uname'))
  replaceProgram('mkdir', 'echo "mkdir: cannot create directory: No space left on device" >&2; exit 1')
  await expect(connect(other.config)).rejects.toThrow(/^The disk of the host is full. Make room there/)
  const knownHostsPath = join(programs.path, 'known')
  // Files the keys of one host under the port of the other. The host then shows a key unlike the
  // known one.
  writeFileSync(knownHostsPath, other.hostKeys.replace(`:${other.config.sshPort}`, `:${host.config.sshPort}`))
  await expect(connect({ ...host.config, knownHostsPath })).rejects.toThrow(
    /^The host key of Test host has changed to SHA256:.*confirm it in the settings/,
  )
  const path = process.env.PATH!
  vi.stubEnv('PATH', join(programs.path, 'none'))
  await expect(connect()).rejects.toThrow('The program ssh is missing. Install the OpenSSH client')
  vi.stubEnv('PATH', path)

  const { layers } = offered
  // No layer has this digest, so the check on the host must turn the delivery down although the
  // bytes arrived well.
  offered.layers = layers.map((layer) => ({ ...layer, sha256: 'f'.repeat(64) }))
  await expect(connect()).rejects.toThrow(/^The server did not arrive whole on the host. Connect again to send it anew/)
  expect(readdirSync(join(host.home, defaultServerDirName)).filter((name) => name !== 'data')).toEqual([])
  const server = { 'server/index.js': `console.log('no such thing'); process.exit(3)` }
  Object.assign(offered, { version: 'broken', layers: packSmallBuild(programs.path, { ...smallBuildFiles(), server }) })
  // `[^]*` also matches line breaks, which `.` would not: the output of the server follows further
  // down in the message.
  await expect(connect()).rejects.toThrow(/^The server did not start\.[^]*no such thing/)
  Object.assign(offered, { version: 'first', layers })
  // The build is good again and its server starts, but this host forbids forwarding. The resolver
  // has to ask on the host to tell that from a dead server.
  await expect(connect()).rejects.toThrow('refuses to forward ports')
  rmSync(join(host.home, defaultServerDirName, serverFiles.version))
  // Makes the host look as if a newer version had left its data there, with no installed version
  // beside it.
  writeFileSync(join(host.home, defaultServerDirName, serverFiles.schema), '9')
  const access = await openHostAccess(host.config, { password: host.password })
  expect(access.windows).toBe(false)
  // Stops the server that the connect above had started, so the next one meets a host on which
  // none runs.
  await access.stopServer(defaultServerDirName, {})
  await access.release()
  await expect(connect()).rejects.toThrow(/^A newer Orvane has used this host/)
})
