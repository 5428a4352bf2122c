import type { SessionStreamChannel } from './backend-client.ts'
import { ListenerSet } from './event-hub.ts'

/** Asks for what belongs to an id as long as somebody holds it, and anew on every new socket. */
export function createSubscriptions(tell: (ids: string[], isWanted: boolean) => void) {
  const holders = new Map<string, number>()
  return {
    acquire: (id: string): (() => void) => {
      const before = holders.get(id) ?? 0
      holders.set(id, before + 1)
      if (before === 0) tell([id], true)
      let isHeld = true
      return () => {
        if (!isHeld) return
        isHeld = false
        const others = holders.get(id)! - 1
        if (others > 0) return void holders.set(id, others)
        holders.delete(id)
        tell([id], false)
      }
    },
    has: (id: string): boolean => holders.has(id),
    renew: (): void => {
      if (holders.size > 0) tell([...holders.keys()], true)
    },
  }
}

const settledAfterMs = 1000

/**
 * The sessions whose frames the server sends to this page. A subscription and the first read of a history travel on two
 * connections, and a frame from between them would be in neither; so each session is read on once more when both have
 * surely arrived.
 */
export function createSessionStreamChannel(tell: (sessionIds: string[], isWanted: boolean) => void) {
  const cursors = new ListenerSet<{ sessionId: string }>()
  const missed = (sessionIds: readonly string[]) => {
    for (const sessionId of sessionIds) if (subscriptions.has(sessionId)) cursors.call({ sessionId })
  }
  const subscriptions = createSubscriptions((sessionIds, isWanted) => {
    tell(sessionIds, isWanted)
    if (isWanted) setTimeout(() => missed(sessionIds), settledAfterMs)
  })
  const channel: SessionStreamChannel = { acquire: subscriptions.acquire, onCursor: cursors.add }
  return { channel, missed, renew: subscriptions.renew }
}
