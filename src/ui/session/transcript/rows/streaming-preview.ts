import { createContext, use, useCallback, useSyncExternalStore } from 'react'
import type { StreamingPreview } from '../stream/entries.ts'
import { createPacedValue } from './paced-value.ts'

/** The text of the reply that is being written. It changes with every few letters, and only one row reads it. */
export interface PreviewStore {
  get(entryId: string): StreamingPreview | null
  set(preview: StreamingPreview | null): void
  subscribe(listener: () => void): () => void
}

export function createPreviewStore(): PreviewStore {
  const paced = createPacedValue<StreamingPreview | null>(null)
  return {
    get(entryId) {
      const preview = paced.get()
      return preview?.id === entryId ? preview : null
    },
    // Only further text of the same reply is paced: its beginning and its end are shown at once.
    set: (preview) => paced.set(preview, { atOnce: preview?.id !== paced.get()?.id }),
    subscribe: paced.subscribe,
  }
}

export const PreviewStoreContext = createContext<PreviewStore>(createPreviewStore())

/** Null for every row except the one that is being written. */
export function useStreamingPreview(entryId: string): StreamingPreview | null {
  const store = use(PreviewStoreContext)
  const subscribe = useCallback((listener: () => void) => store.subscribe(listener), [store])
  return useSyncExternalStore(subscribe, () => store.get(entryId))
}
