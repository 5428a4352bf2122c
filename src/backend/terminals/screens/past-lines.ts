import { packedRowText, renderPackedLines } from './packed-lines.ts'
import type { PackedLineBlock } from './packed-lines.ts'

/** The lines that have left a terminal's emulator. Each keeps the number that it had there. */
export class PastLineStore {
  readonly #maxLines: number
  readonly #maxWords: number
  #blocks: { block: PackedLineBlock; lines: number }[] = []
  #words = 0
  #first: number
  #closed = 0

  constructor({ first, maxLines, maxWords }: { first: number; maxLines: number; maxWords: number }) {
    this.#first = first
    this.#maxLines = maxLines
    this.#maxWords = maxWords
  }

  /** The number of the oldest stored line. */
  get first(): number {
    return this.#first
  }

  /** How many lines are stored. */
  get closed(): number {
    return this.#closed
  }

  /** Adds rows, which must be whole lines. */
  push(block: PackedLineBlock): void {
    const lines = lineStarts(block).length
    this.#blocks.push({ block, lines })
    this.#words += block.words.length
    this.#closed += lines
    while (this.#isTooMuch() && this.#blocks.length > 1) {
      const oldest = this.#blocks.shift()!
      this.#words -= oldest.block.words.length
      this.#closed -= oldest.lines
      this.#first += oldest.lines
    }
  }

  #isTooMuch = () => this.#words > this.#maxWords || this.#closed > this.#maxLines

  /** Deletes all lines. The next one gets the given number. */
  clear(next: number): void {
    this.#blocks = []
    this.#words = 0
    this.#closed = 0
    this.#first = next
  }

  /** The text of the lines between two numbers, the oldest first. */
  read(from: number, to: number): string[] {
    let number = this.#first
    return this.#blocks.flatMap(({ block, lines }) => {
      const first = number
      number += lines
      if (number <= from || first >= to) return []
      return textOf(block).slice(Math.max(0, from - first), to - first)
    })
  }

  /** The newest lines as escape text, which can be followed by further output. */
  render(count: number): string {
    const texts: string[][] = []
    for (let index = this.#blocks.length - 1, missing = count; index >= 0 && missing > 0; index--) {
      const { block, lines } = this.#blocks[index]!
      texts.unshift(renderPackedLines(block).slice(-missing))
      missing -= lines
    }
    return texts.flat().join('')
  }
}

/** The indexes of the rows that begin a line. */
export const lineStarts = ({ rows, wrapped }: PackedLineBlock): number[] =>
  [...wrapped.subarray(0, rows).keys()].filter((row) => !wrapped[row])

/** The text of each line, without attributes. */
export function textOf(block: PackedLineBlock): string[] {
  const starts = lineStarts(block)
  return starts.map((start, index) => {
    let text = ''
    for (let row = start; row < (starts[index + 1] ?? block.rows); row++) text += packedRowText(block, row)
    return text
  })
}
