import type { IBufferRange, Terminal } from '@xterm/xterm'

/** A line that the terminal has wrapped, in one piece. */
export interface LogicalLine {
  text: string
  /** Rows of the buffer, from 0. */
  top: number
  bottom: number
  /** Of a piece of the text; `end` is the first character after it. */
  rangeOf(start: number, end: number): IBufferRange
}

/** Lines of programs that print no breaks could be endless. */
const maxRowsAround = 20

/**
 * The line that a row of the buffer belongs to; the row counts from 0. With `joinsFullRows` also one that the program
 * has broken itself where the terminal ends, as many do with long addresses.
 */
export function readLogicalLine(
  { buffer: { active } }: Pick<Terminal, 'buffer'>,
  row: number,
  { joinsFullRows = false } = {},
): LogicalLine | null {
  if (!active.getLine(row)) return null
  const isSolid = (y: number, x: number) => /\S/.test(active.getLine(y)?.getCell(x)?.getChars() ?? '')
  const continues = (y: number) =>
    active.getLine(y)?.isWrapped ||
    (joinsFullRows && isSolid(y - 1, (active.getLine(y - 1)?.length ?? 0) - 1) && isSolid(y, 0))
  let top = row
  while (top > 0 && row - top < maxRowsAround && continues(top)) top--
  let bottom = row
  while (bottom - row < maxRowsAround && continues(bottom + 1)) bottom++

  let text = ''
  /** For each unit of the text its cell: a character may take two units or two cells. */
  const cells: { x: number; y: number; width: number }[] = []
  for (let y = top; y <= bottom; y++) {
    const line = active.getLine(y)!
    for (let x = 0; x < line.length; x++) {
      const cell = line.getCell(x)
      const width = cell?.getWidth() ?? 1
      // The second half of the character before it.
      if (width === 0) continue
      const characters = cell?.getChars() || ' '
      text += characters
      for (let unit = 0; unit < characters.length; unit++) cells.push({ x, y, width })
    }
  }
  return {
    text: text.trimEnd(),
    top,
    bottom,
    rangeOf(start, end) {
      const [first, last] = [cells[start]!, cells[Math.max(start, end - 1)]!]
      return { start: { x: first.x + 1, y: first.y + 1 }, end: { x: last.x + last.width, y: last.y + 1 } }
    },
  }
}

/** Whether a place of the buffer, with both parts counted from 1, lies in a range. */
export const rangeHolds = ({ start, end }: IBufferRange, { x, y }: { x: number; y: number }): boolean =>
  (y > start.y || (y === start.y && x >= start.x)) && (y < end.y || (y === end.y && x <= end.x))

export const rangeTouchesRow = ({ start, end }: IBufferRange, row: number): boolean => start.y <= row && end.y >= row
