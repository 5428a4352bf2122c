import { charactersAt, linkIdAt, lookOf, sgrOfAttributes, sgrOfLook, widthAt } from '../cells.ts'
import { createEmulator } from '../emulator.ts'
import type { CoreBuffer, EmulatorSize } from '../emulator.ts'

/** A terminal as someone in front of it has it: for tests that compare two views. */
export function createShownTerminal(size: EmulatorSize) {
  const { terminal, core } = createEmulator({ ...size, scrollback: 10_000 })

  const screenOf = (buffer: CoreBuffer) => {
    const rows: string[] = []
    for (let row = buffer.ybase; row < buffer.lines.length; row++) rows.push(rowOf(buffer, row))
    return rows
  }

  const rowOf = (buffer: CoreBuffer, row: number) => {
    const line = buffer.lines.get(row)!
    let cells = ''
    // Rows of a full-screen program stay as long as they were when the terminal gets narrower.
    for (let column = 0; column < terminal.cols; column++) {
      if (column > 0 && widthAt(line, column) === 0 && widthAt(line, column - 1) === 2) continue
      const look = lookOf(line, column)
      const text = charactersAt(line, column)
      if (text === ' ') {
        // Of the look of letters, only inverse, underline and strikethrough show in an empty cell.
        const shown = { ...look, foreground: look.foreground & 0x9400_0000, background: look.background & 0x43ff_ffff }
        cells += ` ${sgrOfLook(shown)}`
      } else {
        cells += text + sgrOfLook(look) + (core._oscLinkService.getLinkData(linkIdAt(line, column))?.uri ?? '')
      }
    }
    return cells.replaceAll('\x1b[0m', '').replaceAll('\x1b', '^')
  }

  return {
    terminal,
    write: (data: string) => new Promise<void>((resolve) => terminal.write(data, resolve)),
    /** The text of the screen. */
    text: () => {
      const { active } = terminal.buffer
      return Array.from({ length: terminal.rows }, (_, row) =>
        active.getLine(active.baseY + row)!.translateToString(true),
      )
    },
    /** Everything that is visible, or decides how the next output looks. */
    state: () => {
      const { normal, alt, active } = core.buffers
      const { coreService, coreMouseService } = core as unknown as Record<string, Record<string, unknown>>
      return {
        screen: screenOf(active),
        behind: active === alt ? screenOf(normal) : [],
        cursor: [active.x, active.y],
        region: [active.scrollTop, active.scrollBottom],
        modes: { ...terminal.modes },
        isCursorHidden: coreService!.isCursorHidden,
        mouse: [coreMouseService!.activeProtocol, coreMouseService!.activeEncoding],
        next: sgrOfAttributes(core._inputHandler._curAttrData),
      }
    },
  }
}
