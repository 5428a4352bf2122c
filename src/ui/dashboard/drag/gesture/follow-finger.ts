import type { Point } from './drag-machine.ts'

/** How far from the press the first event of its finger may lie. */
const sameFingerPx = 24

export interface FingerListeners {
  /** Whether the finger is ours: then the browser neither scrolls with it nor makes a click of its end. */
  isOurs: () => boolean
  onMove: (point: Point) => void
  onEnd: (point: Point) => void
  onCancel: () => void
}

/**
 * Follows the finger that has pressed `target` at `pressed`, by its touch events: once a card is lifted, the browser would
 * scroll with a finger that is followed by pointer events alone.
 */
export function followFinger(
  { target, pressed, signal }: { target: Element; pressed: Point; signal: AbortSignal },
  { isOurs, onMove, onEnd, onCancel }: FingerListeners,
): void {
  let touchId: number | undefined
  const seen = new WeakSet<Event>()

  const findTouch = ({ changedTouches }: TouchEvent) => {
    const touches = [...changedTouches]
    touchId ??= touches.find(
      ({ clientX, clientY }) => Math.hypot(clientX - pressed.x, clientY - pressed.y) < sameFingerPx,
    )?.identifier
    return touches.find(({ identifier }) => identifier === touchId)
  }
  const on = (name: 'touchstart' | 'touchmove' | 'touchend' | 'touchcancel', act: (point: Point) => void) => {
    const isPassive = name === 'touchstart' || name === 'touchcancel'
    const listen = (event: Event) => {
      if (seen.has(event)) return
      seen.add(event)
      const touch = findTouch(event as TouchEvent)
      if (!touch || signal.aborted) return
      if (!isPassive && isOurs() && event.cancelable) event.preventDefault()
      act({ x: touch.clientX, y: touch.clientY })
    }
    // A row that the list takes away still gets the events of the finger that pressed it, and nobody above it does.
    for (const place of [window, target])
      place.addEventListener(name, listen, { capture: true, passive: isPassive, signal })
  }

  on('touchstart', () => {})
  on('touchmove', onMove)
  on('touchend', onEnd)
  on('touchcancel', onCancel)
}
