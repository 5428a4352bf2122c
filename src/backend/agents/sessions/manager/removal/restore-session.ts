/*
 * Clears the archived mark of a session and announces the change, without starting an agent. It
 * refuses when neither a conversation nor unsent words are left to go on with.
 */
import { CodedError } from '#common/server/coded-error.ts'
import { hasConversation } from '../records/stored-conversation.ts'
import { SessionNotFoundError } from '../session-errors.ts'
import { announceArchived } from './archive-session.ts'
import { holdsUnsentWords } from './archived-sessions.ts'
import type { RemovalRoom } from './removal-room.ts'

/** Puts an archived session back among the others, where it rests until somebody goes on with it. */
export async function restoreSession(room: RemovalRoom, id: string): Promise<void> {
  const { db, operations } = room
  // An archiving under way must settle before the row is read, or the mark seen below could be out
  // of date.
  await operations.whenSettled(id, ['archive'])
  const row = db.getSessionMetadata(id)
  if (!row || operations.isDeleted(id)) throw new SessionNotFoundError(id)
  // Restoring a session that is not archived succeeds without an announcement.
  if (!row.archived) return
  if (!(await hasConversation(room, row)) && !holdsUnsentWords(room, row)) {
    throw new CodedError('session_restore_refused', 'There is nothing left of this conversation to go on with.', {
      kind: 'conflict',
    })
  }
  db.setSessionArchived(id, false)
  announceArchived(room)
}
