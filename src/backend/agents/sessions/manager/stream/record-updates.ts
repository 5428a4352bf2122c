import type { SessionUpdate } from '#common/session/updates.ts'
import type { StreamRoom } from './stream-room.ts'

/**
 * Adds updates to a session's transcript. Without a live object they are stored, in one transaction with what `alongside`
 * writes, and those who read the transcript are told to read it again.
 */
export function recordUpdates(
  { db, events, live, observeUpdate }: StreamRoom,
  id: string,
  updates: readonly SessionUpdate[],
  alongside: () => void = () => {},
): void {
  const chat = live.acp.get(id)
  if (chat) {
    alongside()
    for (const update of updates) chat.recordUpdate(update)
    return
  }
  const at = new Date().toISOString()
  db.transaction(() => {
    alongside()
    for (const update of updates) {
      observeUpdate(id, update, at)
      db.appendSessionUpdate(id, update, at)
    }
  })
  events.emit('session-history-changed', { sessionId: id })
}
