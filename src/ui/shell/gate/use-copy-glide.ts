import { useLayoutEffect, useRef, type RefObject } from 'react'

const glideMs = 225

/** After each change of a block, its children glide from where they stood to where they stand. */
export function useCopyGlide(block: RefObject<HTMLElement | null>): void {
  const tops = useRef(new WeakMap<Element, number>())
  useLayoutEffect(() => {
    if (!block.current) return
    const isStill = matchMedia('(prefers-reduced-motion: reduce)').matches
    for (const element of block.current.children) {
      if (!(element instanceof HTMLElement) || !element.checkVisibility()) continue
      // Not the box on screen, which a running glide moves.
      const top = element.offsetTop
      const offset = (tops.current.get(element) ?? top) - top
      tops.current.set(element, top)
      if (offset === 0 || isStill) continue
      element.animate({ translate: [`0 ${offset}px`, '0 0'] }, { duration: glideMs, easing: 'ease-out' })
    }
  })
}
