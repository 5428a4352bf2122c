import { isMacPlatform } from '#ui/components/primitives/hotkeys/key-combo.ts'
import { FitAddon } from '@xterm/addon-fit'
import { UnicodeGraphemesAddon } from '@xterm/addon-unicode-graphemes'
import { Terminal, type ILinkHandler } from '@xterm/xterm'
import '@xterm/xterm/css/xterm.css'
import { keepNothingAboveAlternateScreen } from '#common/terminal/alternate-screen.ts'
import { terminalBounds } from '#common/terminal/records.ts'
import type { TerminalFont } from '../settings/use-terminal-font.ts'
import { onWidgetInput, showCursorAfterReset } from './core.ts'
import { createDrawPacing } from './draw-pacing.ts'
import { followKeyboardProtocol } from './keyboard-protocol.ts'
import type { TerminalSize, TerminalSurface } from '../protocol/surface.ts'

/** How many lines the widget keeps: as many as the back end sends to a new view. */
const scrollbackLines = 5000
/** A replay that is longer than this is written in pieces, so that the page can handle keys in between. */
const replayPieceUnits = 32 * 1024

/** The terminal widget in the page. It outlives the view that created it. */
export interface TerminalWidget extends TerminalSurface {
  readonly terminal: Terminal
  /** Sets the font, and measures the terminal again when it is loaded. */
  setFont(font: TerminalFont): void
  /** Opens hyperlinks; set by the view that shows the widget now. */
  linkHandler: ILinkHandler | null
  /**
   * Gets all input for the program; set by the view that shows the widget now. `typed` is false for the widget's own
   * answers.
   */
  onInput: ((text: string, typed: boolean) => void) | null
  /** Whether the program distinguishes Shift+Enter from Enter. */
  tellsKeysApart(): boolean
  dispose(): void
}

export function createTerminalWidget(font: TerminalFont): TerminalWidget {
  const terminal = new Terminal({
    allowProposedApi: true,
    scrollback: scrollbackLines,
    cursorBlink: true,
    // Programs choose their colours without knowing the background, so the widget raises the contrast.
    minimumContrastRatio: 4.5,
    rightClickSelectsWord: isMacPlatform(),
    fontFamily: font.family,
    fontSize: font.size,
    lineHeight: font.lineHeight,
    linkHandler: {
      activate: (event, text, range) => widget.linkHandler?.activate(event, text, range),
      hover: (event, text, range) => widget.linkHandler?.hover?.(event, text, range),
      leave: (event, text, range) => widget.linkHandler?.leave?.(event, text, range),
      allowNonHttpProtocols: true,
    },
  })
  const fit = new FitAddon()
  terminal.loadAddon(fit)
  // The back end measures characters the same way. Otherwise the cursor would stand beside the text that is shown
  // again.
  terminal.loadAddon(new UnicodeGraphemesAddon())
  terminal.unicode.activeVersion = '15-graphemes'

  const pacing = createDrawPacing(terminal)
  const widget: TerminalWidget = {
    terminal,
    linkHandler: null,
    onInput: null,
    tellsKeysApart: followKeyboardProtocol(terminal),
    write(data, parsed) {
      const done = pacing.busy()
      terminal.write(data, () => {
        // `parsed` may write the next piece, so that the widget stays busy in between.
        parsed()
        done()
      })
    },
    replay(data, parsed) {
      const { baseY, viewportY } = terminal.buffer.active
      const fromEnd = baseY - viewportY
      // Nothing is drawn until all is written, or the person would see the lines rush by again.
      const release = pacing.hold()
      for (let from = 0; from < data.length; from += replayPieceUnits) {
        terminal.write(data.slice(from, from + replayPieceUnits))
      }
      terminal.write('', () => {
        release()
        // A reader further up stays there. The widget sees to that itself, except when the output begins by clearing
        // it.
        if (fromEnd > 0 && data.startsWith('\x1bc'))
          terminal.scrollToLine(Math.max(0, terminal.buffer.active.baseY - fromEnd))
        parsed()
      })
    },
    showSize({ cols, rows }) {
      // The size changes after the text that was written before, which was meant for the old one and is still being
      // read.
      terminal.write('', () => {
        if (terminal.cols !== cols || terminal.rows !== rows) terminal.resize(cols, rows)
      })
    },
    measure() {
      const place = terminal.element?.parentElement
      return place?.clientWidth && place.clientHeight ? boundedSize(fit.proposeDimensions()) : undefined
    },
    hasRoomForHistory: () => terminal.buffer.normal.length < scrollbackLines,
    setFont({ family, size, lineHeight }) {
      // The widget measures a font only when its name changes, but the same font may have been loaded since.
      if (terminal.options.fontFamily === family) terminal.options.fontFamily = 'monospace'
      Object.assign(terminal.options, { fontFamily: family, fontSize: size, lineHeight })
    },
    dispose: () => terminal.dispose(),
  }
  onWidgetInput(terminal, (text, typed) => widget.onInput?.(text, typed))
  showCursorAfterReset(terminal)
  keepNothingAboveAlternateScreen(terminal)
  return widget
}

/** Limits a size to what a terminal supports. A smaller view shows only a part of it. */
function boundedSize(size: TerminalSize | undefined): TerminalSize | undefined {
  if (!size || !Number.isFinite(size.cols) || !Number.isFinite(size.rows)) return undefined
  const { minCols, maxCols, minRows, maxRows } = terminalBounds
  return {
    cols: Math.min(Math.max(size.cols, minCols), maxCols),
    rows: Math.min(Math.max(size.rows, minRows), maxRows),
  }
}
