import { useCallback } from 'react'

/** How far each view of the page was scrolled when it was last shown. */
const keptPlaces = new Map<string, number>()

/** For the `ref` of a box that scrolls: whoever comes back to it finds the place that they left. */
export function useKeptScroll(key: string): (box: HTMLElement | null) => (() => void) | undefined {
  return useCallback(
    (box) => {
      if (!box) return undefined
      box.scrollTop = keptPlaces.get(key) ?? 0
      const remember = () => {
        if (box.scrollTop > 0) keptPlaces.set(key, box.scrollTop)
        else keptPlaces.delete(key)
      }
      box.addEventListener('scroll', remember, { passive: true })
      return () => box.removeEventListener('scroll', remember)
    },
    [key],
  )
}
