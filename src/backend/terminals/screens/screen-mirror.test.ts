/*
 * Checks that a screen mirror can redraw a terminal and that its lines keep their numbers. The
 * drawing tests give the same output to a mirror and a shown terminal, write the mirror's snapshot
 * to a second shown terminal, and compare the two states. The reading tests ask the mirror for
 * ranges of lines. Output is parsed in a later turn of the event loop and `readMirrorLines`
 * doesn't work off the queue, so reads have to come after `whenParsed`.
 */
import { expect, test } from 'vitest'
import { createEmulator } from './emulator.ts'
import { createRandom, createRandomOutput } from './testing/random-output.ts'
import { createScreenMirror } from './screen-mirror.ts'
import type { MirrorRange } from './screen-mirror.ts'
import { createShownTerminal } from './testing/shown-terminal.ts'

const all = ({ first, end }: MirrorRange) => ({ from: first, to: end })

/**
 * Numbers the pieces from 1, since `startSeq` 0 stands for no output yet. A test that passes one
 * piece therefore goes on with 2.
 */
async function mirrorOf(output: readonly string[], size = { cols: 20, rows: 5 }) {
  const mirror = createScreenMirror({ ...size, startSeq: 0 })
  for (const [index, data] of output.entries()) mirror.write(index + 1, data)
  await mirror.whenParsed()
  return mirror
}

test('a drawn screen equals the one it was taken from, and goes on like it', async () => {
  const random = createRandom(7)
  for (let round = 0; round < 150; round++) {
    const size = { cols: 20 + random(30), rows: 6 + random(10) }
    const next = createRandomOutput(random, size.cols)
    const output = Array.from({ length: 5 + random(60) }, next)
    const seen = createShownTerminal(size)
    await seen.write(output.join(''))

    const snapshot = (await mirrorOf(output, size)).snapshot()!
    const drawn = createShownTerminal(size)
    // The pending part has to come last: the output may stop inside an escape sequence, which only
    // the next write completes.
    await drawn.write(snapshot.screen + snapshot.pendingEscape)
    expect(drawn.state(), `round ${round}`).toEqual(seen.state())

    const more = Array.from({ length: 10 }, next).join('')
    await Promise.all([seen.write(more), drawn.write(more)])
    expect(drawn.state(), `round ${round}, then ${JSON.stringify(more)}`).toEqual(seen.state())
  }
})

// `rest` goes on exactly where `output` stops: `\x1b[3` and `1mred` together make red text. The
// cases with 19 characters count on 20 columns: `y` fills the last one, while 漢 needs two cells
// and moves to the next row.
test.each([
  { name: 'half an escape sequence', output: 'a\x1b[3', rest: '1mred' },
  { name: 'half a title', output: 'a\x1b]0;my ti', rest: 'tle\x07b' },
  { name: 'underlines of every kind', output: '\x1b[4:3;58:2::9:8:7mwavy\x1b[0;4:2;58:5:9mtwice', rest: '!' },
  { name: 'a cursor that waits to wrap', output: `${'x'.repeat(19)}y`, rest: 'z' },
  { name: 'a wide character that did not fit', output: `${'x'.repeat(19)}漢`, rest: '字' },
  { name: 'colours up to the right edge', output: '\x1b[44m\x1b[2J\x1b[2;3Hon blue\x1b[K\r\n', rest: 'more' },
  { name: 'a family of characters in one cell', output: '👨‍👩‍👧 e\u0301', rest: '.' },
])('a drawn screen keeps $name', async ({ output, rest }) => {
  const size = { cols: 20, rows: 5 }
  const seen = createShownTerminal(size)
  const drawn = createShownTerminal(size)
  const { screen, pendingEscape } = (await mirrorOf([output], size)).snapshot()!
  await seen.write(output + rest)
  await drawn.write(screen + pendingEscape + rest)
  expect(drawn.state()).toEqual(seen.state())
})

test('the lines above a terminal stay there when it grows and Windows draws its screen anew', () => {
  const { terminal, core } = createEmulator({ cols: 20, rows: 3, scrollback: 10 }, 'win32')
  core.writeSync('a\r\nb\r\nc\r\nd\r\ne')
  terminal.resize(20, 5)
  // Had growing pulled a and b back onto the screen, this would overwrite a, b and c and erase the
  // rest, leaving only `cde`.
  core.writeSync('\x1b[Hc\r\nd\r\ne\x1b[J')
  const { active } = terminal.buffer
  const lines = Array.from({ length: active.length }, (_, y) => active.getLine(y)?.translateToString(true))
  expect(lines.join('')).toBe('abcde')
})

test('lines keep their number when they leave the emulator, and when the terminal changes its width', async () => {
  const mirror = await mirrorOf([
    Array.from({ length: 5000 }, (_, line) => `line ${line} ${'.'.repeat(15)}\r\n`).join(''),
  ])
  for (const cols of [20, 7, 60]) {
    mirror.resize(cols, 5)
    const { first, end, lines, open } = mirror.readMirrorLines(() => ({ from: 100, to: 102 }))
    expect({ first, end, lines, open }).toEqual({
      first: 0,
      end: 5000,
      lines: ['line 100 ...............', 'line 101 ...............'],
      open: false,
    })
  }
  mirror.write(2, '$ ')
  await mirror.whenParsed()
  expect(mirror.readMirrorLines(({ end }) => ({ from: end - 1, to: end }))).toMatchObject({
    end: 5001,
    lines: ['$ '],
    open: true,
  })
  const drawn = createShownTerminal({ cols: 60, rows: 5 })
  await drawn.write(mirror.snapshot()!.screen)
  expect(drawn.text()).toEqual([4996, 4997, 4998, 4999].map((line) => `line ${line} ${'.'.repeat(15)}`).concat('$ '))
})

test('cleared scrollback is gone for readers, and an erased screen is told', async () => {
  const mirror = await mirrorOf(['1\r\n2\r\n3\r\n4\r\n5\r\n6\r\n7\r\n'])
  expect(mirror.readMirrorLines(all)).toMatchObject({ first: 0, end: 7, mutableFrom: 3, eraseSeq: 0 })
  mirror.write(2, '\x1b[H\x1b[2J\x1b[3Jnew')
  await mirror.whenParsed()
  expect(mirror.readMirrorLines(all)).toMatchObject({ first: 3, end: 4, lines: ['new'], eraseSeq: 1, erasures: [3] })
})

test('the alternate screen is read beside the lines behind it', async () => {
  const mirror = await mirrorOf(['$ vim\r\n\x1b[?1049h\x1b[2;1Htext\r\n~'])
  expect(mirror.readMirrorLines(all)).toMatchObject({
    screen: 'alternate',
    lines: ['$ vim'],
    alternate: ['', 'text', '~'],
  })
})

test('the alternate screen ends with the screen, also in a terminal that was higher', async () => {
  const mirror = await mirrorOf(['$ '])
  mirror.resize(20, 3)
  mirror.write(2, '\x1b[?1049h\x1b[Ha\r\nb\r\nc\r\nd')
  await mirror.whenParsed()
  // Four lines in three rows push `a` off the top, and the alternate screen has no scrollback to
  // keep it.
  expect(mirror.readMirrorLines(all).alternate).toEqual(['b', 'c', 'd'])
})

test('output that makes the emulator fail or overtakes it leaves a mirror that says so', async () => {
  // Erasing up to the last cell of a fresh screen breaks an unguarded emulator.
  const erased = await mirrorOf(['\x1b[5;20Hx\x1b[1Jok'])
  // `whenParsed` also resolves when a mirror gives up, so only the text shows that parsing went
  // on.
  expect(erased.readMirrorLines(all).lines.at(-1)).toContain('ok')

  const small = createScreenMirror({ cols: 20, rows: 5, startSeq: 0, maxBacklogUnits: 10 })
  // These 13 characters exceed the limit of 10, so the mirror gives up before it queues them.
  small.write(1, 'more than ten')
  await small.whenParsed()
  expect([small.stale, small.snapshot()]).toEqual([true, undefined])
})
