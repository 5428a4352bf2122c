/*
 * Measures where a list begins within the content of its scroller, again whenever the scroller or
 * one of its direct children changes size.
 */
import { useLayoutEffect, useState } from 'react'

/** How far below the top of what scrolls a list begins, in pixels. */
export function useListOffset(scroller: HTMLElement | null, list: HTMLElement | null): number {
  const [offset, setOffset] = useState(0)
  useLayoutEffect(() => {
    if (!scroller || !list) return
    const measure = () => {
      const distance = list.getBoundingClientRect().top - scroller.getBoundingClientRect().top
      // Adding `scrollTop` cancels the scrolling: 100 px down, scrolled by 40, is 60 + 40.
      setOffset(Math.round(distance - scroller.clientTop + scroller.scrollTop))
    }
    const observer = new ResizeObserver(measure)
    for (const element of [scroller, ...scroller.children]) observer.observe(element)
    measure()
    return () => observer.disconnect()
  }, [scroller, list])
  return offset
}
