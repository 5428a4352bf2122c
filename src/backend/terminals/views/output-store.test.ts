/*
 * Checks what a store of terminal output gives to a view that attaches or comes back. The tests
 * append pieces, which are numbered from 1, and then ask for a replay, whose `restorePrefix` a
 * view must write before `data`. Small capacities force old pieces out, to show that the state
 * they set survives them. The later tests read text through a real screen mirror, before and after
 * it is frozen.
 */
import { expect, test } from 'vitest'
import { createScreenMirror } from '../screens/screen-mirror.ts'
import { createShownTerminal } from '../screens/testing/shown-terminal.ts'
import { TerminalOutputStore } from './output-store.ts'

const size = { cols: 20, rows: 5 }

function openStore({ capacityBytes = 1000, followsScreen = false } = {}) {
  const mirrors = { factory: createScreenMirror, geometry: () => size, followsScreen: () => followsScreen }
  return new TerminalOutputStore({ terminalId: 't', incarnation: 'i', capacityBytes, mirrors })
}

test('a view that is behind gets what it missed, and any other one the whole', () => {
  const store = openStore()
  // An empty piece takes no number, which is why `three` is piece 3 below.
  expect(store.append('')).toBeUndefined()
  const { epoch } = store.append('one ')!
  store.append('two ')
  expect(store.append('three')).toMatchObject({ epoch, fromSeq: 3, throughSeq: 3, data: 'three' })

  // A view that has seen pieces 1 and 2 of this epoch, so only piece 3 is missing.
  const behind = { epoch, afterSeq: 2 }
  expect(store.replay(behind, size)).toMatchObject({ data: 'three', fromSeq: 3, reset: false, truncated: false })
  const whole = { data: 'one two three', fromSeq: 1, reset: true }
  expect(store.replay({}, size)).toMatchObject({ ...whole, truncated: false })
  // An epoch the store doesn't know leaves no place to go on from. The view gets everything,
  // marked as truncated, unlike a new view that had nothing to lose.
  expect(store.replay({ epoch: 'older', afterSeq: 2 }, size)).toMatchObject({ ...whole, truncated: true })

  // Begins another epoch, but the numbers go on, so `four` is piece 4. The mark in `behind` is of
  // the old epoch and no longer counts.
  store.reset('\x1b[?1049h', size)
  store.append('four')
  expect(store.replay(behind, size)).toMatchObject({ data: 'four', fromSeq: 4, reset: true, truncated: true })
  expect(store.replay({}, size).restorePrefix).toContain('\x1b[?1049h')
  expect([store.servesWholeEpoch(size), store.servesWholeEpoch({ cols: 30, rows: 5 })]).toEqual([true, false])
})

test('old output goes in whole sequences, and leaves the state that it set', () => {
  const store = openStore({ capacityBytes: 10 })
  // Ends within a sequence that the next piece completes, so the two can only go together.
  store.append('\x1b[31mred\x1b[')
  store.append('?2004hmore')
  // Opens a synchronized update that the next piece closes. Both stay, although together they
  // exceed the 10 bytes.
  store.append('\x1b[?2026hhalf')
  store.append(' drawn\x1b[?2026l')
  // Parted here, a view would show half a sequence as text, or half a screen.
  expect(store.replay({}, size)).toMatchObject({ data: '\x1b[?2026hhalf drawn\x1b[?2026l', fromSeq: 3 })
  // The pieces that set the red colour and bracketed paste are gone, so the prefix sets both
  // again.
  expect(store.replay({}, size).restorePrefix).toBe('\x1b[31m\x1b[?2004h')
  store.append('x'.repeat(50))
  // A single piece is kept whole even at five times the capacity.
  expect(store.replay({}, size)).toMatchObject({ data: 'x'.repeat(50), fromSeq: 5 })
})

test('of output that comes in tiny pieces, no more is kept than a view can get quickly', () => {
  const store = openStore({ capacityBytes: 4_194_304 })
  for (let frame = 0; frame < 100_000; frame++) store.append(`\r${frame % 10} busy`)
  const { fromSeq, throughSeq, data } = store.replay({}, size)
  // 100,000 pieces of 7 bytes are 700,000 bytes, far below the capacity, so it is the number of
  // pieces that limits here. The first one kept is 67,233.
  expect({ throughSeq, pieces: throughSeq + 1 - fromSeq }).toEqual({ throughSeq: 100_000, pieces: 32_768 })
  expect(data).toHaveLength(32_768 * 7)
})

test('a view may begin with the newest output, unless a program draws a whole screen', () => {
  const store = openStore()
  for (let line = 0; line < 10; line++) store.append(`line ${line}\r\n`)
  const tail = store.replay({}, size, { tailBytes: 20, hold: true })
  expect(tail).toMatchObject({ data: 'line 8\r\nline 9\r\n', fromSeq: 9, reset: true, tail: true, truncated: false })
  const { epoch } = tail
  // Pieces 2 to 8 are missing for this view, as the tail begins at 9. The view below has seen 8
  // and goes on without a reset.
  expect(store.replay({ epoch, afterSeq: 1 }, size, { tailBytes: 20 }).truncated).toBe(true)
  expect(store.replay({ epoch, afterSeq: 8 }, size, { tailBytes: 20 })).toMatchObject({ fromSeq: 9, reset: false })
  // On the alternate screen a tail would show only the rows drawn last, so the replay goes back to
  // piece 1.
  store.append('\x1b[?1049h')
  for (let row = 1; row < 5; row++) store.append(`\x1b[${row}Hdrawn`)
  expect(store.replay({}, size, { tailBytes: 20, hold: true })).toMatchObject({ fromSeq: 1 })
})

test("a host's screen is joined with the output that came after it", () => {
  const store = openStore()
  store.append('covered \x1b[?25l', { throughSeq: 7 })
  store.append('1mnew', { throughSeq: 8 })
  // The host's screen ends within a sequence. Its `\x1b[3` and the `1mnew` that came later make
  // `\x1b[31mnew`, so the hidden cursor has to be set before the two and not between them.
  const screen = { throughSeq: 7, ...size, alternate: false, rendered: '<drawn>', continuation: '\x1b[3' }
  expect(store.replay({}, size, { screen }).data).toBe('<drawn>\x1b[?25l\x1b[31mnew')
  // Neither a screen of another size nor one whose place isn't known can go on.
  expect(store.replay({}, size, { screen: { ...screen, cols: 30 } }).data).toContain('covered')
  expect(store.replay({}, size, { screen: { ...screen, throughSeq: 6 } }).data).toContain('covered')
})

test('shown again, output asks nothing, rings no bell and leaves the clipboard alone', () => {
  const store = openStore()
  // The bell characters in here end the title and progress sequences. They don't ring and have to
  // stay.
  const kept = '\x1b]0;title\x07a\x1b[2 q\x1b]9;4;1;50\x07b\x1b]8;;http://x\x1b\\c\x1b[31m'
  // Queries for the cursor's place, device, keyboard, modes and colour would make a view answer a
  // second time, as input to the program.
  store.append(`\x07\x1b[6n\x1b[c\x1b[>0c\x1b[?u\x1b[?2026$p\x1b]11;?\x1b\\\x1b]52;c;YQ==\x07\x1bP+q544e\x1b\\${kept}`)
  expect(store.replay({}, size).data).toBe(kept)
})

test('text is read by marks that outlive the mirror, and stays when the terminal exits', async () => {
  const store = openStore({ capacityBytes: 100_000 })
  store.append(Array.from({ length: 50 }, (_, line) => `line ${line}\r\n`).join(''))
  // Reading alone doesn't start a mirror, so there is no text until a caller asks for one.
  expect(await store.readText({ lines: 2 })).toBeUndefined()
  const first = (await store.readText({ lines: 2 }, { startMirror: true }))!
  expect(first).toMatchObject({ lines: ['line 48', 'line 49'], nextLine: { line: 50 }, truncated: false })
  store.append('$ ')
  const prompt = await store.readText({ lines: 9, afterLine: first.nextLine })
  // A line that is still being written is told again.
  expect(prompt).toMatchObject({ lines: ['$ '], nextLine: { line: 50 } })
  await store.freezeMirror()
  expect(await store.readText({ lines: 9, afterLine: { source: 'mirror', line: 49 } })).toMatchObject({
    lines: ['line 49', '$ '],
  })
  // A mark from another source can't be placed among the mirror's lines, so the answer is marked
  // as truncated.
  expect(await store.readText({ lines: 1, afterLine: { source: 'orbiter', epoch: 1, line: 0 } })).toMatchObject({
    truncated: true,
  })
})

test('a followed screen is kept when the terminal exits, although its output is long gone', async () => {
  const store = openStore({ capacityBytes: 30, followsScreen: true })
  store.append('\x1b[?1049h\x1b[3;5Hcentre')
  // Overwrites only the top left corner, and soon pushes the piece that drew `centre` out of the
  // 30 bytes.
  for (let beat = 0; beat < 100; beat++) store.append(`\x1b[1;1H${beat}`)
  // Draws the replay in a fresh terminal, so what counts is the screen a view would show and not
  // the bytes that draw it.
  const shown = async () => {
    const { restorePrefix, data } = store.replay({}, size)
    const view = createShownTerminal(size)
    await view.write(restorePrefix + data)
    return view.text()
  }
  // On a busy machine the mirror may be behind.
  await store.readText({ lines: 1 })
  // Row 3, column 5 means two lines above `centre` and four spaces before it.
  expect(await shown()).toEqual(['99', '', '    centre', '', ''])
  await store.freezeMirror()
  expect(await shown()).toEqual(['99', '', '    centre', '', ''])
})
