import { useSyncExternalStore } from 'react'

const reducedMotion = matchMedia('(prefers-reduced-motion: reduce)')
const subscribe = (listener: () => void) => {
  reducedMotion.addEventListener('change', listener)
  return () => reducedMotion.removeEventListener('change', listener)
}

/** Whether things are to stand still: what the caller says counts, and else what the person wants of all programs. */
export function useReducedMotion(override?: boolean): boolean {
  const isPreferred = useSyncExternalStore(subscribe, () => reducedMotion.matches)
  return override ?? isPreferred
}
