import { toLaunchErrorWire } from '#backend/agents/launch/launch-error-wire.ts'
import { readSessionError } from '#backend/storage/tables/session-facts.ts'
import type { SessionError } from '#common/session/record.ts'
import type { RecordsRoom } from './records-room.ts'

/** Keeps why a session could not be launched, for as long as nothing else happens to it. */
export function rememberLaunchFailure(
  { db, live, logger, memory }: RecordsRoom,
  id: string,
  error: unknown,
  { wasUnseen }: { wasUnseen: boolean },
): void {
  const wire = toLaunchErrorWire(error)
  const isPlaceMissing = wire.code === 'worktree_missing'
  const before = memory.spawnErrors.get(id) ?? db.getSessionMetadata(id)?.lastTerminalError
  if (isPlaceMissing && before && before.code !== 'worktree_missing') memory.setAsideErrors.set(id, before)
  if (isPlaceMissing && !wasUnseen) memory.unseenByMissingWorktree.add(id)
  memory.spawnErrors.set(id, wire)
  // A sign-in clears what is remembered, not what is stored.
  try {
    if (wire.code !== 'auth_failed') db.setSessionTerminalError(id, readSessionError(wire) ?? null)
  } catch (err) {
    logger.warn('a launch failure was not stored', { sessionId: id, err })
  }
  const chat = live.acp.get(id)
  if (!chat) return
  chat.lastError = wire
  // Only a session without an object notices by itself that its worktree is back. One that let go of its agent has
  // nothing more to tell than its row.
  if (isPlaceMissing || chat.isLetGo) live.acp.delete(id)
}

/** Forgets that failure, because the session runs. */
export function forgetLaunchFailure(room: RecordsRoom, id: string): void {
  const { db, memory } = room
  dropLaunchFailure(room, id)
  memory.unseenByMissingWorktree.delete(id)
  db.updateSessionMetadata(id, { lastTerminalError: null, sleptAt: null, stoppedAt: null })
}

/** Why the last start or resume failed. */
export const launchFailureOf = ({ memory }: RecordsRoom, id: string): SessionError | undefined =>
  memory.spawnErrors.get(id)

/** Forgets what was kept of failures in memory, so that the row counts again. */
export function dropLaunchFailure({ memory }: RecordsRoom, id: string): void {
  memory.spawnErrors.delete(id)
  memory.setAsideErrors.delete(id)
}

/** Forgets that launches failed for want of a sign-in. False when none had. */
export function dropSignInFailures({ memory }: RecordsRoom, isSignedIn: (id: string) => boolean): boolean {
  let hasDropped = false
  for (const errors of [memory.spawnErrors, memory.setAsideErrors]) {
    for (const [id, { code }] of errors) {
      if (code !== 'auth_failed' || !isSignedIn(id)) continue
      errors.delete(id)
      memory.setAsideErrors.delete(id)
      hasDropped = true
    }
  }
  return hasDropped
}

/** Sets whether the record says that the session was started again because its account is signed in again. */
export function setAuthRecovered({ memory }: RecordsRoom, id: string, isRecovered: boolean): void {
  if (isRecovered) memory.authRecovered.add(id)
  else memory.authRecovered.delete(id)
}
