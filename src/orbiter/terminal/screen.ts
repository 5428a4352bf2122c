import { SerializeAddon, Terminal, type Emulator, type Marker, type ScreenBuffer } from './emulator.ts'
import { styleOf } from './cell-style.ts'
import { TerminalModes } from './modes.ts'
import { unfinishedFrom } from './sequences.ts'

export interface Size {
  cols: number
  rows: number
}

const scrollback = 3000
/** Output goes to the emulator in pieces that scroll fewer rows than it keeps, so that no line passes uncounted. */
const pieceBytes = 4096

/** The lines of the normal screen with their numbers, as they stand now. A line that wraps is one line. */
export interface Lines {
  first: number
  /** The number after the last. */
  end: number
  /** From here on the program may still rewrite them. */
  mutableFrom: number
  /** The last one is still being written. */
  isOpen: boolean
  /** The text of the lines with these numbers. */
  read(from: number, to: number): string[]
}

/** A terminal without a window: it knows what one would show. */
export class Screen {
  /** Numbers of lines hold within one epoch. */
  epoch: number
  readonly #terminal: Emulator
  readonly #serializer = new SerializeAddon()
  readonly #modes = new TerminalModes()
  /** A row of the normal screen, wherever it moves, and the number of its line. */
  #known: { row: Marker; line: number } | null = null
  /** The next line gets a number as if it were the first. */
  #isRenumbered = false
  #unfinished: Buffer = Buffer.alloc(0)

  constructor(size: Size, epoch: number) {
    this.epoch = epoch
    const terminal = new Terminal({ ...size, scrollback, allowProposedApi: true })
    this.#terminal = terminal
    terminal.loadAddon(this.#serializer as unknown as Parameters<Emulator['loadAddon']>[0])
    const renumber = () => {
      if (terminal.buffer.active.type === 'normal') this.#isRenumbered = true
      return false
    }
    terminal.parser.registerCsiHandler({ final: 'J' }, ([kind]) => Number(kind) >= 2 && renumber())
    terminal.parser.registerEscHandler({ final: 'c' }, renumber)
  }

  get size(): Size {
    return { cols: this.#terminal.cols, rows: this.#terminal.rows }
  }

  get isAlternate(): boolean {
    return this.#terminal.buffer.active.type === 'alternate'
  }

  /** The beginning of a sequence or character whose end hasn't come yet. */
  get unfinished(): Buffer {
    return this.#unfinished
  }

  async write(output: Uint8Array): Promise<void> {
    const bytes = Buffer.concat([this.#unfinished, output])
    const end = unfinishedFrom(bytes.toString('latin1'))
    this.#unfinished = bytes.subarray(end)
    this.#modes.scan(bytes.subarray(0, end))
    for (let from = 0; from < end; from += pieceBytes) {
      const piece = bytes.subarray(from, Math.min(end, from + pieceBytes))
      await new Promise<void>((resolve) => this.#terminal.write(piece, resolve))
      this.#follow()
    }
  }

  resize({ cols, rows }: Size): void {
    this.#terminal.resize(cols, rows)
    // Rows are wrapped anew, and only the cursor is sure to stay on its line. Behind another screen it can't be marked.
    if (this.isAlternate) this.#isRenumbered = true
    else if (this.#known) this.#mark(this.#known.line)
  }

  /** Escape text that makes a cleared terminal of this size look and behave like this one. */
  draw(): string {
    const picture = this.#serializer.serialize({ excludeModes: true })
    return `${picture}${this.#modes.restoreBehindScreen()}${this.#placeCursor(this.#terminal.buffer.active)}`
  }

  /** The rows of the program that took the whole screen; nothing while the normal screen is shown. */
  alternateRows(): string[] | null {
    const { buffer, rows } = this.#terminal
    if (!this.isAlternate) return null
    return Array.from({ length: rows }, (_, row) => buffer.alternate.getLine(row)?.translateToString(true) ?? '')
  }

  lines(): Lines {
    const normal = this.#terminal.buffer.normal
    const endRow = rowAfterContent(normal)
    const starts = [0]
    for (let row = 1; row < endRow; row += 1) if (!isWrapped(normal, row)) starts.push(row)
    if (endRow === 0) starts.pop()

    const first = this.#numberOfTopRow()
    const lineOf = (row: number) => first + starts.findLastIndex((start) => start <= row)
    const cursorRow = normal.baseY + normal.cursorY
    const end = first + starts.length
    return {
      first,
      end,
      mutableFrom: Math.min(end, Math.max(first, lineOf(normal.baseY))),
      isOpen: starts.length > 0 && cursorRow < endRow && lineOf(cursorRow) === end - 1,
      read(from, to) {
        const wanted = starts.slice(Math.max(0, from - first), Math.max(0, to - first))
        return wanted.map((start) => readLine(normal, start, endRow))
      },
    }
  }

  dispose(): void {
    this.#terminal.dispose()
  }

  #placeCursor(buffer: ScreenBuffer): string {
    const { cols, modes } = this.#terminal
    // In origin mode rows count from the top of the scroll region.
    const row = buffer.cursorY - (modes.originMode ? this.#modes.scrollRegionTop : 0) + 1
    if (buffer.cursorX < cols) return `\x1b[${row};${buffer.cursorX + 1}H`
    // Behind the last column there is no place to send the cursor to, but the last character leaves it there.
    const line = buffer.getLine(buffer.baseY + buffer.cursorY)!
    const column = line.getCell(cols - 1)!.getWidth() === 0 ? cols - 2 : cols - 1
    const cell = line.getCell(column)!
    return `\x1b[${row};${column + 1}H${styleOf(cell)}${cell.getChars() || ' '}\x1b[m${this.#modes.style}`
  }

  #numberOfTopRow(): number {
    if (!this.#known) return 0
    const { row, line } = this.#known
    return line - linesBegunIn(this.#terminal.buffer.normal, 1, row.line + 1)
  }

  /** Keeps count of lines before they scroll out. */
  #follow(): void {
    const { buffer } = this.#terminal
    // Nothing moves on the normal screen while another one is shown.
    if (buffer.active.type === 'alternate') return
    const cursorRow = buffer.normal.baseY + buffer.normal.cursorY
    const isLost = this.#isRenumbered || this.#known?.row.isDisposed
    if (isLost) this.epoch += 1
    this.#isRenumbered = false
    const [row, line] = this.#known && !isLost ? [this.#known.row.line, this.#known.line] : [0, 0]
    const [from, to] = [Math.min(row, cursorRow), Math.max(row, cursorRow)]
    const moved = linesBegunIn(buffer.normal, from + 1, to + 1)
    this.#mark(cursorRow >= row ? line + moved : line - moved)
  }

  /** The cursor stands on the line with this number. */
  #mark(line: number): void {
    this.#known?.row.dispose()
    this.#known = { row: this.#terminal.registerMarker(0)!, line }
  }
}

const isWrapped = (buffer: ScreenBuffer, row: number) => buffer.getLine(row)?.isWrapped ?? false

function linesBegunIn(buffer: ScreenBuffer, fromRow: number, toRow: number): number {
  let count = 0
  for (let row = fromRow; row < toRow; row += 1) if (!isWrapped(buffer, row)) count += 1
  return count
}

/** Rows above the cursor are complete also when they are empty; below it only what is written there counts. */
function rowAfterContent(buffer: ScreenBuffer): number {
  const cursorRow = buffer.baseY + buffer.cursorY
  let row = buffer.length
  while (row > cursorRow && !buffer.getLine(row - 1)?.translateToString(true)) row -= 1
  return row
}

function readLine(buffer: ScreenBuffer, start: number, endRow: number): string {
  let text = ''
  for (let row = start; row < endRow && (row === start || isWrapped(buffer, row)); row += 1) {
    text += buffer.getLine(row)!.translateToString(row + 1 >= endRow || !isWrapped(buffer, row + 1))
  }
  return text
}
