import { createContext, use, useCallback, useSyncExternalStore } from 'react'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'
import type { StreamingPreview } from '../stream/entries.ts'

/** The words of the reply that is being written. They change with every few letters, which concerns one row alone. */
export interface PreviewStore {
  get(entryId: string): StreamingPreview | null
  set(preview: StreamingPreview | null): void
  subscribe(listener: () => void): () => void
}

export function createPreviewStore(): PreviewStore {
  let current: StreamingPreview | null = null
  const listeners = new ListenerSet<void>()
  return {
    get: (entryId) => (current?.id === entryId ? current : null),
    set(preview) {
      if (current === preview) return
      current = preview
      listeners.call()
    },
    subscribe: listeners.add,
  }
}

export const PreviewStoreContext = createContext<PreviewStore>(createPreviewStore())

/** Null for any row but the one that is being written. */
export function useStreamingPreview(entryId: string): StreamingPreview | null {
  const store = use(PreviewStoreContext)
  const subscribe = useCallback((listener: () => void) => store.subscribe(listener), [store])
  return useSyncExternalStore(subscribe, () => store.get(entryId))
}
