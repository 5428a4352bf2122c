import { charactersAt, linkIdAt, lookOf, sgrOfAttributes, sgrOfLook, widthAt } from './cells.ts'
import type { CoreBuffer, CoreLine, EmulatorCore, EmulatorSize } from './emulator.ts'
import { enterAlternateScreen } from './evicted-state.ts'
import type { EvictedStateTracker } from './evicted-state.ts'
import { packLines, renderPackedLines } from './packed-lines.ts'
import type { PackedLineBlock } from './packed-lines.ts'
import { lineStarts } from './past-lines.ts'

interface ScreenToDraw extends EmulatorSize {
  core: EmulatorCore
  /** The modes that the output has set so far. */
  modes: EvictedStateTracker
  scrollbackLines: number
  /** Draws the newest `count` of the lines that have left the emulator. */
  renderPast: (count: number) => string
}

const originMode = 6
const saveCursor = '\x1b7'

/**
 * Draws what an emulator shows as escape text, for a cleared terminal of the same size: first both screens and the
 * scrollback, then the scroll region, cursor and attributes, so that the program's next output lands where it would
 * have.
 */
export function drawScreen({ core, cols, rows, modes, scrollbackLines, renderPast }: ScreenToDraw): string {
  const { normal, alt, active } = core.buffers

  const region = ({ scrollTop, scrollBottom }: CoreBuffer) =>
    scrollTop === 0 && scrollBottom === rows - 1 ? '' : `\x1b[${scrollTop + 1};${scrollBottom + 1}r`

  /**
   * Moves the cursor. After a row's last character it must wait to wrap, which only printing that character again
   * brings about.
   */
  const cursor = (buffer: CoreBuffer, { x, y }: { x: number; y: number }, top = 0) => {
    const moveTo = (column: number) => `\x1b[${y - top + 1};${column + 1}H`
    if (x < cols) return moveTo(x)
    const line = buffer.lines.get(buffer.ybase + y)
    if (!line) throw new Error('The cursor row has no cell to print again')
    const last = widthAt(line, cols - 1) === 0 ? cols - 2 : cols - 1
    const text = sgrOfLook(lookOf(line, last)) + charactersAt(line, last)
    const link = linkOf(core, linkIdAt(line, last))
    return moveTo(last) + (link ? `\x1b]8;;${link}\x1b\\${text}\x1b]8;;\x1b\\` : text)
  }

  const savedCursor = (buffer: CoreBuffer) => {
    const y = Math.min(Math.max(buffer.savedY - buffer.ybase, 0), rows - 1)
    return cursor(buffer, { x: buffer.savedX, y }) + sgrOfAttributes(buffer.savedCurAttrData)
  }

  const block = packBuffer(core, normal, cols)
  const starts = lineStarts(block)
  const firstOnScreen = starts.findLastIndex((row) => row <= normal.ybase)
  const firstDrawn = Math.max(0, firstOnScreen - scrollbackLines)
  const lines = renderPackedLines(block).slice(firstDrawn)
  const missing = scrollbackLines - (firstOnScreen - firstDrawn)

  const parts = [missing > 0 ? renderPast(missing) : '', joinScreen(lines)]
  if (active === alt) {
    // Whoever leaves the alternate screen gets back the cursor that was saved on entering it.
    parts.push(region(normal), savedCursor(normal), enterAlternateScreen, '\x1b[H\x1b[0m')
    parts.push(joinScreen(renderPackedLines(packBuffer(core, alt, cols))))
  }
  parts.push(region(active))
  if (hasSavedCursor(active)) parts.push(savedCursor(active), saveCursor)
  parts.push(modes.drawingModes(), cursor(active, active, modes.isSet(originMode) ? active.scrollTop : 0))
  parts.push(sgrOfAttributes(core._inputHandler._curAttrData), modes.characterSets())
  return parts.join('')
}

export function packBuffer(core: EmulatorCore, buffer: CoreBuffer, cols: number, rows?: number): PackedLineBlock {
  const lines: CoreLine[] = []
  for (let row = 0; row < (rows ?? buffer.lines.length); row++) lines.push(buffer.lines.get(row)!)
  return packLines(lines, { cols, linkOf: (id) => linkOf(core, id) })
}

const linkOf = (core: EmulatorCore, id: number) => (id && core._oscLinkService.getLinkData(id)?.uri) || ''

/** Joins the lines of a screen. The last row has no break after it, because that would move the screen up. */
const joinScreen = (lines: readonly string[]) => lines.join('').replace(/\r\n(\x1b\[0m)?$/, '$1')

const hasSavedCursor = ({ savedX, savedY, ybase, savedCurAttrData: { fg, bg } }: CoreBuffer) =>
  savedX !== 0 || savedY > ybase || fg !== 0 || bg !== 0
