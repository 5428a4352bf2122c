/*
 * Checks that a screen can stand in for the output it has taken in, and that its line numbers
 * last. The first test gives one terminal all the output and another only the drawn screen and the
 * unfinished bytes, then compares what is visible, before and after both get the same further
 * output. The second follows known lines through scrolling, a narrower width and an erase.
 */
import { expect, test } from 'vitest'
import { Terminal, type Emulator, type ScreenBuffer } from './emulator.ts'
import { Screen } from './screen.ts'

/**
 * Twenty columns, so that the case with twenty digits fills a row exactly and leaves the cursor
 * about to wrap.
 */
const size = { cols: 20, rows: 6 }
const numbered = (count: number) => Array.from({ length: count }, (_, index) => `line ${index}\r\n`).join('')

function openTerminal(): Emulator {
  return new Terminal({ ...size, scrollback: 3000, allowProposedApi: true })
}

const write = (terminal: Emulator, output: string | Uint8Array) =>
  new Promise<void>((resolve) => terminal.write(output, resolve))

function rowsOf(buffer: ScreenBuffer, length = buffer.length) {
  return Array.from({ length }, (_, row) => {
    const line = buffer.getLine(row)!
    const cells = Array.from({ length: size.cols }, (__, column) => {
      const cell = line.getCell(column)!
      const colours = [cell.getFgColorMode(), cell.getFgColor(), cell.getBgColorMode(), cell.getBgColor()]
      const looks = [cell.isBold(), cell.isItalic(), cell.isUnderline(), cell.isInverse()]
      // A cell that was never written has no characters and counts as a blank, so that it equals a
      // written space with the same looks.
      return `${cell.getChars() || ' '} ${[...colours, ...looks].join()}`
    })
    return { cells, isWrapped: line.isWrapped }
  })
}

/** Everything that can be seen of a terminal: both screens cell by cell, the cursor and the modes. */
function look({ buffer, modes }: Emulator) {
  const { active, normal, alternate } = buffer
  return {
    cursor: [active.cursorX, active.cursorY, active.type],
    normal: rowsOf(normal),
    alternate: active.type === 'alternate' && rowsOf(alternate, size.rows),
    modes: { ...modes },
  }
}

test.each([
  {
    name: 'colours, a wrapped line and wide characters',
    output: '\x1b[1;31mred\x1b[0m \x1b[48;5;20m漢字\x1b[0m and more text than a row\r\n\x1b[3mi',
  },
  { name: 'more lines than a screen', output: `${numbered(100)}$ ` },
  {
    name: 'a program on a screen of its own',
    output: `${numbered(9)}\x1b[?1049h\x1b[?25l\x1b[?1000h\x1b[2;3Hmenu\x1b[7m on\x1b[m\x1b[4;1H`,
  },
  { name: 'a scroll region in origin mode', output: 'top\x1b[2;4r\x1b[?6h\x1b[2;2Hx' },
  { name: 'a row that is just full', output: '12345678901234567890' },
  { name: 'a full row above others', output: '\r\n\r\nbelow\x1b[1;1H\x1b[32m12345678901234567890' },
  { name: 'half an escape sequence', output: 'text\x1b[1;3' },
  { name: 'half a title', output: 'text\x1b]0;some title\x1b' },
  { name: 'half a character', output: Buffer.from('text é').subarray(0, -1) },
])('a terminal that gets only the drawn screen goes on like one that saw everything: $name', async ({ output }) => {
  const bytes = Buffer.from(output)
  const screen = new Screen(size, 1)
  // Pieces of seven bytes cut through sequences and characters, which the screen has to join
  // again.
  for (let from = 0; from < bytes.length; from += 7) await screen.write(bytes.subarray(from, from + 7))
  const [seen, drawn] = [openTerminal(), openTerminal()]
  await write(seen, bytes)
  await write(drawn, screen.draw())
  await write(drawn, screen.unfinished)
  expect(look(drawn)).toEqual(look(seen))
  // Half a sequence or character that only one terminal still held would now come out differently,
  // and the line feeds scroll what was drawn.
  for (const terminal of [seen, drawn]) await write(terminal, '\x1b\\4mnext\r\nlast\n\n\n\nend')
  expect(look(drawn)).toEqual(look(seen))
})

test('lines keep their numbers while they scroll out, wrap anew or are erased', async () => {
  const screen = new Screen(size, 1)
  const numberOf = (text: string) => {
    const lines = screen.lines()
    return lines.first + lines.read(lines.first, lines.end).indexOf(text)
  }
  await screen.write(Buffer.from(numbered(10)))
  // Ten lines and the cursor's empty row make eleven rows. The lowest six, from 5 on, can still
  // change, and the empty row isn't counted in `end`.
  expect(screen.lines()).toMatchObject({ first: 0, end: 10, mutableFrom: 5, isOpen: false })
  await screen.write(Buffer.from(`one line that takes more than a row\r\n${numbered(5000)}last`))
  expect(screen.lines()).toMatchObject({ end: 5012, isOpen: true })
  expect(numberOf('line 4000')).toBe(4011)
  screen.resize({ cols: 7, rows: 6 })
  expect(numberOf('line 4000')).toBe(4011)
  await screen.write(Buffer.from('\r\nmore'))
  expect(numberOf('more')).toBe(5012)

  const { epoch } = screen
  await screen.write(Buffer.from('\x1b[H\x1b[2J\x1b[3J$ '))
  expect(screen.epoch).toBe(epoch + 1)
  expect(screen.lines()).toMatchObject({ first: 0, end: 1, isOpen: true })
})
