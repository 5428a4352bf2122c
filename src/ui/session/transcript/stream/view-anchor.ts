import { useSyncExternalStore } from 'react'

const anchors = new Map<string, number>()
const listeners = new Set<() => void>()

/** By session: the row that its transcript is to bring into sight, since somebody opened it from a search or a link. */
export const sessionViewAnchor = {
  get: (sessionId: string): number | null => anchors.get(sessionId) ?? null,
  set(sessionId: string, seq: number | null): void {
    if (sessionViewAnchor.get(sessionId) === seq) return
    if (seq === null) anchors.delete(sessionId)
    else anchors.set(sessionId, seq)
    for (const listener of listeners) listener()
  },
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

export const useSessionViewAnchor = (sessionId: string): number | null =>
  useSyncExternalStore(subscribe, () => sessionViewAnchor.get(sessionId))
