import { useLayoutEffect, type RefObject } from 'react'

/**
 * Calls `paint` now, and again whenever the transcript's rows change. Pass another function when something else is to
 * be highlighted.
 */
export function useRowPaint(root: RefObject<HTMLElement | null>, paint: ((root: HTMLElement) => void) | null): void {
  useLayoutEffect(() => {
    const element = root.current
    if (!element || !paint) return
    paint(element)
    // Called before the next frame, so that no row is ever seen without its paint.
    const observer = new MutationObserver(() => paint(element))
    observer.observe(element, { subtree: true, childList: true, characterData: true })
    return () => observer.disconnect()
  }, [root, paint])
}
