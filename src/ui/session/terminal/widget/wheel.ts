import type { Terminal } from '@xterm/xterm'

/** A wheel's notch is 100 to 120 pixels: three lines, as many as where it is counted in lines. Vim moves three rows for each. */
const pixelsPerLine = 40
/** Of one event: a flick of a touch pad would scroll a program for seconds. */
const maxLines = 10
const linesPerTick = 3

/** Gives full-screen programs one step for each line that a wheel was turned, however fine its steps are. */
export function translateWheelToLineSteps(terminal: Terminal): { dispose(): void } {
  let rest = 0

  terminal.attachCustomWheelEventHandler((event) => {
    const { deltaY, deltaMode, clientX, clientY } = event
    const isForProgram = terminal.buffer.active.type === 'alternate' || terminal.modes.mouseTrackingMode !== 'none'
    const screen = terminal.element?.querySelector('.xterm-screen')
    if (!event.isTrusted || !isForProgram || deltaY === 0 || !screen) return true
    const direction = Math.sign(deltaY)
    if (direction !== Math.sign(rest)) rest = 0
    rest += deltaMode === WheelEvent.DOM_DELTA_PIXEL ? deltaY / pixelsPerLine : deltaY * linesPerTick
    let lines = Math.trunc(Math.abs(rest))
    rest -= lines * direction
    if (lines > maxLines) {
      lines = maxLines
      rest = 0
    }
    for (let line = 0; line < lines; line++) {
      const step = { deltaY: direction, deltaMode: WheelEvent.DOM_DELTA_LINE, clientX, clientY }
      screen.dispatchEvent(new WheelEvent('wheel', { ...step, bubbles: true, cancelable: true }))
    }
    event.preventDefault()
    return false
  })
  return { dispose: () => terminal.attachCustomWheelEventHandler(() => true) }
}
