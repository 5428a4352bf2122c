import { useSyncExternalStore } from 'react'

const reducedMotion = matchMedia('(prefers-reduced-motion: reduce)')
const subscribe = (listener: () => void) => {
  reducedMotion.addEventListener('change', listener)
  return () => reducedMotion.removeEventListener('change', listener)
}

/** Whether the person wants things to stand still. */
export const useReducedMotion = () => useSyncExternalStore(subscribe, () => reducedMotion.matches)
