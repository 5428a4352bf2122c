/*
 * Drives `HostedOutput` and `ScreenReads` with a fake terminal whose callbacks append short
 * strings to one list, so that a single comparison checks both what was passed on and in which
 * order. Each test builds its own fixture, feeds it chunks or a snapshot and compares the lists.
 * The output keeps its position between calls: a first chunk with sequence number 1 fixes what the
 * terminal has seen before a snapshot arrives. The screen reads share that same output, so their
 * answers depend on the chunks fed before.
 */
import { expect, test } from 'vitest'
import type { PtyExit, PtySnapshotReport } from '#common/orbiter/frames.ts'
import type { ScreenModel } from '#common/orbiter/screens.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { HostedOutput } from './hosted-output.ts'
import type { HostedTerminal, HostedTerminalCallbacks } from './hosted-terminal.ts'
import { ScreenReads } from './screen-reads.ts'

/**
 * The standard request for a terminal's primary device attributes; the next constant is the reply
 * the program should receive on its input.
 */
const askWhatYouAre = '\x1b[c'
const iAm = '\x1b[?1;2c'

function prepare() {
  const told: string[] = []
  const written: string[] = []
  const exits: (PtyExit | ScreenModel | undefined)[][] = []
  const quote = (text: string) => JSON.stringify(text.length > 60 ? `${text.length} units` : text)
  const callbacks: Partial<HostedTerminalCallbacks> = {
    onData: (_id, data, marker, isReplay) =>
      void told.push(`${isReplay ? 'show' : 'data'} ${quote(data)}${marker ? ` through ${marker.throughSeq}` : ''}`),
    onOutputReset: (_id, isAlternate, isResync, geometry) =>
      void told.push(
        `reset${isAlternate ? ' alternate' : ''}${isResync ? ' resync' : ''}${geometry ? ` ${geometry.cols}` : ''}`,
      ),
    onSupersededOutput: (_id, text) => void told.push(`superseded ${quote(text)}`),
    onOutputResynced: () => void told.push('resynced'),
    // Resolves at once, so no test waits for a real view; the entry still shows where the output
    // paused.
    whenOutputParsed: async () => void told.push('parsed'),
  }
  const terminal: HostedTerminal = {
    id: 't',
    incarnation: 'i',
    cols: 80,
    rows: 24,
    lastActiveAt: '',
    closing: false,
    agentGone: false,
    viewAttached: false,
    connection: undefined,
    callbacks: callbacks as HostedTerminalCallbacks,
    logger: createRecordingLogger().logger,
    write: (text) => void written.push(text),
    saveRecovery: () => true,
  }
  const output = new HostedOutput(terminal, {
    noteExit: (...exit) => void exits.push(exit),
    oweRepaint: () => void told.push('repaint'),
  })
  return { output, told, written, exits, reads: new ScreenReads(terminal, output) }
}

/**
 * Accepts a `Buffer` because a string cannot hold half a character, and several tests cut one in
 * two.
 */
const chunk = (seq: number, text: string | Buffer) => ({ seq, b64: Buffer.from(text).toString('base64') })
/**
 * The defaults match the fixture's 80 by 24 terminal and begin at chunk 1, so a test overrides
 * just the field that should matter.
 */
const screenOf = (throughSeq: number, rendered: string, more: Partial<ScreenModel> = {}): ScreenModel => ({
  throughSeq,
  sinceSeq: 1,
  alternate: false,
  cols: 80,
  rows: 24,
  rendered,
  continuationB64: '',
  ...more,
})
const snapshotOf = (outputHwm: number, more: Partial<PtySnapshotReport>): PtySnapshotReport => ({
  t: 'pty_snapshot',
  output: [],
  outputHwm,
  actionHwm: 0,
  ...more,
})

test('output is taken in once, without a gap, and never in the middle of a character', () => {
  const { output, told } = prepare()
  // "é" takes two bytes in UTF-8. Chunk 1 ends after the first, so only "caf" is passed on, and
  // the letter appears whole with chunk 2.
  const [first, rest] = [Buffer.from('é').subarray(0, 1), Buffer.from('é').subarray(1)]
  output.acceptChunk(chunk(1, Buffer.concat([Buffer.from('caf'), first])))
  output.acceptChunk(chunk(2, rest))
  output.acceptChunk(chunk(1, 'again'))
  expect(told).toEqual(['data "caf" through 1', 'data "é" through 2'])
  // After chunk 2 only 3 may follow; a repeated 1 is dropped silently, but 4 would hide a loss and
  // throws.
  expect(() => output.acceptChunk(chunk(4, 'x'))).toThrow('Terminal output sequence gap')
})

test('a program that asks its terminal is answered once, also when it asked while nobody was there', async () => {
  const { output, told, written } = prepare()
  output.acceptChunk(chunk(1, askWhatYouAre))
  // Chunk 1 comes a second time here and must not be answered again; only the request in chunk 2
  // adds a reply, which makes two in all.
  await output.acceptSnapshot(snapshotOf(2, { output: [chunk(1, askWhatYouAre), chunk(2, `and${askWhatYouAre}`)] }))
  expect(written).toEqual([iAm, iAm])
  // Views would answer the question too.
  expect(told.at(-1)).toBe('data "and" through 2')

  const next = prepare()
  const output1 = [chunk(1, `old${askWhatYouAre}`)]
  await next.output.acceptSnapshot(snapshotOf(1, { output: output1 }), { isRestored: true })
  // The text is the full reset `ESC c` followed by "old", not the word "cold". In restored output
  // the request is removed without a reply.
  expect([next.written, next.told]).toEqual([[], ['reset', 'data "\\u001bcold" through 1']])
})

test('output that was missed is replaced by the screen that it led to', async () => {
  const { output, told, written } = prepare()
  output.acceptChunk(chunk(1, 'seen'))
  // Chunk 6 stops inside an escape sequence and inside a character. The screen cannot show these
  // bytes, so they travel beside it until chunk 7 completes them.
  const continuation = Buffer.concat([Buffer.from('\x1b[3'), Buffer.from('é').subarray(0, 1)])
  const report = snapshotOf(7, {
    screen: screenOf(6, 'SCREEN', { continuationB64: continuation.toString('base64') }),
    output: [
      chunk(5, `missed${askWhatYouAre}`),
      chunk(6, Buffer.concat([Buffer.from('more'), continuation])),
      chunk(7, Buffer.concat([Buffer.from('é').subarray(1), Buffer.from('1m after')])),
    ],
    outputStartSeq: 5,
    restoreAtBufferStart: '\x1b[?2004h',
  })
  await output.acceptSnapshot(report, { isLive: true })
  // The mode restore stands before the continuation: anything between `ESC [ 3` and the bytes of
  // chunk 7 would tear the sequence apart.
  expect(told.slice(1)).toEqual([
    'reset resync 80',
    'show "\\u001bc"',
    `superseded ${JSON.stringify(`missed${askWhatYouAre}more\x1b[3é1m after`)}`,
    'show "SCREEN\\u001b[?2004h\\u001b[3é1m after" through 7',
    'resynced',
    'repaint',
  ])
  // The request in the missed text gets its one reply although that text is never shown. The
  // position moves from 1 to 7, so chunk 8 follows without a gap.
  expect([written, output.lastOutputSeq]).toEqual([[iAm], 7])
  output.acceptChunk(chunk(8, 'live'))
  expect(told.at(-1)).toBe('data "live" through 8')
})

test('of replaced output only the pieces that matter may have been kept', async () => {
  const { output, told, written } = prepare()
  output.acceptChunk(chunk(1, 'seen'))
  // Chunks 3 and 8 leave holes that would be a gap in live output. Here the screen reaches through
  // 9, and chunk 10 continues from it.
  await output.acceptSnapshot(
    snapshotOf(10, {
      screen: screenOf(9, 'SCREEN'),
      covered: [chunk(3, 'a'), chunk(8, askWhatYouAre)],
      output: [chunk(10, 'b')],
      outputStartSeq: 2,
      inputSeenOutputSeq: 1,
      restoreAtBufferStart: '',
    }),
    { isLive: true },
  )
  expect(told).toContain(`superseded ${JSON.stringify(`a${askWhatYouAre}b`)}`)
  expect(told).toContain('show "SCREENb" through 10')
  expect(written).toEqual([iAm])
})

test('a large screen is shown in slices, each once the one before was taken in', async () => {
  const { output, told } = prepare()
  output.acceptChunk(chunk(1, 'seen'))
  // The emoji is a surrogate pair at units 65,535 and 65,536, so a cut after 65,536 units would
  // split it; the first slice therefore ends one unit earlier.
  const rendered = `${'x'.repeat(65_535)}😀${'y'.repeat(10)}`
  await output.acceptSnapshot(snapshotOf(5, { screen: screenOf(5, rendered) }), { isLive: true })
  // Only the last slice carries the sequence number, since the screen is complete only then. The
  // dropped first entry is the reset.
  expect(told.filter((each) => /^(show|parsed)/.test(each)).slice(1)).toEqual([
    'show "65535 units"',
    'parsed',
    'show "😀yyyyyyyyyy" through 5',
  ])
})

// Each `exit` is spread over a complete report, so an explicit `undefined` removes that part, as
// with `text` in the third case.
test.each([
  { name: 'all that shows the end', exit: {}, kept: ['screen', 'text', 'lines'] },
  { name: 'no screen of another size', exit: { screen: screenOf(1, '', { cols: 81 }) }, kept: ['text', 'lines'] },
  { name: 'nothing that is behind the output', exit: { screen: screenOf(0, ''), text: undefined }, kept: ['lines'] },
  {
    name: 'no screen that began later than what was seen',
    exit: { screen: screenOf(1, '', { sinceSeq: 2 }) },
    kept: ['text', 'lines'],
  },
])('an exit keeps $name', ({ exit, kept }) => {
  const { output, reads } = prepare()
  output.acceptChunk(chunk(1, 'seen'))
  const header = { throughSeq: 1, sinceSeq: 1, alternate: false }
  const lines = {
    ...header,
    epoch: 1,
    first: 0,
    from: 0,
    end: 1,
    mutableFrom: 0,
    open: true,
    truncated: false,
    lines: ['seen'],
  }
  const screen = reads.exitScreenOf({
    code: 0,
    signal: null,
    screen: screenOf(1, 'x'),
    text: { ...header, text: 'seen' },
    lines,
    ...exit,
  })
  // `Object.keys` also lists keys whose value is `undefined`, so a refused part has to be absent
  // altogether.
  expect(Object.keys(screen!)).toEqual(kept)
  // The report said `mutableFrom: 0` and `open: true`; after an exit no line can change any more,
  // so the mutable part starts at the end, 1.
  expect(screen!.lines).toMatchObject({ mutableFrom: 1, open: false })
})

test('a screen counts only when it shows nothing that the terminal has not taken in', () => {
  const { output, reads } = prepare()
  output.acceptChunk(chunk(1, 'seen'))
  const read = (screen: ScreenModel) => reads.sourceScreen({ t: 'pty_screen_result', id: 1, screen })
  expect(read(screenOf(1, 'x'))).toMatchObject({ screen: { rendered: 'x' } })
  // With chunk 1 taken in, a screen through 2 shows too much, and one that starts at 2 lacks what
  // came before.
  expect([read(screenOf(2, 'x')), read(screenOf(1, 'x', { sinceSeq: 2 }))]).toEqual([undefined, undefined])
  // A stale refusal has its own result, so a caller can tell it from a screen that did not fit.
  expect(reads.sourceScreen({ t: 'pty_screen_result', id: 1, declined: 'stale' })).toEqual({ stale: true })
})
