import { PassThrough } from 'node:stream'
import { expect, test, vi } from 'vitest'
import { encodeSpawnFrame, SpawnFrameDecoder, type SpawnFrame } from '#common/orbiter/spawn-frames.ts'
import type { RemoteSpawnError } from './session-errors.ts'
import { SessionCommandExecutor } from './session-executor.ts'
import { RemoteSpawnSession, type SpawnSink } from './spawn-session.ts'

const markers = { spawnReady: 'READY', spawnUnavailable: 'NONE' }
const ready = encodeSpawnFrame('ready', 0, '{"protocol":1,"pid":5}')

/** A session whose server is played by the test. */
function startSession(options: { staleAfterMs?: number } = {}) {
  const [input, output] = [new PassThrough(), new PassThrough()]
  const frames: SpawnFrame[] = []
  const decoder = new SpawnFrameDecoder()
  input.on('data', (chunk: Buffer) => frames.push(...decoder.push(chunk)))
  const connected = RemoteSpawnSession.connect(input, output, { markers, log: { warn() {} }, ...options })
  connected.catch(() => {})
  return { input, output, frames, connected }
}

function createSink() {
  const events: unknown[] = []
  const sink: SpawnSink = {
    spawnargs: ['sh', '-c', 'x'],
    onData: (stream, bytes) => void events.push([stream, Buffer.from(bytes).toString()]),
    onSpawnFailed: (err) => void events.push(err),
    onExit: (...exit) => void events.push(exit),
    onLost: ({ message }) => void events.push(message),
  }
  return { events, sink }
}

test('frames count from the marker on, whatever the shell printed before it', async () => {
  const { output, connected } = startSession()
  output.write('Welcome to READY\nREA')
  output.write(Buffer.concat([Buffer.from('DY\r\n'), ready]))
  const session = await connected
  const { events, sink } = createSink()
  session.open(sink, 'sh', ['-c', 'x'], { stdinPiped: false })
  output.write(encodeSpawnFrame('spawned', 1, '{"pid":9}'))
  output.write(encodeSpawnFrame('stdout', 1, 'hi'))
  output.write(encodeSpawnFrame('close', 1, '{"code":null,"signal":"nonsense"}'))
  await expect
    .poll(() => events)
    .toEqual([
      ['stdout', 'hi'],
      [null, null],
    ])
})

const protocol2 = encodeSpawnFrame('ready', 0, '{"protocol":2,"pid":5}')
test.each([
  ['no server', ['NONE\n'], 'unavailable', 'the remote host has no spawn server to run'],
  ['another protocol', ['READY\n', protocol2], 'protocol', 'the server speaks protocol 2, not 1'],
  ['an early frame', ['READY\n', encodeSpawnFrame('stdout', 1)], 'protocol', 'sent a stdout frame before ready'],
  ['a length that no frame has', ['READY\n', new Uint8Array(8)], 'protocol', 'a frame declared 0 bytes'],
  ['too much before the marker', ['x'.repeat(1_048_577)], 'overflow', 'no marker in the first 1048576 bytes'],
])('a session with %s does not start', async (_name, chunks, reason, message) => {
  const { output, connected } = startSession()
  for (const chunk of chunks) output.write(chunk)
  await expect(connected).rejects.toMatchObject({ reason, message: expect.stringContaining(message) as string })
})

test('a server that breaks the protocol, or falls silent, loses its processes', async () => {
  const broken = startSession()
  broken.output.write(Buffer.concat([Buffer.from('READY\n'), ready]))
  const session = await broken.connected
  const { events, sink } = createSink()
  session.open(sink, 'sh', [], { stdinPiped: false })
  broken.output.write(encodeSpawnFrame('stdout', 7))
  expect(await session.ended).toBe('the server sent a stdout frame for unknown process 7')
  expect(events).toEqual([await session.ended])

  vi.useFakeTimers({ toFake: ['performance'] })
  const silent = startSession({ staleAfterMs: 1000 })
  silent.output.write(Buffer.concat([Buffer.from('READY\n'), ready]))
  const other = await silent.connected
  const controls = other.open(createSink().sink, 'cat', [], { stdinPiped: true })
  other.ping()
  vi.advanceTimersByTime(1000)
  // What the server still has to take in is no silence.
  controls.writeStdin(Buffer.from('x'), () => {})
  other.ping()
  await new Promise(setImmediate)
  expect(other.isEnded).toBe(false)
  vi.advanceTimersByTime(1000)
  other.ping()
  expect(await other.ended).toBe('the server did not answer for 1000 ms')
  vi.useRealTimers()
})

test('a request that no frame can hold is refused before it is sent', async () => {
  const { output, frames, connected } = startSession()
  output.write(Buffer.concat([Buffer.from('READY\n'), ready]))
  const { events, sink } = createSink()
  ;(await connected).open(sink, 'sh', ['x'.repeat(16_777_216)], { stdinPiped: false })
  await expect.poll(() => events.map((event) => (event as RemoteSpawnError).code)).toEqual(['E2BIG'])
  expect(frames).toEqual([])
})

test('a session that ends after an abort still tells all of its processes', async () => {
  const { output, connected } = startSession()
  output.write(Buffer.concat([Buffer.from('READY\n'), ready]))
  const session = await connected
  const abort = new AbortController()
  const aborted = new SessionCommandExecutor(session, abort.signal).execFile('sleep', ['9'])
  const other = new SessionCommandExecutor(session).execFile('sleep', ['9'])
  abort.abort(new Error('given up'))
  await expect(aborted).rejects.toThrow('given up')
  session.terminate('the host is gone', 'ended')
  await expect(other).rejects.toThrow('the host is gone')
})
