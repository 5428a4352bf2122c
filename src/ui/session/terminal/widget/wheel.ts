import type { Terminal } from '@xterm/xterm'

/** A wheel's notch is 100 to 120 pixels, which makes three lines, as where browsers count in lines. */
export const pixelsPerLine = 40
/** The most lines for one event: without a limit, a flick on a touch pad would scroll a program for seconds. */
const maxLines = 10
const linesPerTick = 3

/** Whether the program handles the wheel itself. */
export const isWheelForProgram = ({ buffer, modes }: Pick<Terminal, 'buffer' | 'modes'>): boolean =>
  buffer.active.type === 'alternate' || modes.mouseTrackingMode !== 'none'

/** Sends the program one step for each line; negative `lines` scroll up. */
export function turnWheel(
  screen: Element,
  lines: number,
  { clientX, clientY }: Pick<Touch, 'clientX' | 'clientY'>,
): void {
  const step = { deltaY: Math.sign(lines), deltaMode: WheelEvent.DOM_DELTA_LINE, clientX, clientY }
  for (let line = 0; line < Math.abs(lines); line++) {
    screen.dispatchEvent(new WheelEvent('wheel', { ...step, bubbles: true, cancelable: true }))
  }
}

/** Sends full-screen programs one step for each scrolled line, however finely the wheel reports. */
export function translateWheelToLineSteps(terminal: Terminal): { dispose(): void } {
  let rest = 0

  terminal.attachCustomWheelEventHandler((event) => {
    const { deltaY, deltaMode } = event
    const screen = terminal.element?.querySelector('.xterm-screen')
    if (!event.isTrusted || !isWheelForProgram(terminal) || deltaY === 0 || !screen) return true
    const direction = Math.sign(deltaY)
    if (direction !== Math.sign(rest)) rest = 0
    rest += deltaMode === WheelEvent.DOM_DELTA_PIXEL ? deltaY / pixelsPerLine : deltaY * linesPerTick
    let lines = Math.trunc(Math.abs(rest))
    rest -= lines * direction
    if (lines > maxLines) {
      lines = maxLines
      rest = 0
    }
    turnWheel(screen, lines * direction, event)
    event.preventDefault()
    return false
  })
  return { dispose: () => terminal.attachCustomWheelEventHandler(() => true) }
}
