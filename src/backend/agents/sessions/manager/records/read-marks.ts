/*
 * Sets or clears the unread mark where the session is held: in its live object, else in the
 * observed conversation, else in the flag and the stored row.
 */
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import { broadcastSession } from './broadcast-state.ts'
import type { RecordsRoom } from './records-room.ts'

export const markSessionRead = (room: RecordsRoom, id: string): void => mark(room, id, false)

export const markSessionUnread = (room: RecordsRoom, id: string): void => mark(room, id, true)

function mark(room: RecordsRoom, id: string, unseen: boolean): void {
  const { db, live, memory, noteSeen, observed } = room
  memory.unseenByMissingWorktree.delete(id)
  const entry = live.get(id)
  if (entry) return unseen ? entry.markUnread() : entry.markRead()

  const outside = observed.getSessionByOrvaneId(id)
  if (outside) {
    if (!unseen && outside.unseen) noteSeen(id)
    return unseen ? observed.markUnread(id) : observed.markRead(id)
  }

  if (unseen) room.unseen.add(id)
  else room.unseen.delete(id)
  const row = db.getSessionMetadata(id)
  // Without a row or a real change nothing is written or announced, though the flag above is
  // already set.
  if (!row || !isChanged(row, unseen)) return
  // Reading also turns a stored `unread` state into `idle`; marking as unread leaves `lastState`
  // as it is.
  db.updateSessionMetadata(id, { unseen, ...(!unseen && row.lastState === 'unread' && { lastState: 'idle' }) })
  if (!unseen) noteSeen(id)
  broadcastSession(room, id)
}

const isChanged = (row: SessionMetadata, unseen: boolean) =>
  unseen ? !row.unseen : row.unseen || row.lastState === 'unread'
