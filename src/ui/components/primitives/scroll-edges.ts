/*
 * Keeps a component informed of whether an element has more to scroll to on either side of one
 * axis. Scroll events and size changes both ask for a reading in the next animation frame, and
 * state changes only when an edge flips.
 */
import { useEffect, useState } from 'react'

/** Whether an element can scroll on towards its start and its end. */
export interface ScrollEdges {
  start: boolean
  end: boolean
}

const noEdges: ScrollEdges = { start: false, end: false }

/**
 * At position 0 with sizes 100 and 300, only `end` is true (100 < 299). At 199.5 it is false, so a
 * fractional stop short of the end counts as arrived.
 */
export const scrollEdges = (position: number, clientSize: number, scrollSize: number, threshold = 1): ScrollEdges => ({
  start: position > threshold,
  end: position + clientSize < scrollSize - threshold,
})

/**
 * `scrollLeft` runs negative in right-to-left text, hence the absolute value.
 */
const readEdges = (element: Element, isHorizontal: boolean) =>
  isHorizontal
    ? scrollEdges(Math.abs(element.scrollLeft), element.clientWidth, element.scrollWidth)
    : scrollEdges(element.scrollTop, element.clientHeight, element.scrollHeight)

/** `content` is an element whose size also matters, such as the one that grows inside. */
export function useScrollEdges(element: Element | null, axis?: 'x' | 'y', content?: Element | null): ScrollEdges {
  const [edges, setEdges] = useState(noEdges)

  useEffect(() => {
    if (!element) return
    let frame: number | undefined
    const read = () => {
      frame = undefined
      const next = readEdges(element, axis === 'x')
      // Returning the same object lets React skip the render.
      setEdges((current) => (current.start === next.start && current.end === next.end ? current : next))
    }
    const readSoon = () => {
      frame ??= requestAnimationFrame(read)
    }
    element.addEventListener('scroll', readSoon, { passive: true })
    const observer = new ResizeObserver(readSoon)
    // Observing also reports once at the start, which gives the first reading before anybody
    // scrolls.
    observer.observe(element)
    if (content) observer.observe(content)
    return () => {
      element.removeEventListener('scroll', readSoon)
      observer.disconnect()
      if (frame !== undefined) cancelAnimationFrame(frame)
    }
  }, [element, axis, content])

  // State may still hold the edges of an element that has gone.
  return element ? edges : noEdges
}
