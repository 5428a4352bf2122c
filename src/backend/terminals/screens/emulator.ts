import { UnicodeGraphemesAddon } from './grapheme-widths.ts'
import * as headless from '@xterm/headless'
import type { ITerminalAddon, Terminal } from '@xterm/headless'
import { keepNothingAboveAlternateScreen } from '#common/terminal/alternate-screen.ts'

/**
 * The inner state of the emulator that its public interface doesn't show: cells as they are stored, and the parts of a
 * terminal's state that no sequence asks for. Pages, back end and Orbiter use the same version of the emulator, so this
 * may be exact.
 */
export interface EmulatorCore {
  buffers: { normal: CoreBuffer; alt: CoreBuffer; active: CoreBuffer }
  _inputHandler: {
    _curAttrData: CellAttributes
    _eraseInBufferLine(y: number, start: number, end: number, clearWrap: boolean, respectProtect: boolean): void
    _resetBufferLine(y: number, respectProtect: boolean): void
  }
  _oscLinkService: { getLinkData(id: number): { id?: string; uri: string } | undefined }
  /** Parses the text at once. Errors are thrown here, and not later from a timer as with `write`. */
  writeSync(data: string): void
}

export interface CoreBuffer {
  lines: { readonly length: number; get(index: number): CoreLine | undefined; trimStart(count: number): void }
  /** The index of the line at the top of the screen. `ydisp` is that of the line to which a reader has scrolled. */
  ybase: number
  ydisp: number
  x: number
  y: number
  savedX: number
  /** The row of the saved cursor, counted from the first line and not from the top of the screen. */
  savedY: number
  savedCurAttrData: CellAttributes
  scrollTop: number
  scrollBottom: number
}

export interface CoreLine {
  readonly length: number
  /** Whether the line continues the one before. */
  readonly isWrapped: boolean
  /** Three words for each cell: content, foreground, background. */
  readonly _data: Uint32Array
  readonly _combined: Record<number, string | undefined>
  readonly _extendedAttrs: Record<number, ExtendedAttributes | undefined>
}

interface ExtendedAttributes {
  /** Underline style and colour in one word. */
  _ext: number
  _urlId: number
}

/** A cell, or what the next one will look like. */
export interface CellAttributes {
  fg: number
  bg: number
  extended: ExtendedAttributes
}

export interface EmulatorSize {
  cols: number
  rows: number
}

// Node shows a CommonJS package's exports under `default` only.
const Emulator = (headless as typeof headless & { default?: typeof headless }).default?.Terminal ?? headless.Terminal

export function createEmulator(
  { cols, rows, scrollback }: EmulatorSize & { scrollback: number },
  platform: NodeJS.Platform = process.platform,
) {
  const terminal: Terminal = new Emulator({
    cols,
    rows,
    scrollback,
    allowProposedApi: true,
    logLevel: 'off',
    // Windows draws a taller screen anew from its top: lines that came back from above would be written over.
    windowsPty: platform === 'win32' ? { backend: 'conpty' } : {},
  })
  // Widths have to agree with those of the pages, or the cursor drifts apart from the text.
  terminal.loadAddon(new UnicodeGraphemesAddon() as unknown as ITerminalAddon)
  terminal.unicode.activeVersion = '15-graphemes'
  keepNothingAboveAlternateScreen(terminal)
  const { _core: core } = terminal as unknown as { _core: EmulatorCore }
  terminal.parser.registerCsiHandler({ final: 'J' }, ([what]) => what === 1 && eraseAbove(core))
  return { terminal, core }
}

/**
 * Erases the screen above the cursor. The emulator itself fails on a missing row when it erases up to the screen's last
 * cell.
 */
function eraseAbove({ buffers: { active }, _inputHandler: input }: EmulatorCore): boolean {
  if (active.lines.get(active.y + 1)) return false
  input._eraseInBufferLine(active.y, 0, active.x + 1, true, false)
  for (let y = 0; y < active.y; y++) input._resetBufferLine(y, false)
  return true
}
