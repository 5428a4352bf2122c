import { useEffect, type RefObject } from 'react'
import { focusWhenMounted } from './focus-when-mounted.ts'

/** Puts the person into a field that has just appeared, with its text selected. */
export function useAutofocusSelect(field: RefObject<HTMLElement | null>, enabled = true): void {
  useEffect(() => {
    if (enabled) return focusWhenMounted(() => field.current, { select: true })
  }, [field, enabled])
}
