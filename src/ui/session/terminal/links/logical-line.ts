import type { IBufferRange, Terminal } from '@xterm/xterm'

/** A line of output, joined from the rows over which the terminal has wrapped it. */
export interface LogicalLine {
  text: string
  /** The first row in the buffer, from 0. */
  top: number
  bottom: number
  /** The buffer range of a part of the text; `end` is exclusive. */
  rangeOf(start: number, end: number): IBufferRange
}

/** The most rows that are read above and below: a program that prints no line breaks makes endless lines. */
const maxRowsAround = 20

/**
 * Reads the line that contains a row of the buffer, counted from 0. With `joinsFullRows`, rows that the program itself
 * broke at the terminal's right edge are joined too, as many programs do with long addresses.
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
  /** The cell of each UTF-16 unit of the text. A character can take two units, or two cells. */
  const cells: { x: number; y: number; width: number }[] = []
  for (let y = top; y <= bottom; y++) {
    const line = active.getLine(y)!
    for (let x = 0; x < line.length; x++) {
      const cell = line.getCell(x)
      const width = cell?.getWidth() ?? 1
      // A cell without a width is the second half of the wide character before it.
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

/** Whether a range contains a position of the buffer. Both count from 1. */
export const rangeHolds = ({ start, end }: IBufferRange, { x, y }: { x: number; y: number }): boolean =>
  (y > start.y || (y === start.y && x >= start.x)) && (y < end.y || (y === end.y && x <= end.x))

export const rangeTouchesRow = ({ start, end }: IBufferRange, row: number): boolean => start.y <= row && end.y >= row
