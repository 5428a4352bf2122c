/*
 * Runs the real connection against a scripted Orbiter that says exactly what a test tells it to
 * and hands back the commands it hears. Tests start from one of three states: connected, live with
 * an agent, or live with a terminal. `say` and `heard` are queues, so a test can script answers
 * before the connection asks for them, but has to take commands in the order in which they were
 * sent. Many tests also check the phase afterwards, because a refused call should leave the
 * connection usable while a broken protocol should close it.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { orbiterCapabilities, type OrbiterReport, type WelcomeReport } from '#common/orbiter/frames.ts'
import { OrbiterConnection, type OrbiterConnectionOptions } from './connection.ts'
import {
  OrbiterPeerGoneError,
  OrbiterProtocolError,
  OrbiterRecordTooLargeError,
  OrbiterRejectedError,
} from './errors.ts'
import { scriptedOrbiter, welcome } from './testing/scripted-orbiter.ts'

/**
 * Offered by default so that no optional part of the protocol is switched off. Without the
 * acknowledgement capability for standard error, for example, `attach` would ignore the caller's
 * `stderr` position.
 */
const everything = Object.values(orbiterCapabilities)

/**
 * Finish hooks run in reverse order, so the connection is closed before the scripted Orbiter is
 * disposed. The Orbiter's hook is registered before opening, so it is also cleaned up when opening
 * fails.
 */
async function connect(greeting: Partial<WelcomeReport> = {}, options: Partial<OrbiterConnectionOptions> = {}) {
  const orbiter = await scriptedOrbiter({ ...welcome, capabilities: everything, ...greeting })
  onTestFinished(() => orbiter[Symbol.asyncDispose]())
  const connection = await OrbiterConnection.open({ endpoint: orbiter.endpoint, token: 'token', ...options })
  onTestFinished(() => connection.close())
  return { orbiter, connection }
}

/**
 * `live` is said before `attach`, so the replay ends as soon as it begins. The last `heard` takes
 * the attach command off the queue; otherwise a test would get that instead of its own first
 * command.
 */
async function connectLive(options: Partial<OrbiterConnectionOptions> = {}) {
  const { orbiter, connection } = await connect({}, options)
  orbiter.say({ t: 'live' })
  await connection.attach({ rx: 0, tx: 0 }, () => {})
  await orbiter.heard()
  return { orbiter, connection }
}

const line = (dir: 'rx' | 'tx', seq: number, text = '{}'): OrbiterReport => ({ t: 'frame', dir, seq, line: text })
/**
 * With a gap, the chunk admits that the sequences from `from` to `to` were lost. Without one, it
 * must directly follow the chunk before it.
 */
const chunk = (seq: number, gap?: { from: number; to: number }): OrbiterReport => ({ t: 'stderr', seq, b64: '', gap })
const live: OrbiterReport = { t: 'live' }

// `strict` is the error of a plain open; `lenient` is the outcome when the second argument is
// true. The lenient form still fails on a wrong token and on a first frame that is no greeting,
// but accepts a busy Orbiter and another protocol number.
test.each([
  { greeting: { t: 'reject', reason: 'auth' }, strict: OrbiterRejectedError, lenient: 'OrbiterRejectedError' },
  { greeting: { t: 'reject', reason: 'busy' }, strict: OrbiterRejectedError, lenient: 'ready' },
  { greeting: { ...welcome, proto: 2 }, strict: 'Unsupported orbiter welcome', lenient: 'ready' },
  { greeting: live, strict: 'Unsupported orbiter welcome', lenient: 'Unsupported orbiter welcome' },
])('a $greeting.t $greeting.reason$greeting.proto opens as it may', async ({ greeting, strict, lenient }) => {
  await using orbiter = await scriptedOrbiter(greeting)
  const options = { endpoint: orbiter.endpoint, token: 'token' }
  await expect(OrbiterConnection.open(options)).rejects.toThrow(strict)
  // Turns both outcomes into text, the phase on success and the error's string on failure, so one
  // `toContain` serves all rows.
  const outcome = OrbiterConnection.open(options, true).then(({ phase }) => phase, String)
  expect(await outcome).toContain(lenient)
})

test('an Orbiter that is busy can be stopped', async () => {
  await using orbiter = await scriptedOrbiter({ t: 'reject', reason: 'busy' })
  const connection = await OrbiterConnection.open({ endpoint: orbiter.endpoint, token: 'token' }, true)
  // Not awaited yet: `stop` settles after the Orbiter's answer, which is scripted two lines
  // further down.
  const stopped = connection.stop()
  expect(await orbiter.heard()).toEqual({ t: 'stop' })
  orbiter.say({ t: 'stopping' })
  await stopped
  connection.close()
})

test('a probe learns the welcome and leaves', async () => {
  const { connection } = await connect({ agentPid: 7 }, { probe: true })
  expect(connection.phase).toBe('closed')
  expect(connection.welcome.agentPid).toBe(7)
  // `closed` resolves with the reason and doesn't reject, even for a close that was intended.
  expect((await connection.closed).message).toBe('Orbiter probe answered')
})

test.each([
  { name: 'no token', options: { token: '' }, error: 'Missing orbiter credentials' },
  { name: 'nobody there', options: { endpoint: '/nowhere/s' }, error: 'ENOENT' },
  { name: 'a senseless limit', options: { timeoutMs: 1.5 }, error: 'timeoutMs must be a positive whole number' },
])('refuses to open with $name', async ({ options, error }) => {
  await expect(OrbiterConnection.open({ endpoint: '/nowhere', token: 'token', ...options })).rejects.toThrow(error)
})

// The caller holds rx 2, tx 0 and stderr 2. Chunk 7 is accepted because its gap starts at 2 + 1
// and ends at 6, right before 7. At `live` the positions are rx 4 and tx 1, which reach the
// welcome's marks, so the replay is complete. Frame rx 5 comes after that and waits for a live
// read.
test('a replay hands over each frame after the one before, and then goes live', async () => {
  const { orbiter, connection } = await connect({ rx: { hwm: 4 }, tx: { hwm: 1 }, stderr: { hwm: 7 } })
  const frames = [line('rx', 3), chunk(7, { from: 3, to: 6 }), line('tx', 1), line('rx', 4)]
  orbiter.say(...frames, { t: 'exit', code: 0, signal: null }, live, line('rx', 5))
  const seen: unknown[] = []
  const attached = await connection.attach({ rx: 2, tx: 0, stderr: 2 }, async (frame) => {
    // Makes the handler finish late. Were it not awaited, `attach` could complete before the last
    // frames are in `seen`.
    await nextTurn()
    seen.push(frame)
  })
  expect(await orbiter.heard()).toEqual({ t: 'attach', fromRx: 2, fromTx: 0, fromStderr: 2 })
  expect(attached).toEqual({ completeThroughLive: true, rx: 4, tx: 1 })
  expect(seen).toMatchObject([...frames, { t: 'exit' }])
  expect(connection.admitLiveFrame(await connection.read())).toEqual(line('rx', 5))
})

// The first row reaches rx 1 but leaves tx at 0, below its mark of 1. Standard error starts at 0,
// so chunk 2 without a gap skips 1, and a gap from 2 to 4 fails to mention 1.
test.each([
  { name: 'ends early', frames: [line('rx', 1), live], error: 'Orbiter replay ended before its advertised watermark' },
  { name: 'loses error output', frames: [chunk(2)], error: 'Orbiter stderr sequence is not contiguous' },
  {
    name: 'explains too little of it',
    frames: [chunk(5, { from: 2, to: 4 })],
    error: 'Orbiter stderr gap does not cover the missing sequences',
  },
  {
    name: 'brings a terminal',
    frames: [{ t: 'pty_output', seq: 1, b64: '' }],
    error: 'Unexpected orbiter replay frame',
  },
  { name: 'brings noise', frames: [['noise']], error: 'Orbiter sent a line that is no frame' },
])('a replay that $name closes the connection', async ({ frames, error }) => {
  const { orbiter, connection } = await connect({ rx: { hwm: 1 }, tx: { hwm: 1 } })
  orbiter.say(...(frames as OrbiterReport[]))
  await expect(connection.attach({ rx: 0, tx: 0 }, () => {})).rejects.toThrow(error)
  expect(connection.phase).toBe('closed')
  // A later call fails with the reason that closed the connection, so the first cause isn't hidden
  // behind a general message.
  await expect(connection.send('{}')).rejects.toThrow(error)
})

// Both checks come before anything is changed or written. `attach` asks for rx 2 where the welcome
// reaches 1, and `ack` names rx 1 where nothing has been seen, so each connection keeps its phase.
test('positions that the Orbiter never reached are refused and change nothing', async () => {
  const { connection } = await connect({ rx: { hwm: 1 } })
  await expect(connection.attach({ rx: 2, tx: 0 }, () => {})).rejects.toThrow(OrbiterProtocolError)
  expect(connection.phase).toBe('ready')
  const { connection: attached } = await connectLive()
  await expect(attached.ack({ rx: 1, tx: 0 })).rejects.toThrow('Cannot acknowledge unobserved orbiter frames')
  expect(attached.phase).toBe('live')
})

test('lines are sent one at a time, and each is confirmed by its own number', async () => {
  const { orbiter, connection } = await connectLive()
  // Both calls are made before any confirmation. The second line must stay unwritten until the
  // first is confirmed, since a confirmation is matched by its text and takes its number from the
  // Orbiter.
  const sent = [connection.send('"first"'), connection.send('"second"')]
  expect(await orbiter.heard()).toEqual({ t: 'send', line: '"first"' })
  // What the agent says meanwhile waits for its reader and keeps nobody from hearing the confirmation.
  orbiter.say(line('rx', 1), line('tx', 1, '"first"'))
  expect(await orbiter.heard()).toEqual({ t: 'send', line: '"second"' })
  orbiter.say(line('tx', 2, '"second"'))
  expect(await Promise.all(sent)).toMatchObject([{ seq: 1 }, { seq: 2 }])
  // Reading alone doesn't move the seen position; admitting the frame does. Without this step the
  // `ack` of rx 1 would be refused as unobserved. The tx position was already moved to 2 by the
  // sends.
  connection.admitLiveFrame(await connection.read())
  await connection.ack({ rx: 1, tx: 2, stderr: 0 })
  expect(await orbiter.heard()).toEqual({ t: 'ack', rx: 1, tx: 2, stderr: 0 })
})

test('a line that fits by itself and not inside a frame is refused, and the connection goes on', async () => {
  const { connection } = await connectLive({ maxRecordBytes: 1000, maxFrameBytes: 1100 })
  // The 400 quotes become 802 bytes as a JSON string, below the record limit of 1000. Inside a
  // frame each backslash and quote is escaped again, which makes more than 1600 bytes and passes
  // the frame limit of 1100.
  const quotes = JSON.stringify('"'.repeat(400))
  await expect(connection.send(quotes)).rejects.toThrow(OrbiterRecordTooLargeError)
  await expect(connection.send('x'.repeat(1001))).rejects.toThrow(OrbiterRecordTooLargeError)
  await expect(connection.send('a\nb')).rejects.toThrow('Orbiter send requires one complete line')
  expect(connection.phase).toBe('live')
})

// The three calls wait in different ways: for a confirmation, for any frame, and for an answer to
// a command. The first timeout closes the connection for all of them, so each must settle with
// that same error.
test('an answer that never comes fails everybody who waits, with one reason', async () => {
  const { connection } = await connectLive({ operationTimeoutMs: 50 })
  const waiting = [connection.send('{}'), connection.read(), connection.setMcpUpstream(80)]
  const outcomes = await Promise.allSettled(waiting)
  for (const outcome of outcomes) {
    expect(outcome).toMatchObject({ reason: { message: 'Orbiter operation timed out; delivery may be unknown' } })
  }
})

test('a peer that hangs up is told apart from one that breaks the protocol', async () => {
  const { orbiter, connection } = await connectLive()
  orbiter.hangUp()
  expect(await connection.closed).toBeInstanceOf(OrbiterPeerGoneError)
})

// The Orbiter says about 10 MB, while reading should pause at 20,000 queued bytes or 10 frames.
// More than half must therefore still wait on its side. The answer to `setMcpUpstream` stands
// behind all those frames, so the connection has to read on while a request is open, and must
// still keep every frame in order for the reader.
test('a slow reader holds the Orbiter back, but never an answer that somebody waits for', async () => {
  const { orbiter, connection } = await connectLive({ pauseQueuedBytes: 20_000, pauseQueuedFrames: 10 })
  const text = 'x'.repeat(10_000)
  for (let seq = 1; seq <= 1000; seq += 1) orbiter.say(line('rx', seq, text))
  // Each turn would take in what the socket holds, were the connection still reading.
  for (let turn = 0; turn < 1000; turn += 1) await nextTurn()
  expect(orbiter.waitingBytes).toBeGreaterThan(5_000_000)
  const moved = connection.setMcpUpstream(8080)
  expect(await orbiter.heard()).toEqual({ t: 'mcp_upstream', port: 8080 })
  orbiter.say({ t: 'mcp_upstream_result', port: 8080 })
  await moved
  for (let seq = 1; seq <= 1000; seq += 1) expect(await connection.read()).toMatchObject({ seq })
})

test('other work has its turns while an agent says much', async () => {
  const { orbiter, connection } = await connectLive()
  const frames = 1000
  orbiter.say(...Array.from({ length: frames }, (_, index) => line('rx', index + 1, 'x'.repeat(150))))
  let turn = 0
  // Counts turns of the event loop by scheduling itself again until the connection is closed, so
  // the `close` below is also what ends it.
  const work = () => {
    turn++
    if (connection.phase !== 'closed') setImmediate(work)
  }
  work()
  const turns = new Set<number>()
  for (let read = 0; read < frames; read++) {
    await connection.read()
    turns.add(turn)
  }
  connection.close()
  // Were all 1000 frames read without giving way, each read would note the same turn and the set
  // would hold one number.
  expect(turns.size).toBeGreaterThan(1)
})

// A failed start rejects with the Orbiter's error code but leaves the connection open, so a second
// `spawn` on it can succeed.
test('starts a program, and says when none could be started', async () => {
  const { orbiter, connection } = await connect()
  const launch = { argv: ['agent'], cwd: '/', env: {} }
  const refused = connection.spawn(launch)
  expect(await orbiter.heard()).toEqual({ t: 'spawn', launch })
  orbiter.say({ t: 'spawn_result', error: 'spawn agent ENOENT', code: 'ENOENT' })
  await expect(refused).rejects.toMatchObject({ name: 'OrbiterSpawnError', code: 'ENOENT' })
  const started = connection.spawn(launch)
  orbiter.say({ t: 'spawn_result', agentPid: 12 })
  expect(await started).toMatchObject({ agentPid: 12 })
})

/* Terminals */

const screen = {
  throughSeq: 4,
  sinceSeq: 1,
  alternate: false,
  cols: 80,
  rows: 24,
  rendered: '$ ',
  continuationB64: '',
}
/**
 * An empty terminal: output would start at 1 and the mark is 0. Tests spread their changes over
 * it, so each row shows just what differs.
 */
const snapshot = { t: 'pty_snapshot', output: [], outputHwm: 0, actionHwm: 0, outputStartSeq: 1 }
const output = (...seqs: number[]) => seqs.map((seq) => ({ seq, b64: 'eA==' }))

/**
 * Leaves the terminal live with output seen through 2. The resync tests depend on that position,
 * and the attach command is already taken off the queue.
 */
async function connectTerminal() {
  const { orbiter, connection } = await connect()
  orbiter.say({ ...snapshot, output: output(1, 2), outputHwm: 2 }, live)
  await connection.attachPty(
    () => {},
    () => {},
  )
  await orbiter.heard()
  return { orbiter, connection }
}

// The exit arrives during the replay but isn't handed to either callback. It is kept back, so
// whoever reads live frames learns of it even though it came before `live`.
test('a terminal replays its snapshot, then its output, and keeps an exit for the first live read', async () => {
  const { orbiter, connection } = await connect()
  orbiter.say(snapshot, { t: 'pty_output', seq: 1, b64: 'eA==' }, { t: 'pty_exit', code: 3, signal: null }, live)
  const seen: string[] = []
  const note = ({ t }: OrbiterReport) => void seen.push(t)
  await connection.attachPty(note, note, { screen: true, heldThrough: 9 })
  // The caller passed just `screen` and `heldThrough`; the connection itself adds the other three
  // flags.
  expect(await orbiter.heard()).toEqual({
    t: 'pty_attach',
    screen: true,
    heldThrough: 9,
    exitScreen: true,
    resync: true,
    lean: true,
  })
  expect(seen).toEqual(['pty_snapshot', 'pty_output'])
  expect(await connection.nextPtyFrame()).toMatchObject({ t: 'pty_exit', code: 3 })
})

/**
 * The screen stands for output 1 through 4, and the mark is 4 as well, so no output has to follow
 * it.
 */
const lean = { outputStartSeq: 1, inputSeenOutputSeq: 2, restoreAtBufferStart: '', screen, outputHwm: 4 }

// Output must run without holes from `outputStartSeq` to `outputHwm`. Sequences 1 and 3 lack 2,
// output 1 and 2 stops short of 3, and a start and mark of 3 promise one chunk that isn't there.
// The large chunk is one byte over 1,048,576. The lean form is refused because this attach didn't
// ask for it.
test.each([
  {
    name: 'output with a hole',
    sent: { output: output(1, 3), outputHwm: 3 },
    error: 'Non-contiguous terminal snapshot',
  },
  { name: 'output that ends early', sent: { output: output(1, 2), outputHwm: 3 }, error: 'boundary' },
  { name: 'no output where some is held', sent: { outputHwm: 3, outputStartSeq: 3 }, error: 'boundary' },
  {
    name: 'too much output',
    sent: { output: [{ seq: 1, b64: Buffer.alloc(1_048_577).toString('base64') }], outputHwm: 1 },
    error: 'boundary',
  },
  { name: 'a broken screen', sent: { screen: { ...screen, cols: 0 } }, error: 'Invalid terminal screen snapshot' },
  { name: 'a lean form that nobody asked for', sent: { ...lean, covered: output(2) }, error: 'Invalid lean' },
])('a first snapshot with $name is refused', async ({ sent, error }) => {
  const { orbiter, connection } = await connect()
  orbiter.say({ ...snapshot, ...sent }, live)
  const noop = () => {}
  await expect(connection.attachPty(noop, noop)).rejects.toThrow(error)
})

// The terminal has seen output through 2 and the lean screen reaches 4. Holes in `covered` are
// fine, as the screen already includes that output, and 5 and 6 follow on from it. Covered output
// 5 lies beyond the screen, and a mark of 1 would go back behind 2. Output 3 would fit on, yet is
// refused without a screen.
test.each([
  { name: 'a lean screen with holes in what it covers', sent: { ...lean, covered: output(1, 4) } },
  { name: 'output after a lean screen', sent: { ...lean, covered: [], output: output(5, 6), outputHwm: 6 } },
  {
    name: 'covered output beyond the screen',
    sent: { ...lean, covered: output(5) },
    error: 'Invalid lean terminal snapshot',
  },
  { name: 'no screen', sent: { output: output(3), outputHwm: 3 }, error: 'Invalid terminal screen snapshot' },
  { name: 'less than was seen', sent: { ...lean, covered: [], outputHwm: 1 }, error: 'Terminal resync went back' },
])('a live resync with $name', async ({ sent, error }) => {
  const { orbiter, connection } = await connectTerminal()
  orbiter.say({ ...snapshot, ...sent })
  const outcome = connection.nextPtyFrame().then(() => 'is taken', String)
  expect(await outcome).toContain(error ?? 'is taken')
  expect(connection.phase).toBe(error ? 'closed' : 'live')
})

// Text and line requests share one counter, while waits have their own, hence 1, 2, 1. Answer 2 is
// taken although request 1 is still open, and its repetition fails because the request was removed
// with the first answer.
test('answers find their request by its id, once', async () => {
  const { orbiter, connection } = await connectTerminal()
  const mark = { epoch: 2, line: 40 }
  const ids = [connection.requestPtyText(5), connection.requestPtyLines(1, mark), connection.requestPtyWait('$ ', mark)]
  expect(ids).toEqual([1, 2, 1])
  expect([await orbiter.heard(), await orbiter.heard(), await orbiter.heard()]).toEqual([
    { t: 'pty_text', id: 1, rows: 5 },
    { t: 'pty_text', id: 2, rows: 1, after: mark },
    { t: 'pty_wait', id: 1, needle: '$ ', from: mark },
  ])
  orbiter.say({ t: 'pty_text_result', id: 2 }, { t: 'pty_text_result', id: 2 })
  expect(await connection.nextPtyFrame()).toMatchObject({ id: 2 })
  await expect(connection.nextPtyFrame()).rejects.toThrow('Unexpected terminal live frame')
})

test('an ordered action may be sent again, and more than can wait are refused', async () => {
  const { orbiter, connection } = await connectTerminal()
  const action = (seq: number) => ({
    producerId: 'p',
    seq,
    digest: '0'.repeat(64),
    action: { kind: 'input', b64: 'eA==' } as const,
    seenOutputSeq: 2,
  })
  // Fills all 256 places. Sending action 1 again takes no new place, so it passes even now, while
  // 257 is refused until a result frees one.
  for (let seq = 1; seq <= 256; seq += 1) connection.sendOrderedPtyAction(action(seq))
  connection.sendOrderedPtyAction(action(1))
  expect(() => connection.sendOrderedPtyAction(action(257))).toThrow('Too many terminal actions')
  const result = { producerId: 'p', seq: 1, status: 'applied', serverOrder: 1 }
  const answered = new Promise((resolve) => connection.onOrderedPtyActionResult(resolve))
  orbiter.say({ t: 'pty_action_result', ...result })
  expect(await answered).toEqual(result)
  connection.sendOrderedPtyAction(action(257))
  // The places are full again here, yet the error is about the action itself: its form is checked
  // before the number waiting.
  expect(() => connection.sendOrderedPtyAction({ ...action(258), digest: 'short' })).toThrow('Invalid')
})

// Each letter takes two bytes in UTF-8, so 20,000 of them make 40,000 bytes. The pieces are joined
// before decoding, because a boundary between two commands may fall inside a letter.
test('typed text goes out whole and in order, or not at all', async () => {
  const { orbiter, connection } = await connectTerminal()
  const text = 'ä'.repeat(20_000)
  connection.sendPtyInput(text)
  const bytes: Buffer[] = []
  while (Buffer.concat(bytes).length < 40_000) {
    const command = await orbiter.heard()
    if (command.t === 'pty_input') bytes.push(Buffer.from(command.b64, 'base64'))
  }
  expect(Buffer.concat(bytes).toString()).toBe(text)
  // Refused at once by a throw, not in a promise, so the caller knows that no part of the text was
  // queued.
  expect(() => connection.sendPtyInput('x'.repeat(5_000_000))).toThrow('Terminal input queue is full')
})
