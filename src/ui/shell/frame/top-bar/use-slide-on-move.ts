import { useLayoutEffect, useRef, type RefObject } from 'react'

/** Lets a control glide to its new place when those before it come or go. Its style has a transition of `translate`. */
export function useSlideOnMove(control: RefObject<HTMLElement | null>): void {
  const last = useRef<{ left: number; windowWidth: number }>(undefined)
  useLayoutEffect(() => {
    const element = control.current
    if (!element) return
    const before = last.current
    // Not the box on screen, which a running glide moves.
    const left = element.offsetLeft
    last.current = { left, windowWidth: innerWidth }
    // In a window that became narrower, it would come from outside.
    return before?.windowWidth === innerWidth && before.left !== left
      ? glideFrom(element, before.left - left)
      : undefined
  })
}

/** Answers how to stop. */
function glideFrom({ style }: HTMLElement, offset: number): () => void {
  style.transition = 'none'
  style.translate = `${offset}px`
  let frame = requestAnimationFrame(() => {
    style.transition = ''
    frame = requestAnimationFrame(() => (style.translate = ''))
  })
  return () => {
    cancelAnimationFrame(frame)
    style.transition = ''
    style.translate = ''
  }
}
