import { useSyncExternalStore } from 'react'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'

const anchors = new Map<string, number>()
const changed = new ListenerSet<void>()

/** By session: the row that its transcript is to bring into sight, since somebody opened it from a search or a link. */
export const sessionViewAnchor = {
  get: (sessionId: string): number | null => anchors.get(sessionId) ?? null,
  set(sessionId: string, seq: number | null): void {
    if (sessionViewAnchor.get(sessionId) === seq) return
    if (seq === null) anchors.delete(sessionId)
    else anchors.set(sessionId, seq)
    changed.call()
  },
}

export const useSessionViewAnchor = (sessionId: string): number | null =>
  useSyncExternalStore(changed.add, () => sessionViewAnchor.get(sessionId))
