import type { Terminal } from '@xterm/xterm'
import { isWheelForProgram, pixelsPerLine, turnWheel } from './wheel.ts'

/** A finger that moves less than this many pixels taps. */
const tapPixels = 6

/**
 * Scrolls with a finger, which the widget can't do itself: through its lines, or in the program that fills the screen.
 */
export function scrollByTouch(terminal: Terminal): { dispose(): void } {
  const listening = new AbortController()
  const { signal } = listening
  const { element } = terminal
  const screen = element?.querySelector('.xterm-screen')
  /** The finger's last position; undefined while its move doesn't scroll the terminal. */
  let last: Touch | undefined
  let isScrolling = false
  /** The part of the last move that was less than a line. It is added to the next one. */
  let restPixels = 0

  function start({ touches }: TouchEvent): void {
    last = touches.length === 1 ? touches[0] : undefined
    isScrolling = false
    restPixels = 0
  }

  function move(event: TouchEvent): void {
    const [touch] = event.touches
    if (!screen || !touch || !last) return
    const [right, down] = [touch.clientX - last.clientX, touch.clientY - last.clientY]
    if (!isScrolling) {
      if (Math.hypot(right, down) < tapPixels) return
      isScrolling = event.cancelable && Math.abs(down) > Math.abs(right) && !canScroll(element?.parentElement, -down)
      if (!isScrolling) return void (last = undefined)
    }
    event.preventDefault()
    last = touch
    const pixels = terminal.modes.mouseTrackingMode === 'none' ? screen.clientHeight / terminal.rows : pixelsPerLine
    const lines = Math.trunc((restPixels - down) / pixels)
    restPixels -= down + lines * pixels
    if (isWheelForProgram(terminal)) turnWheel(screen, lines, touch)
    else terminal.scrollLines(lines)
  }

  element?.addEventListener('touchstart', start, { passive: true, signal })
  element?.addEventListener('touchmove', move, { passive: false, signal })
  return { dispose: () => listening.abort() }
}

/**
 * Whether the browser can scroll the element around the terminal, which is smaller than a terminal that has the size of
 * another window.
 */
function canScroll(place: Element | null | undefined, by: number): boolean {
  if (!place || getComputedStyle(place).overflowY !== 'auto') return false
  const { scrollTop, scrollHeight, clientHeight } = place
  return by > 0 ? scrollTop + clientHeight < scrollHeight - 1 : scrollTop > 0
}
