import type { IBufferRange, Terminal } from '@xterm/xterm'

/**
 * Internals of the terminal library that its public interface lacks. The library's version is pinned, so that they
 * can't change unnoticed.
 */
interface WidgetCore {
  coreService: { onUserInput(listener: () => void): unknown; isCursorHidden: boolean }
  _oscLinkService: { getLinkData(id: number): { uri: string } | undefined }
  _renderService: { _renderRows(start: number, end: number): void }
}

const coreOf = (terminal: Terminal) => (terminal as unknown as { _core: WidgetCore })._core

/**
 * Calls `listener` for all input for the program. `typed` is false for the widget's own answers, such as the cursor's
 * position.
 */
export function onWidgetInput(terminal: Terminal, listener: (text: string, typed: boolean) => void): void {
  let isTyped = false
  coreOf(terminal).coreService.onUserInput(() => (isTyped = true))
  terminal.onData((text) => {
    const typed = isTyped
    isTyped = false
    listener(text, typed)
  })
}

/**
 * Shows the cursor when the terminal is reset. The library forgets that, so a program that was killed could leave all
 * later ones without a cursor.
 */
export function showCursorAfterReset(terminal: Terminal): void {
  terminal.parser.registerEscHandler({ final: 'c' }, () => {
    coreOf(terminal).coreService.isCursorHidden = false
    return false
  })
}

/** Lets the widget draw only while `mayDraw` allows it. The caller has to refresh the skipped rows later. */
export function guardWidgetDrawing(terminal: Terminal, mayDraw: () => boolean): void {
  const service = coreOf(terminal)._renderService
  const draw = service._renderRows.bind(service)
  service._renderRows = (start, end) => {
    if (mayDraw()) draw(start, end)
  }
}

export interface WidgetHyperlink {
  uri: string
  range: IBufferRange
}

/** The hyperlinks that a program has set on a row. Rows count from 1. */
export function hyperlinksOnRow(terminal: Terminal, row: number): WidgetHyperlink[] {
  const line = terminal.buffer.active.getLine(row - 1)
  if (!line) return []
  const links: WidgetHyperlink[] = []
  for (let column = 0; column < line.length; column++) {
    const cell = line.getCell(column) as { extended?: { urlId: number }; hasExtendedAttrs?(): number } | undefined
    const id = cell?.hasExtendedAttrs?.() ? (cell.extended?.urlId ?? 0) : 0
    const uri = id ? coreOf(terminal)._oscLinkService.getLinkData(id)?.uri : undefined
    if (!uri) continue
    const last = links.at(-1)
    if (last?.uri === uri && last.range.end.x === column) last.range.end.x = column + 1
    else links.push({ uri, range: { start: { x: column + 1, y: row }, end: { x: column + 1, y: row } } })
  }
  return links
}
