import { useSyncExternalStore } from 'react'

/** Style sheets say the same with `@media (width < 45rem)`. */
const compactWidth = matchMedia('(width < 45rem)')

/** The window is as narrow as a phone: one thing is shown at a time, and side bars lie in the drawer. */
export const isCompactLayout = (): boolean => compactWidth.matches

function subscribe(listener: () => void): () => void {
  compactWidth.addEventListener('change', listener)
  return () => compactWidth.removeEventListener('change', listener)
}

export const useCompactLayout = (): boolean => useSyncExternalStore(subscribe, isCompactLayout)
