import { useSyncExternalStore } from 'react'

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

export const useWindowAttended = (): boolean => useSyncExternalStore(pageAttention.subscribe, pageAttention.isAttended)
