import { useLayoutEffect } from 'react'

/** How far each list, or part of one, was scrolled when it was last on screen. */
const offsets = new Map<string, number>()

/** Brings what scrolls back to where the person left it, as long as the page is open. */
export function useRememberedScroll(
  element: HTMLElement | null,
  [list, part]: readonly [list: string | undefined, part: string],
  axis: 'x' | 'y',
): void {
  useLayoutEffect(() => {
    if (!element || list === undefined) return
    const key = `${list}\n${part}`
    const offset = offsets.get(key) ?? 0
    element.scrollTo(axis === 'x' ? { left: offset } : { top: offset })
    const remember = () => void offsets.set(key, axis === 'x' ? element.scrollLeft : element.scrollTop)
    element.addEventListener('scroll', remember, { passive: true })
    return () => element.removeEventListener('scroll', remember)
  }, [element, list, part, axis])
}
