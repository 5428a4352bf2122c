/*
 * Tracks an element's visibility in a ref, so that a change causes no render. While disabled or
 * without an observer, the element counts as visible.
 */
import { useEffect, useRef, type RefObject } from 'react'

/** A ref that tells whether a person can see the element. */
export function useOnScreen(element: RefObject<Element | null>, enabled: boolean): Readonly<RefObject<boolean>> {
  const isOnScreen = useRef(true)
  useEffect(() => {
    const { current } = element
    isOnScreen.current = true
    if (!enabled || !current || !globalThis.IntersectionObserver) return
    const observer = new IntersectionObserver((entries) => {
      // Entries are queued in order, so the last one is current.
      isOnScreen.current = entries.at(-1)?.isIntersecting ?? true
    })
    observer.observe(current)
    return () => observer.disconnect()
  }, [element, enabled])
  return isOnScreen
}
