/*
 * Puts `probeHost` before real local servers: a mute one for each protocol, and git's own daemon.
 * `listen` opens them on a free port and has them closed when the test ends.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createServer, type AddressInfo, type Socket } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { gitHostOf, probeHost } from './host-probe.ts'

async function listen(onConnection: (socket: Socket) => void): Promise<number> {
  const server = createServer((socket) => {
    onTestFinished(() => void socket.destroy())
    onConnection(socket.on('error', () => {}))
  }).listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  await once(server, 'listening')
  return (server.address() as AddressInfo).port
}

const probe = (protocol: string, port: number, limitMs: number) =>
  probeHost(gitHostOf(`${protocol}://127.0.0.1:${port}/app.git`)!, limitMs)

test.each(['http', 'https', 'ssh', 'git'])(
  'over %s, a host that takes connections and says nothing is silent',
  async (name) => {
    const port = await listen(() => {})
    expect(await probe(name, port, 200)).toBe('silent')
  },
)

test("git's own server answers", async () => {
  const port = await listen((socket) => {
    // With `--inetd` the daemon talks over standard input and output, so each connection gets a
    // process of its own. A mere hang-up would count as an answer too.
    const daemon = spawn('git', ['daemon', '--inetd'], { stdio: ['pipe', 'pipe', 'ignore'] })
    socket.pipe(daemon.stdin.on('error', () => {}))
    daemon.stdout.pipe(socket)
  })
  expect(await probe('git', port, 20_000)).toBe('answers')
})
