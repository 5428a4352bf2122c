/*
 * Deletes a stored session after it has passed three checks: no live object, no orbiter record,
 * and a row that counts as an unconfirmed import. No `await` stands between the checks and the
 * deletion, so no other call can change the session in the meantime.
 */
import { CodedError } from '#common/server/coded-error.ts'
import { isUnconfirmedImport } from '../records/stored-record.ts'
import { SessionNotFoundError } from '../session-errors.ts'
import type { RemovalRoom } from './removal-room.ts'
import { deleteStoredSession, forgetSession } from './stored-session.ts'

/** Deletes a session that was taken over and shows nothing yet, so that nothing is lost. Refuses any other. */
export async function discardImportedSession(room: RemovalRoom, id: string): Promise<void> {
  const { db, live, roster } = room
  const conflict = (message: string) => new CodedError('session_not_discardable', message, { kind: 'conflict' })
  const row = db.getSessionMetadata(id)
  if (!row) throw new SessionNotFoundError(id)
  if (live.has(id)) throw conflict('Cannot discard a live session.')
  if (db.getOrbiterSession(id)) throw conflict('Cannot discard an orbiter-managed session; delete it explicitly.')
  if (!isUnconfirmedImport(row)) throw conflict('This session has history and cannot be discarded.')
  // `deleteSession` passes an attachment root here and removes the folder it gets back; this way
  // does neither.
  deleteStoredSession(room, id, undefined)
  forgetSession(room, id)
  roster.requestSessionsChanged()
}
