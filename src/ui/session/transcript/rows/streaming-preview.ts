import { createContext, use, useCallback, useSyncExternalStore } from 'react'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'
import type { StreamingPreview } from '../stream/entries.ts'

/** The words of the reply that is being written. They change with every few letters, which concerns one row alone. */
export interface PreviewStore {
  get(entryId: string): StreamingPreview | null
  set(preview: StreamingPreview | null): void
  subscribe(listener: () => void): () => void
}

/** A long list or table is drawn as a whole with each change. One that takes no longer than this never holds up the page. */
const quickDrawMs = 50
/** After a slow draw, the page has this many times as long for everything else. */
const restFactor = 2
/** Timers of a page in the background are late by up to a minute, which says nothing about its drawing. */
const longestRestMs = 3000

export function createPreviewStore(): PreviewStore {
  let current: StreamingPreview | null = null
  let latest: StreamingPreview | null = null
  let restsUntil = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  const listeners = new ListenerSet<void>()

  function show(): void {
    clearTimeout(timer)
    timer = undefined
    current = latest
    const startedAt = performance.now()
    listeners.call()
    // The rows are drawn before the browser comes to its next task.
    setTimeout(() => {
      const tookMs = performance.now() - startedAt
      restsUntil = tookMs > quickDrawMs ? performance.now() + Math.min(tookMs * restFactor, longestRestMs) : 0
    })
  }

  return {
    get: (entryId) => (current?.id === entryId ? current : null),
    set(preview) {
      if (latest === preview) return
      latest = preview
      const restMs = restsUntil - performance.now()
      // The end of a reply, and the beginning of another one, never wait.
      if (restMs <= 0 || preview?.id !== current?.id) show()
      else timer ??= setTimeout(show, restMs)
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
