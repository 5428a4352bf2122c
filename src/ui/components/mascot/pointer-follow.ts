/*
 * Turns the pointer's place into a small shift and tilt for each mascot that follows it.
 * `subscribePointer` keeps one pair of browser listeners for all subscribers; events only store
 * the latest point, and `tell` passes it on once per frame. `usePointerFollow` measures its
 * element on each call and rounds the result, so that small moves cause no render.
 */
import { useEffect, useState, type RefObject } from 'react'

interface Point {
  x: number
  y: number
}

type PointerListener = (point: Point | null) => void

const listeners = new Set<PointerListener>()
let last: Point | null = null
let frame = 0

function tell(): void {
  frame = 0
  for (const listener of listeners) listener(last)
}

const note = (point: Point | null) => {
  last = point
  // At most one frame is pending; further moves before it only replace `last`.
  frame ||= requestAnimationFrame(tell)
}
const onMove = ({ clientX, clientY }: PointerEvent) => note({ x: clientX, y: clientY })
const onLeave = () => note(null)

/** Where the pointer is in the window; null once it has left. All mascots share the one pair of listeners. */
export function subscribePointer(listener: PointerListener): () => void {
  if (listeners.size === 0) {
    window.addEventListener('pointermove', onMove, { passive: true })
    document.documentElement.addEventListener('pointerleave', onLeave)
  }
  listeners.add(listener)
  return () => {
    listeners.delete(listener)
    if (listeners.size > 0) return
    window.removeEventListener('pointermove', onMove)
    document.documentElement.removeEventListener('pointerleave', onLeave)
    // With the last subscriber gone, the pending frame and the old point go too, so a later
    // subscriber starts clean.
    cancelAnimationFrame(frame)
    frame = 0
    last = null
  }
}

export interface PointerFollow extends Point {
  /** In degrees. */
  tilt: number
}

/** Most of the way is made near the mascot. */
const shape = (distance: number) => Math.tanh(1.6 * distance)
/**
 * Results move in quarters of a pixel or degree.
 */
const step = 0.25
const quantise = (value: number) => Math.round(value / step) * step
const [eyeReach, mostTilt] = [3, 5]

/** How far a mascot looks towards the pointer. */
export function usePointerFollow(element: RefObject<Element | null>, enabled: boolean): PointerFollow | null {
  const [state, setState] = useState<PointerFollow | null>(null)
  useEffect(() => {
    if (!enabled) return
    const stop = subscribePointer((point) => {
      const box = element.current?.getBoundingClientRect()
      if (!point || !box) return setState(null)
      // From -1 to 1, measured from the element's middle in halves of the window. In a window 1000
      // wide with the middle at 500, a pointer at 750 gives tanh(0.8), about 0.66: a shift of 2
      // and a tilt of 3.25. The lower limit of 1 keeps it from dividing by zero.
      const away = (at: number, start: number, extent: number, view: number) =>
        shape((at - (start + extent / 2)) / Math.max(view / 2, 1))
      const x = away(point.x, box.left, box.width, innerWidth)
      const y = away(point.y, box.top, box.height, innerHeight)
      const next = { x: quantise(x * eyeReach), y: quantise(y * eyeReach), tilt: quantise(x * mostTilt) }
      // Returning the current object tells React that nothing changed.
      setState((current) =>
        current?.x === next.x && current.y === next.y && current.tilt === next.tilt ? current : next,
      )
    })
    return () => {
      stop()
      setState(null)
    }
  }, [element, enabled])
  return state
}
