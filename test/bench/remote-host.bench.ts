/*
 * Times the remote connection against plain ssh and scp, with both ends on this machine. It copies
 * and unpacks the packed layers by hand first, then installs them through the resolver, then
 * connects again several times, and last pushes traffic through a port forward. The order matters,
 * because the first connection leaves on the host what the later ones find there. The HTTP server
 * and its clients run in worker threads, so they don't share an event loop with the forward that
 * is measured.
 */
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { basename, join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { openPortForward } from '#backend/remote/ssh/forward/port-forward.ts'
import { findFreePort } from '#backend/remote/ssh/forward/wait-for-port.ts'
import { buildScpArgs } from '#backend/remote/ssh/command-line.ts'
import { runSsh } from '#backend/remote/ssh/run-ssh.ts'
import { SshCommandExecutor } from '#backend/remote/ssh/ssh-executor.ts'
import { openDesktop } from '#backend/remote/testing/open-desktop.ts'
import { schemaVersion } from '#backend/storage/migrations/index.ts'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { packServer } from '#test/kit/host-layers.ts'
import { withEnvironment } from '#test/kit/environment.ts'
import { startSshHost } from '#test/kit/ssh-host.ts'
import type { Bench, BenchRow } from './bench.ts'

const megabytes = 200
/**
 * Has to divide by 8: the `small` side runs eight loops of `requests / 8`, here 250 requests, and
 * works out its rate from the full count.
 */
const requests = 2000
const rounds = 5

/** A host on this same machine, so that the network plays no part. */
export default (async () => {
  const build = packServer()
  await using host = await startSshHost()
  // With its `LD_PRELOAD`, the browsers of later benchmarks would hang at their end.
  using _environment = withEnvironment(host.clientEnv)
  const key = join(host.clientHome, 'key')
  execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-f', key])
  host.authorize(`${key}.pub`)
  const config = { ...host.config, sshIdentityFile: key }
  const { signal } = new AbortController()

  // Starts a connection from a fresh desktop and stops the clock when the health answer, fetched
  // through the connection's local port, has been read to its end. The caller owns what comes
  // back: it cleans up the connection first and disposes of the desktop after. With `knowsHost`,
  // the desktop starts with the hint that the host isn't Windows.
  async function connect(knowsHost: boolean) {
    const desktop = openDesktop(build, { schemaVersion, hints: knowsHost ? { windowsTarget: false } : {} })
    const startedAt = performance.now()
    const connection = await desktop.resolver.start(config, {}, signal, () => {}, {})
    await (await fetch(`http://127.0.0.1:${connection.localPort}/api/health`)).text()
    const ms = performance.now() - startedAt
    return { ms, ...desktop, connection }
  }

  const copied = await measureCopies(
    config,
    build.layers.map(({ tarballPath }) => tarballPath),
  )
  const first = await connect(false)
  const install: BenchRow = {
    what: 'first install of all layers on a host, until its server answers, against scp and tar of the same files',
    ours: first.ms / 1000,
    yardstick: copied / 1000,
    unit: 's',
    wanted: { atMost: 1.5 },
  }
  await first.connection.cleanup()
  await first.dispose()

  const times: { ours: number; bare: number }[] = []
  for (let round = 0; round < rounds; round++) {
    const startedAt = performance.now()
    await new SshCommandExecutor(config).execFile('true', [])
    const bare = performance.now() - startedAt
    const { ms, connection, dispose } = await connect(true)
    times.push({ ours: ms, bare })
    await connection.cleanup()
    await dispose()
  }
  // Sorts a copy and takes the middle: of 5 values index 2, the third smallest, so that one slow
  // round hardly moves the result.
  const median = (values: number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!
  return [
    {
      what: 'connect to a running server, until it answers through the forward, against a new `ssh HOST true`',
      ours: median(times.map(({ ours }) => ours)),
      yardstick: median(times.map(({ bare }) => bare)),
      unit: 'ms',
      wanted: { atMost: 2 },
    },
    install,
    ...(await measureForward(config)),
  ]
}) satisfies Bench

/**
 * Copies and unpacks the files one after another and returns the milliseconds for the lot. On the
 * host a file goes by its base name, so two files with the same one would overwrite each other.
 */
async function measureCopies(config: ConnectionConfig, files: string[]): Promise<number> {
  const executor = new SshCommandExecutor(config)
  const startedAt = performance.now()
  for (const file of files) {
    await runSsh('scp', buildScpArgs(config, file, basename(file), {}), { timeoutMs: 120_000 })
    const unpack = `mkdir -p copied && tar -xzf ${basename(file)} -C copied`
    await executor.execFile('sh', ['-c', unpack], 120_000)
  }
  const ms = performance.now() - startedAt
  // The clock has stopped by now, so clearing up doesn't count.
  await executor.execFile('rm', ['-rf', 'copied', ...files.map((file) => basename(file))])
  return ms
}

/** Runs in threads of their own, as the browser and the host are: `workerData` tells what to do. */
const otherSide = `
const { parentPort, workerData } = require('node:worker_threads')
const { megabytes, requests, port, kind } = workerData
const perSecond = (count, startedAt) => count / ((performance.now() - startedAt) / 1000)
const sides = {
  async serve() {
    const chunk = Buffer.alloc(1024 * 1024, 'x')
    const server = require('node:http').createServer((request, response) => {
      if (request.url !== '/api/large') return response.end('{}')
      let left = megabytes
      const send = () => {
        while (left > 0) if (!response.write(left-- && chunk)) return response.once('drain', send)
        response.end()
      }
      send()
    })
    await new Promise((resolve) => server.listen(0, '127.0.0.1', resolve))
    return server.address().port
  },
  async large() {
    const startedAt = performance.now()
    const response = await fetch('http://127.0.0.1:' + port + '/api/large')
    for await (const _ of response.body);
    return perSecond(megabytes, startedAt)
  },
  async small() {
    const startedAt = performance.now()
    await Promise.all(Array.from({ length: 8 }, async () => {
      for (let sent = 0; sent < requests / 8; sent++)
        await (await fetch('http://127.0.0.1:' + port + '/api/settings')).text()
    }))
    return perSecond(requests, startedAt)
  },
}
sides[kind]().then((value) => parentPort.postMessage(value))
`

async function measureForward(config: ConnectionConfig): Promise<BenchRow[]> {
  const workers: Worker[] = []
  // Starts a thread for one side and resolves with its first message, which is the port for
  // `serve` and a rate per second for the other two. If the thread fails, `once` rejects. The
  // `serve` thread goes on listening after its message, which is why the threads are collected and
  // terminated at the end.
  async function ask(kind: 'serve' | 'large' | 'small', port?: number): Promise<number> {
    const worker = new Worker(otherSide, { eval: true, workerData: { megabytes, requests, port, kind } })
    workers.push(worker)
    return ((await once(worker, 'message')) as [number])[0]
  }
  const remotePort = await ask('serve')
  const localPort = await findFreePort()
  // The bare tunnel leads from `localPort` to the server's port, and the window's forward is then
  // opened onto that same `localPort`. Its requests thus pass through both, and the ratio shows
  // what the forward adds.
  const tunnel = await openPortForward({ config, localPort, remotePort, onExit: () => {} })
  const desktop = openDesktop({ version: '', layers: [] })
  const forward = await desktop.forwards.acquireLoopbackForward('bench', localPort)

  const rows: BenchRow[] = []
  for (const [what, unit, kind] of [
    [`${megabytes} MB`, 'MB/s', 'large'],
    [`${requests} small requests`, '/s', 'small'],
  ] as const) {
    const [ours, bare]: [number[], number[]] = [[], []]
    // By turns: what else the machine does hits both.
    for (let round = 0; round < 4; round++) {
      bare.push(await ask(kind, localPort))
      ours.push(await ask(kind, forward.localPort))
    }
    // The best of four rounds counts on both sides. These are rates, so higher is better: 400 MB/s
    // against 500 gives 0.8, which is above the 0.7 wanted.
    rows.push({
      what: `${what} through the forward of a window, against the same through a bare \`ssh -L\``,
      ours: Math.max(...ours),
      yardstick: Math.max(...bare),
      unit,
      wanted: { atLeast: 0.7 },
    })
  }
  // Goes before the tunnel that it leads into.
  await forward.release()
  await Promise.all([tunnel.close(), desktop.dispose(), ...workers.map((worker) => worker.terminate())])
  return rows
}
