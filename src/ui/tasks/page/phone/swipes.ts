import { useRef, type MouseEvent, type PointerEvent } from 'react'

/** In pixels: how far a finger moves before the gesture counts, and how far it may stray from its line. */
const [downPx, sidePx, crossPx] = [56, 64, 24]

interface Gesture {
  pointerId: number
  x: number
  y: number
}

const travelFrom = ({ x, y }: Gesture, event: PointerEvent) => ({ x: event.clientX - x, y: event.clientY - y })
const gestureOf = ({ pointerId, clientX, clientY }: PointerEvent): Gesture => ({ pointerId, x: clientX, y: clientY })

/** Spread the handlers over what is swiped down. The click that ends a swipe presses nothing. */
export function useSwipeDown(onSwipe: () => void) {
  const gesture = useRef<Gesture | null>(null)
  const wasSwipe = useRef(false)
  return {
    onPointerDown(event: PointerEvent) {
      gesture.current = gestureOf(event)
      wasSwipe.current = false
    },
    onPointerMove(event: PointerEvent) {
      const { current } = gesture
      if (!current || current.pointerId !== event.pointerId) return
      const { x, y } = travelFrom(current, event)
      const isAcross = Math.abs(x) > crossPx && Math.abs(x) > Math.abs(y)
      if (event.buttons === 0 || isAcross) gesture.current = null
      else if (y > downPx) {
        gesture.current = null
        wasSwipe.current = true
        onSwipe()
      }
    },
    onPointerUp() {
      gesture.current = null
    },
    onClickCapture(event: MouseEvent) {
      // The keyboard's click has no count.
      if (!wasSwipe.current || event.detail === 0) return
      wasSwipe.current = false
      if (event.target instanceof Element && event.target.closest('[role="radio"]')) return
      event.preventDefault()
      event.stopPropagation()
    },
  }
}

/** Spread all but `consumeSwiped`, which tells a click whether it only ended a swipe. */
export function useSideSwipe(onSwipe: () => void) {
  const gesture = useRef<Gesture | null>(null)
  const wasSwipe = useRef(false)
  return {
    onPointerDown(event: PointerEvent) {
      wasSwipe.current = false
      if (event.button !== 0) return
      gesture.current = gestureOf(event)
    },
    onPointerMove(event: PointerEvent) {
      const { current } = gesture
      if (!current || current.pointerId !== event.pointerId) return
      const { x, y } = travelFrom(current, event)
      const isAcross = Math.abs(y) > crossPx && Math.abs(y) > Math.abs(x)
      if (event.buttons === 0 || isAcross) gesture.current = null
      else if (Math.abs(x) > crossPx) {
        // Not before it moves: whoever holds the pointer gets its click too, and no button within would be pressed.
        try {
          event.currentTarget.setPointerCapture(event.pointerId)
        } catch {
          // The pointer may be gone already.
        }
      }
    },
    onPointerUp(event: PointerEvent) {
      const { current } = gesture
      if (!current || current.pointerId !== event.pointerId) return
      gesture.current = null
      const { x, y } = travelFrom(current, event)
      if (Math.abs(x) <= sidePx || Math.abs(x) < Math.abs(y)) return
      wasSwipe.current = true
      setTimeout(onSwipe)
    },
    onPointerCancel() {
      gesture.current = null
    },
    consumeSwiped: (): boolean => {
      const { current } = wasSwipe
      wasSwipe.current = false
      return current
    },
  }
}
