/*
 * Deletes a session in a fixed order: mark it deleted, end its agent, remove what is stored, let
 * go of the live objects, then remove the attachments. The mark comes before the first wait, so
 * that a start which comes in meanwhile is refused. A failure on the way lifts the mark and the
 * hook suppression again and is thrown on to the caller.
 */
import { assertNotOutside, suppressHooks } from '../registry/outside-conversations.ts'
import { announceArchived } from './archive-session.ts'
import { endForDelete } from './end-for-removal.ts'
import type { RemovalRoom } from './removal-room.ts'
import { deleteStoredSession, forgetSession, prepareDeletion, removeAttachments } from './stored-session.ts'

/** Deletes a session, if there is one of this id. Resolves when nothing of it is left. */
export async function deleteSession(room: RemovalRoom, id: string): Promise<void> {
  const { attachmentRootOf, db, limits, live, observed, operations, roster } = room
  const row = db.getSessionMetadata(id)
  const session = live.get(id)?.session
  const message = 'Stop the externally managed agent before deleting its saved session.'
  const outside = assertNotOutside(room, id, message)
  // A session that is just starting may have neither a row nor an object yet, so a running start
  // also counts as something to delete.
  const isStarting = operations.has(id, 'spawn') || operations.has(id, 'reconnect')
  if (!row && !session && !outside && !isStarting) return

  limits.giveUpFollowUps(id)
  const attachmentRoot = row || session ? attachmentRootOf(row?.taskId ?? session?.taskId ?? null) : undefined
  // If an earlier deletion had already set the mark, a failure here must not lift it.
  const wasDeleted = operations.isDeleted(id)
  operations.markDeleted(id)
  operations.fence.clear(id)
  const endOperation = operations.begin(id, 'delete', { attachmentRoot })
  const endSuppression = suppressHooks(room, [live.terminal.get(id)])
  roster.requestSessionsChanged()
  try {
    await endForDelete(room, id)
    await prepareDeletion(room, [id])
    const folder = deleteStoredSession(room, id, attachmentRoot)
    live.acp.delete(id)
    live.terminal.delete(id)
    forgetSession(room, id)
    if (outside) observed.claimSession(id)
    await removeAttachments(room, id, folder)
    announceArchived(room)
  } catch (err) {
    endSuppression()
    if (!wasDeleted) operations.unmarkDeleted(id)
    roster.requestSessionsChanged()
    throw err
  } finally {
    endOperation()
  }
}
