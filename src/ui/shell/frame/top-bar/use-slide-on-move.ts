import { useLayoutEffect, useRef, type RefObject } from 'react'

/** Lets a control glide to its new place when those before it come or go. Its style has a transition of `translate`. */
export function useSlideOnMove(control: RefObject<HTMLElement | null>): void {
  const lastLeft = useRef<number>(undefined)
  useLayoutEffect(() => {
    const element = control.current
    if (!element) return
    const before = lastLeft.current
    // Not the box on screen, which a running glide moves.
    const left = element.offsetLeft
    lastLeft.current = left
    return before === undefined || before === left ? undefined : glideFrom(element, before - left)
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
