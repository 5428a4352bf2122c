import { useEffect } from 'react'
import { holdUnsavedWork } from '#ui/foundation/unsaved-work.ts'

/** While a component has text that would be lost with the page, closing the page is asked about. */
export function useUnsavedWork(isUnsaved: boolean): void {
  useEffect(() => (isUnsaved ? holdUnsavedWork() : undefined), [isUnsaved])
}
