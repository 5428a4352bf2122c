/*
 * Runs the install, probe and stop scripts against a local host with a home folder of its own, and
 * judges them by the files and processes they leave. A typical test packs small builds into a
 * temporary folder, installs them through `installOn`, then probes again to see what the host says
 * of itself. Each test opens its own host with `using`, so no state passes from one test to the
 * next. Within a test the order matters: later steps build on the stamps, assets and running
 * server that earlier ones left.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { defaultServerDirName, serverFiles } from '#common/remote/server-files.ts'
import { temporaryFolder, writeFiles, type Files } from '#test/kit/folders.ts'
import { isProcessAlive, waitUntil } from '#test/kit/processes.ts'
import { waitForRemoteHealth } from '../server-health.ts'
import { openLocalHost } from '../testing/local-host.ts'
import type { ServerLayer } from './layers/manifest.ts'
import { buildStopServerScript, type StopOptions } from './posix/running-server.ts'
import { runProbe } from './probe.ts'
import { isOwnServerAlive, readDaemonStamps, startRemoteDaemon } from '../uncalled/server-control.ts'
import { remoteDaemonPaths } from './server-layout.ts'
import { installOn } from './testing/install-on.ts'
import { packSmallBuild, smallBuildFiles } from './testing/small-build.ts'

const dirName = defaultServerDirName
/**
 * The scripts under test need a POSIX shell.
 */
const skip = process.platform === 'win32'

function openHost(options: Parameters<typeof openLocalHost>[0] = {}) {
  const host = openLocalHost(options)
  const root = join(host.home, dirName)
  return {
    ...host,
    root,
    read: (path: string) => readFileSync(join(root, path), 'utf8'),
    probe: () => runProbe(host.executor, dirName),
    // `remoteDaemonPaths` gets no root here, so its default has to be the folder that `dirName`
    // names.
    stop: (options: StopOptions = {}) =>
      host.executor.execFile('sh', ['-c', buildStopServerScript(remoteDaemonPaths(), options)]),
    [Symbol.dispose]: () => host[Symbol.dispose](),
  }
}

test.skipIf(skip)(
  'a server is installed, updated by what changed, and stopped, in a home with a blank in its name',
  async () => {
    using host = openHost()
    using folder = temporaryFolder()
    expect(await host.probe()).toMatchObject({ os: 'Linux', installedVersion: undefined, layerStamps: {} })

    // An empty file will do, since only the mode that the install gives it is checked below.
    const orbiter = { [serverFiles.orbiter]: '' }
    const first = packSmallBuild(folder.path, { ...smallBuildFiles(), orbiter })
    const installed = await installOn(host.executor, first)
    expect(installed).toMatchObject({ token: 'secret-token', version: 'first', shipped: first.map(({ id }) => id) })
    const health = await waitForRemoteHealth(`http://127.0.0.1:${installed.port}`, {})
    expect(health.started).toBeGreaterThan(0)
    // `mode` also holds the file type; the mask leaves the permission bits. Only the owner may
    // enter the folder or read the token.
    expect(statSync(host.root).mode & 0o777).toBe(0o700)
    expect(statSync(join(host.root, serverFiles.token)).mode & 0o777).toBe(0o600)
    expect(statSync(join(host.root, serverFiles.orbiter)).mode & 0o100).toBe(0o100)
    expect(await host.probe()).toMatchObject({
      installedVersion: 'first',
      daemon: { port: installed.port, token: 'secret-token', host: '127.0.0.1' },
      layerStamps: Object.fromEntries(first.map(({ id, key }) => [id, key])),
    })

    // Another desktop finds the server at work, and leaves it alone.
    expect((await installOn(host.executor, first)).port).toBe(installed.port)

    // Just the `ui` layer differs from the first build. The other layers match the stamps on the
    // host, so `ui` alone is shipped.
    const second = packSmallBuild(folder.path, { ...smallBuildFiles(), ...pick(smallBuildFiles('second'), 'ui') })
    const updated = await installOn(host.executor, second, { version: 'second', replaceRunning: true })
    expect(updated).toMatchObject({ version: 'second', shipped: ['ui'] })
    // A new port shows that the first server was really replaced, not just its files.
    expect(updated.port).not.toBe(installed.port)
    expect(host.read('ui/index.html')).toBe('second')
    // Open pages may still load their files, until the build after the next.
    expect(readdirSync(join(host.root, 'ui/assets'))).toEqual(['a name.js', 'first.js', 'second.js'])
    const third = packSmallBuild(folder.path, { ...smallBuildFiles(), ...pick(smallBuildFiles('third'), 'ui') })
    await installOn(host.executor, third, { version: 'third', replaceRunning: true })
    // Assets outlive one update: the second build kept `first.js` beside `second.js`, and the
    // third drops `first.js` but keeps `second.js`.
    expect(readdirSync(join(host.root, 'ui/assets'))).toEqual(['a name.js', 'second.js', 'third.js'])

    expect(await host.stop()).toMatchObject({ exitCode: 0 })
    // A plain stop leaves a mark that it was meant. The start below clears it, and a stop with
    // `replace` doesn't set it again.
    expect(await host.probe()).toMatchObject({ daemon: undefined, stoppedOnPurpose: true, installedVersion: 'third' })
    // Neither delivery folders nor locks may remain after three installs and a stop.
    expect(readdirSync(host.root).filter((name) => /incoming|lock|prune/.test(name))).toEqual([])
    expect(host.read(serverFiles.log)).toBe('')

    const started = await startRemoteDaemon(host.executor)
    expect(await readDaemonStamps(host.executor)).toEqual(started)
    expect(await isOwnServerAlive(host.executor, started.pid)).toBe(true)
    expect(await host.probe()).toMatchObject({ daemon: started, stoppedOnPurpose: false })
    await host.stop({ replace: true })
    expect(await host.probe()).toMatchObject({ daemon: undefined, stoppedOnPurpose: false })
  },
)

/**
 * `name` must be a key of `record`; the `!` only quiets the compiler and would let undefined
 * through.
 */
const pick = <T>(record: Record<string, T>, name: string) => ({ [name]: record[name]! })

test.skipIf(skip)('a server that is stopped has the time to finish a commit with its hooks', async () => {
  using folder = temporaryFolder()
  const [pauses, done] = [join(folder.path, 'pauses'), join(folder.path, 'done')]
  // Pauses take no time here. After half a minute of them, the server comes to its end.
  const sleep = `echo >>'${pauses}'; [ "$(wc -l <'${pauses}')" -ne 120 ] || until [ -e '${done}' ]; do /bin/sleep 0.01; done`
  using host = openHost({ programs: { sleep } })
  // On SIGTERM this server lives on until `pauses` holds 120 bytes, then writes `done` and exits.
  // If the stop script killed it sooner, `done` would be missing. It prints `ready` last, when the
  // signal handler is in place.
  writeFiles(host.root, {
    'server/index.js': `
const fs = require('fs')
const look = () => fs.existsSync('${pauses}') && fs.statSync('${pauses}').size >= 120
process.on('SIGTERM', () => setInterval(() => look() && (fs.writeFileSync('${done}', ''), process.exit()), 1))
setInterval(() => {}, 1000)
console.log('ready')`,
  })
  const server = spawn(process.execPath, [join(host.root, 'server/index.js')])
  // A signal that came before the handler was set would end the process at once, and the test
  // would prove nothing.
  await once(server.stdout, 'data')
  writeFiles(host.root, { [serverFiles.pid]: `${server.pid}` })
  await host.stop({ replace: true })
  expect(existsSync(done)).toBe(true)
})

test.skipIf(skip)('a process that a stale stamp names is not taken for the server, and gets no signal', async () => {
  using host = openHost()
  using folder = temporaryFolder({ 'server/index.js': 'setInterval(() => {}, 1000)' })
  // Runs the same relative path as a server would, but from another folder, so the script's name
  // alone mustn't pass for proof that it is the host's server.
  const own = spawn(process.execPath, ['server/index.js'], { cwd: folder.path, stdio: 'ignore' })
  // The blank and the line break around the number belong to the test: a stamp may hold more than
  // bare digits.
  writeFiles(host.root, { [serverFiles.pid]: ` ${own.pid}\n`, [serverFiles.port]: '4242', [serverFiles.token]: 'old' })

  expect(await host.probe()).toMatchObject({ daemon: undefined, daemonBooting: false })
  expect(await isOwnServerAlive(host.executor, own.pid!)).toBe(false)
  expect(await host.stop({ endSessions: true })).toMatchObject({ exitCode: 0 })
  const installed = await installOn(host.executor, packSmallBuild(folder.path))
  expect(installed.port).not.toBe(4242)
  // The process has to outlive both the stop and the install, each of which met the stamp with its
  // number.
  expect(await isProcessAlive(own.pid!)).toBe(true)
  own.kill('SIGKILL')
})

test.skipIf(skip)(
  'a build that is damaged, does not fit or does not run there leaves the host what it had',
  async () => {
    using host = openHost()
    using folder = temporaryFolder()
    const { port } = await installOn(host.executor, packSmallBuild(folder.path))
    // Puts a shell script in the place of `node`, which fails the way a real one does on a host
    // without a library or with an old one.
    const node = (script: string) => ({ node: { 'bin/node': `#!/bin/sh\n${script}\n` } })
    // `files` replaces whole layers before packing, while `change` alters only what is claimed
    // about the packed `ui` layer. The cases share one host, so each refusal must leave it fit for
    // the next.
    const cases: {
      files?: Record<string, Files>
      change?: Partial<ServerLayer>
      schemaVersion?: number
      reason: string
    }[] = [
      { change: { sha256: 'f'.repeat(64) }, reason: 'layer ui.tar.gz failed sha256 verification' },
      { change: { unpackedBytes: 1e15 }, reason: 'MB of free space' },
      { schemaVersion: 2, reason: 'A newer Orvane has used this host' },
      { files: node('echo "libatomic.so.1: cannot open" >&2; exit 127'), reason: 'lacks the library libatomic.so.1' },
      { files: node(`echo "version 'GLIBC_2.28' not found" >&2; exit 1`), reason: 'too old' },
    ]
    for (const { files, change, schemaVersion = 3, reason } of cases) {
      const layers = packSmallBuild(folder.path, { ...smallBuildFiles('second'), ...files })
      const changed = layers.map((layer) => (layer.id === 'ui' ? { ...layer, ...change } : layer))
      const install = installOn(host.executor, changed, { version: 'second', replaceRunning: true, schemaVersion })
      await expect(install).rejects.toThrow(reason)
    }
    // The same port as at the start shows that the first server was still the one at work,
    // although each attempt asked to replace it.
    expect(await host.probe()).toMatchObject({ installedVersion: 'first', daemon: { port } })
    expect(host.read('ui/index.html')).toBe('first')
  },
)

test.skipIf(skip)('what a cut left half installed, the next install completes', async () => {
  using host = openHost()
  using folder = temporaryFolder()
  await installOn(host.executor, packSmallBuild(folder.path))
  const second = packSmallBuild(folder.path, smallBuildFiles('second'))
  // Cuts the `server` archive to its first 100 bytes. Its checksum is taken out as well, since
  // otherwise the install would refuse the layer before unpacking it, and the half-done state
  // would never arise.
  const broken = second.map((layer) => {
    if (layer.id !== 'server') return layer
    const tarballPath = `${layer.tarballPath}.cut`
    writeFileSync(tarballPath, readFileSync(layer.tarballPath).subarray(0, 100))
    return { ...layer, tarballPath, sha256: undefined } as unknown as typeof layer
  })
  const options = { version: 'second', replaceRunning: true }
  await expect(installOn(host.executor, broken, options)).rejects.toThrow('could not be unpacked')
  const probe = await host.probe()
  // Here the failure comes too late to keep the old build. The host then reports no version, and
  // no stamp for `server`, so the next install knows to ship that layer again.
  expect(probe).toMatchObject({ installedVersion: undefined, daemon: undefined })
  expect(probe.layerStamps).not.toHaveProperty('server')
  expect(await installOn(host.executor, second, options)).toMatchObject({ version: 'second' })
})

test.skipIf(skip || !existsSync('/bin/bash'))('two desktops that install at once get the same server', async () => {
  using host = openHost({ shell: 'bash' })
  using folder = temporaryFolder()
  const layers = packSmallBuild(folder.path)
  // Three installs race without asking for a replacement. Whichever starts the server, the others
  // must end up with it: one distinct port among three results.
  const installs = await Promise.all([1, 2, 3].map(() => installOn(host.executor, layers)))
  expect(new Set(installs.map(({ port }) => port)).size).toBe(1)
})

test.skipIf(skip)('a server that dies at its start is reported with the end of its log', async () => {
  using host = openHost()
  using folder = temporaryFolder()
  const server = { 'server/index.js': `console.log('no such thing'); process.exit(3)` }
  const install = installOn(host.executor, packSmallBuild(folder.path, { ...smallBuildFiles(), server }))
  // `[^]*` also matches line breaks, as the log's lines follow the headline.
  await expect(install).rejects.toThrow(/The server did not start\.[^]*no such thing/)
  // The error may arrive before the script has let go of its lock, so this waits rather than
  // looking once.
  await waitUntil(() => !existsSync(join(host.root, serverFiles.installLock)), { what: 'the lock to go' })
})
