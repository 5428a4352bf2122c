import type { AdapterMap } from '#backend/agents/adapters/agent-adapter.ts'
import { toLaunchErrorWire } from '#backend/agents/launch/launch-error-wire.ts'
import { SessionAccountUnknownError } from '#backend/agents/launch/launch-errors.ts'
import { isFolder } from '#backend/foundation/files/is-folder.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { SessionError } from '#common/session/record.ts'
import type { RecordsRoom } from './records-room.ts'

/** What reading an error changed, for a caller that shows the session right away. */
export interface StoredErrorNotes {
  unseenCleared?: boolean
}

/** Codes of errors that hold only as long as `blockingError` says so. */
const accountCodes = new Set<string | undefined>(['account_unknown', 'conversation_store_unrecorded'])

/**
 * The error that a session without a live object shows. One that tells of a missing worktree goes, from memory and
 * store, once the worktree is back.
 */
export function storedSessionError(
  room: RecordsRoom,
  row: SessionMetadata,
  notes: StoredErrorNotes,
  adapterMap: AdapterMap,
): SessionError | undefined {
  const { db, memory } = room
  const { id } = row
  const blocking = blockingError(adapterMap, row)
  if (blocking) return toLaunchErrorWire(blocking)
  const error = memory.spawnErrors.get(id) ?? row.lastTerminalError
  if (!error) return undefined
  if (accountCodes.has(error.code)) {
    memory.spawnErrors.delete(id)
    if (accountCodes.has(row.lastTerminalError?.code)) db.setSessionTerminalError(id, null)
    return undefined
  }
  return error.code === 'worktree_missing' && isFolder(row.worktreePath)
    ? forgetMissingWorktree(room, row, notes)
    : error
}

/** Why the session can't be resumed now, whatever happened before. */
export function blockingError(
  adapterMap: AdapterMap,
  { accountUnknown, adapterId, conversationScope, resumeHandle }: SessionMetadata,
): Error | undefined {
  if (accountUnknown) return new SessionAccountUnknownError()
  const keepsStores = adapterMap.get(adapterId)?.conversationStore !== undefined
  return keepsStores && resumeHandle !== '' && !conversationScope
    ? new SessionAccountUnknownError('not_recorded')
    : undefined
}

/** Forgets the error about a missing worktree, and answers the one that it had hidden. */
function forgetMissingWorktree(
  { db, memory, unseen }: RecordsRoom,
  row: SessionMetadata,
  notes: StoredErrorNotes,
): SessionError | undefined {
  const { id } = row
  const hidden = memory.setAsideErrors.get(id)
  memory.setAsideErrors.delete(id)
  if (hidden) memory.spawnErrors.set(id, hidden)
  else memory.spawnErrors.delete(id)
  if (memory.unseenByMissingWorktree.delete(id) && row.unseen) {
    unseen.delete(id)
    db.setSessionUnseen(id, false)
    notes.unseenCleared = true
  }
  if (row.lastTerminalError?.code === 'worktree_missing') db.setSessionTerminalError(id, null)
  return hidden
}

/** Codes of errors by which the session's last process may still run, although it was to end. */
const unconfirmedCodes = new Set<string | undefined>(['terminal_stop_unconfirmed', 'previous_process_running'])

export const isUnconfirmedStop = (error: { code?: string } | undefined) => unconfirmedCodes.has(error?.code)

export const hasUnconfirmedStop = ({ lastTerminalError }: SessionMetadata) => isUnconfirmedStop(lastTerminalError)
