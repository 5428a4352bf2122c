/*
 * Starts the orbiter program with `--spawn-server` as a real child process and talks to it in
 * frames over its standard input and output. Decoded frames go into one growing list, from which
 * text is joined by frame type and process id. The tests write commands, wait for a process to
 * close and only then compare what it wrote. The last test needs no server and feeds the decoder
 * by hand.
 */
import { expect, test } from 'vitest'
import {
  encodeSpawnFrame,
  encodeSpawnRequest,
  SpawnFrameDecoder,
  spawnStreams,
  type SpawnFrameType,
} from '#common/orbiter/spawn-frames.ts'
import { startProgram, waitUntil } from '#test/kit/processes.ts'
import { orbiterCommand } from '../testing/running-orbiter.ts'

async function startServer() {
  const [command = '', ...args] = orbiterCommand
  const server = await startProgram({ command, args: [...args, '--spawn-server'] })
  // One decoder serves the whole connection, because a frame may begin in one chunk and end in a
  // later one.
  const decoder = new SpawnFrameDecoder()
  const frames: { type: SpawnFrameType | null; id: number; text: string }[] = []
  server.stdout.on('data', (chunk: Buffer) => {
    for (const { type, id, payload } of decoder.push(chunk))
      frames.push({ type, id, text: Buffer.from(payload).toString() })
  })
  // The output of one process may arrive in several frames, with those of others in between, so
  // the pieces are picked out and joined.
  const textOf = (wanted: SpawnFrameType, id: number) =>
    frames.flatMap(({ type, id: of, text }) => (type === wanted && of === id ? text : [])).join('')
  return {
    frames,
    textOf,
    say: (...frame: Parameters<typeof encodeSpawnFrame>) => server.stdin.write(encodeSpawnFrame(...frame)),
    sh: (id: number, script: string) =>
      server.stdin.write(
        encodeSpawnFrame(
          'spawn',
          id,
          encodeSpawnRequest({ file: 'sh', args: ['-c', script], stdinPiped: true, cwd: '/tmp' }),
        ),
      ),
    // Either frame ends the wait, as a program that couldn't start gets `spawnError` and no
    // `close`. An empty text counts as not there yet.
    closed: (id: number) =>
      waitUntil(() => textOf('close', id) || textOf('spawnError', id), { what: `process ${id} to close` }).then(
        (text) => JSON.parse(text) as unknown,
      ),
    [Symbol.asyncDispose]: () => server.kill(),
  }
}

test('processes run side by side, each with its own streams, signals and end', async () => {
  await using server = await startServer()
  server.sh(1, 'cat; pwd; echo oops >&2; exit 3')
  server.sh(2, 'sleep 300; echo never')
  server.say('spawn', 3, encodeSpawnRequest({ file: '/no/program', args: [], stdinPiped: false }))
  // This id is above 2147483647, so it comes back unchanged only if ids are treated as unsigned.
  server.say('ping', 4_000_000_000)
  server.say('stdin', 1, 'ü'.repeat(100_000))
  // `cat` runs until its input ends; without this frame neither `pwd` nor `exit 3` would be
  // reached.
  server.say('stdinEnd', 1)
  server.say('kill', 2, 'SIGTERM')

  expect(await server.closed(1)).toEqual({ code: 3, signal: null })
  expect(server.textOf('stdout', 1)).toBe(`${'ü'.repeat(100_000)}/tmp\n`)
  expect(server.textOf('stderr', 1)).toBe('oops\n')
  expect(await server.closed(2)).toEqual({ code: null, signal: 'SIGTERM' })
  expect(await server.closed(3)).toMatchObject({ code: 'ENOENT' })
  expect(server.frames[0]).toMatchObject({ type: 'ready', text: expect.stringContaining('"protocol":1') as string })
  expect(server.frames).toContainEqual({ type: 'pong', id: 4_000_000_000, text: '' })
})

test('a paused stream waits, and a closed one ends its writer', async () => {
  await using server = await startServer()
  const stdout = Uint8Array.of(spawnStreams.stdout)
  server.sh(1, 'read -r line; seq 1 100000; echo end >&2')
  server.say('pause', 1, stdout)
  server.say('stdin', 1, 'go\n')
  // A program that starts later, and says as much, is done while the first still waits.
  server.sh(3, 'seq 1 100000')
  await server.closed(3)
  // `echo end` runs only after `seq` has written all of its 588,895 bytes, so an empty stderr
  // shows that the paused program is still held up.
  expect(server.textOf('stderr', 1)).toBe('')
  server.say('resume', 1, stdout)
  await server.closed(1)
  expect(server.textOf('stdout', 1)).toMatch(/\n100000\n$/)

  // `yes` never ends by itself, so its close can only come from the loss of its output stream.
  server.sh(2, 'yes')
  await waitUntil(() => server.textOf('stdout', 2), { what: 'output' })
  server.say('closeStream', 2, stdout)
  // Only the presence of `signal` is checked, whatever its value; a `spawnError` wouldn't have it.
  expect(await server.closed(2)).toHaveProperty('signal')
})

test('a frame is found however the stream is cut, and an impossible length ends it', () => {
  const frames = [encodeSpawnFrame('stdout', 7, 'some text'), encodeSpawnFrame('close', 7, '{}')]
  const bytes = Buffer.concat(frames)
  // With 1 byte at a time even the length of a frame arrives in pieces.
  for (const size of [1, 3, 10, 100]) {
    const decoder = new SpawnFrameDecoder()
    const seen: string[] = []
    for (let from = 0; from < bytes.length; from += size) {
      for (const { type, payload } of decoder.push(bytes.subarray(from, from + size)))
        seen.push(`${type} ${payload.length}`)
    }
    expect(seen).toEqual(['stdout 9', 'close 2'])
  }
  expect(() => [...new SpawnFrameDecoder().push(Uint8Array.of(4, 0, 0, 0))]).toThrow('a frame declared 4 bytes')
  // The length has its lowest byte first: 1 + 1 * 2^24 = 16777217, one more than 16 MiB.
  expect(() => [...new SpawnFrameDecoder().push(Uint8Array.of(1, 0, 0, 1))]).toThrow('a frame declared 16777217 bytes')
})
