import {
  backgroundFlags,
  blankForeground,
  hasBackground,
  content,
  isDefaultLook,
  lookOf,
  sameCellAttributes,
  sgrForCellWords,
  sgrOfLook,
  underlineColourOf,
  underlineStyleOf,
  widthAt,
} from './cells.ts'
import type { CellLook } from './cells.ts'
import type { CoreLine } from './emulator.ts'

/** Rows that have left a terminal's emulator: their cells as they were, without the blank ends. */
export interface PackedLineBlock {
  cols: number
  rows: number
  /** Three words for each stored cell, row after row. The number of a cell is its word index divided by three. */
  words: Uint32Array
  /** The index at which each row's words begin. They end where the next row begins. */
  starts: Uint32Array
  /**
   * For each row, how many cells at its right edge are empty because a wide character did not fit there and began the
   * next row.
   */
  holes: Uint8Array
  /** 1 for a row that continues the one before. */
  wrapped: Uint8Array
  /** For each row, the background word of its blank right end. */
  edges: Uint32Array
  // Sparse lists, in rising order of their positions
  combinedAt: number[]
  combinedText: string[]
  extendedAt: number[]
  extendedStyle: number[]
  extendedColor: number[]
  extendedLink: string[]
}

/**
 * Ends a row. It first erases the rest of the row, because a new row takes the colour that was set when the screen
 * moved up.
 */
const lineEnd = '\x1b[K\r\n'
const reset = '\x1b[0m'

/** Packs rows. The first one counts as the beginning of a line, and the last one as the end of one. */
export function packLines(
  lines: readonly CoreLine[],
  { cols, linkOf }: { cols: number; linkOf: (id: number) => string },
): PackedLineBlock {
  const rows = lines.length
  const starts = new Uint32Array(rows + 1)
  for (let row = 0; row < rows; row++) starts[row + 1] = starts[row]! + 3 * storedCells(lines[row]!, lines[row + 1])
  const block: PackedLineBlock = {
    cols,
    rows,
    words: new Uint32Array(starts[rows]!),
    starts,
    holes: new Uint8Array(rows),
    wrapped: new Uint8Array(rows + 1),
    edges: new Uint32Array(rows),
    combinedAt: [],
    combinedText: [],
    extendedAt: [],
    extendedStyle: [],
    extendedColor: [],
    extendedLink: [],
  }
  for (let row = 0; row < rows; row++) {
    const line = lines[row]!
    const next = lines[row + 1]
    const [start, length] = [starts[row]!, starts[row + 1]! - starts[row]!]
    for (let index = 0; index < length; index++) block.words[start + index] = line._data[index]!
    if (row > 0 && line.isWrapped) block.wrapped[row] = 1
    if (next?.isWrapped) block.holes[row] = Number(endsWithWideCharFiller(line, next, cols))
    else if (length < 3 * line.length) block.edges[row] = line._data[3 * line.length - 1]!
    copySparse(block, line, { width: length / 3, position: start / 3, linkOf })
  }
  return block
}

/** Copies attributes that most rows don't have. Lists of their keys would cost more than anything else. */
function copySparse(
  block: PackedLineBlock,
  line: CoreLine,
  { width, position, linkOf }: { width: number; position: number; linkOf: (id: number) => string },
): void {
  for (const key in line._combined) {
    const column = Number(key)
    if (column >= width || !(line._data[3 * column]! & content.isCombined)) continue
    block.combinedAt.push(position + column)
    block.combinedText.push(line._combined[column] ?? '')
  }
  for (const key in line._extendedAttrs) {
    const column = Number(key)
    const extended = line._extendedAttrs[column]
    if (column >= width || !extended || !(line._data[3 * column + 2]! & backgroundFlags.hasExtended)) continue
    block.extendedAt.push(position + column)
    block.extendedStyle.push(underlineStyleOf(extended._ext))
    block.extendedColor.push(underlineColourOf(extended._ext))
    block.extendedLink.push(extended._urlId ? linkOf(extended._urlId) : '')
  }
}

const emptyCell = 1 << content.widthShift

/** How many cells of a row stand before its blank end. */
function storedCells(line: CoreLine, next: CoreLine | undefined): number {
  const { _data: data, length } = line
  const edge = data[3 * length - 1]!
  // A row that runs on is drawn to its full width, in which a coloured end must not get lost.
  if (next?.isWrapped && edge !== 0) return length
  let end = 3 * length
  while (end > 0 && data[end - 3] === emptyCell && data[end - 1] === edge && blankForeground(data[end - 2]!)) end -= 3
  // Without a character, a continuation would not begin its row.
  return line.isWrapped ? Math.max(end / 3, 1) : end / 3
}

/** Whether a wide character did not fit into the row's last column and began the next row. */
export function endsWithWideCharFiller(row: CoreLine, next: CoreLine, width: number): boolean {
  const [filler, wide] = [lookOf(row, width - 1), lookOf(next, 0)]
  const isFiller = row._data[3 * (width - 1)] === emptyCell
  const isWide = widthAt(next, 0) === 2
  return isFiller && isWide && (isDefaultLook(filler) || sameCellAttributes(filler, wide))
}

/** Escape text for each line. Rows that continue one another form one line. */
export function renderPackedLines(block: PackedLineBlock): string[] {
  const lines: string[] = []
  const writer = new RunWriter()
  const next = { combined: 0, extended: 0 }

  for (let row = 0; row < block.rows; row++) {
    const isContinued = block.wrapped[row + 1] === 1
    const [from, to] = [block.starts[row]! / 3, block.starts[row + 1]! / 3]
    // A program may have overwritten one half of a wide character: the other half still takes its place.
    let isWide = false
    for (let position = from; position < to; position++) {
      const word = block.words[3 * position]!
      const look: CellLook = {
        foreground: block.words[3 * position + 1]!,
        background: block.words[3 * position + 2]!,
        underlineStyle: 0,
        underlineColour: 0,
      }
      let text = word & content.codePoint ? String.fromCodePoint(word & content.codePoint) : ' '
      let link = ''
      if (block.combinedAt[next.combined] === position) text = block.combinedText[next.combined++] || ' '
      if (block.extendedAt[next.extended] === position) {
        look.underlineStyle = block.extendedStyle[next.extended]!
        look.underlineColour = block.extendedColor[next.extended]!
        link = block.extendedLink[next.extended++]!
      }
      const isSecondHalf = word >>> content.widthShift === 0 && isWide
      isWide = word >>> content.widthShift === 2
      if (!isSecondHalf) writer.write(text, look, link)
    }
    const width = isContinued ? block.cols - (staysOpen(block, row) ? 1 : 0) : to - from
    writer.pad(width - (to - from))
    if (!isContinued) lines.push(writer.endLine(block.edges[row]!))
  }
  return lines
}

/**
 * Whether the empty cell at a row's end need not be written, because the wide character that follows doesn't colour it.
 */
function staysOpen({ holes, starts, words }: PackedLineBlock, row: number): boolean {
  const next = starts[row + 1]!
  return holes[row] === 1 && blankForeground(words[next + 1]!) && !hasBackground(words[next + 2]!)
}

/** Writes characters with as few changes of attributes as they need. */
class RunWriter {
  #text = ''
  #look: CellLook | undefined
  #link = ''

  write(text: string, look: CellLook, link: string): void {
    this.#setLink(link)
    if (isDefaultLook(look)) {
      this.#endRun()
    } else if (!this.#look || !sameCellAttributes(this.#look, look)) {
      this.#text += sgrOfLook(look)
      this.#look = look
    }
    this.#text += text
  }

  pad(count: number): void {
    if (count <= 0) return
    this.#setLink('')
    this.#endRun()
    this.#text += ' '.repeat(count)
  }

  /** Ends the line. `edge` is the colour of the rest of the row. */
  endLine(edge: number): string {
    this.#setLink('')
    this.#endRun()
    const text = this.#text + (edge ? sgrForCellWords(0, edge, 0, 0) + lineEnd + reset : lineEnd)
    this.#text = ''
    return text
  }

  #setLink(link: string): void {
    if (link !== this.#link) this.#text += `\x1b]8;;${link}\x1b\\`
    this.#link = link
  }

  #endRun(): void {
    if (this.#look) this.#text += reset
    this.#look = undefined
  }
}

/** The characters of a row without attributes, as wide as the row that continues it needs. */
export function packedRowText(block: PackedLineBlock, row: number): string {
  const [from, to] = [block.starts[row]! / 3, block.starts[row + 1]! / 3]
  let text = ''
  for (let position = from; position < to; position++) {
    const word = block.words[3 * position]!
    if (word >>> content.widthShift === 0) continue
    const isCombined = (word & content.isCombined) !== 0
    const combined = isCombined ? block.combinedText[indexOfSorted(block.combinedAt, position)] : undefined
    const codePoint = word & content.codePoint
    text += combined || (codePoint && !isCombined ? String.fromCodePoint(codePoint) : ' ')
  }
  const isContinued = block.wrapped[row + 1] === 1
  return isContinued ? text + ' '.repeat(Math.max(0, block.cols - block.holes[row]! - (to - from))) : text
}

function indexOfSorted(list: readonly number[], value: number): number {
  let [low, high] = [0, list.length]
  while (low < high) {
    const middle = (low + high) >>> 1
    if (list[middle]! < value) low = middle + 1
    else high = middle
  }
  return low
}
