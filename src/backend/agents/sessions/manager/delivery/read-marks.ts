/*
 * Marks a session as read or unread, wherever its state is kept. A live session object is asked
 * first, then a session that is observed from outside, and last the stored row, which is updated
 * and broadcast here. The first that applies ends the work.
 */
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { ManagerContext } from '../manager-context.ts'
import { broadcastSession } from '../stream/broadcast-state.ts'

export const markSessionRead = (context: ManagerContext, id: string): void => mark(context, id, false)

export const markSessionUnread = (context: ManagerContext, id: string): void => mark(context, id, true)

function mark(context: ManagerContext, id: string, unseen: boolean): void {
  const { db, live, memory, noteSeen, observed } = context
  memory.unseenByMissingWorktree.delete(id)
  const entry = live.get(id)
  // The live object takes the mark itself, so neither the row nor the broadcast below is touched.
  if (entry) return unseen ? entry.markUnread() : entry.markRead()

  const outside = observed.getSessionByOrvaneId(id)
  if (outside) {
    if (!unseen && outside.unseen) noteSeen?.(id)
    return unseen ? observed.markUnread(id) : observed.markRead(id)
  }

  if (unseen) memory.unseen.add(id)
  else memory.unseen.delete(id)
  const row = db.getSessionMetadata(id)
  if (!row || !isChanged(row, unseen)) return
  // Reading also turns a stored `unread` state into `idle`; marking as unread leaves `lastState`
  // alone.
  db.updateSessionMetadata(id, { unseen, ...(!unseen && row.lastState === 'unread' && { lastState: 'idle' }) })
  if (!unseen) noteSeen?.(id)
  broadcastSession(context, id)
}

const isChanged = (row: SessionMetadata, unseen: boolean) =>
  unseen ? !row.unseen : row.unseen || row.lastState === 'unread'
