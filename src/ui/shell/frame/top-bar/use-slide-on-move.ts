import { useLayoutEffect, useRef, type RefObject } from 'react'

/** Lets a control glide to its new place when those before it come or go. Its style has a transition of `translate`. */
export function useSlideOnMove(control: RefObject<HTMLElement | null>): void {
  const lastLeft = useRef<number>(undefined)
  useLayoutEffect(() => {
    const element = control.current
    if (!element) return
    const before = lastLeft.current
    const { left } = element.getBoundingClientRect()
    lastLeft.current = left
    if (before === undefined || before === left) return

    const { style } = element
    style.transition = 'none'
    style.translate = `${before - left}px`
    let frame = requestAnimationFrame(() => {
      style.transition = ''
      frame = requestAnimationFrame(() => (style.translate = ''))
    })
    return () => {
      cancelAnimationFrame(frame)
      style.transition = ''
      style.translate = ''
    }
  })
}
