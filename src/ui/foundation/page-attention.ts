import { createContext, use, useSyncExternalStore } from 'react'
import { KeptViewContext } from './kept-view.ts'
import { usePageValue } from './page-value.ts'

/** Whether the person works in this window. */
export const pageAttention = {
  isAttended: (): boolean => !document.hidden && document.hasFocus(),
  subscribe: (listener: () => void): (() => void) => {
    const listeners = new AbortController()
    const { signal } = listeners
    for (const event of ['focus', 'blur']) window.addEventListener(event, listener, { signal })
    document.addEventListener('visibilitychange', listener, { signal })
    return () => listeners.abort()
  },
}

/** True around what lies covered, such as the pages beneath open settings: nobody sees it, and none of its commands run. */
export const CoveredContext = createContext(false)

/** Whether the person works in this window, and nothing covers this part of it. */
export function useWindowAttended(): boolean {
  const isAttended = useSyncExternalStore(pageAttention.subscribe, pageAttention.isAttended)
  const isShown = usePageValue(use(KeptViewContext).isShown)
  return !use(CoveredContext) && isShown && isAttended
}
