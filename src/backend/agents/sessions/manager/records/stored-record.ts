/*
 * Builds the record of a session that has no live object out of its metadata row. The error is
 * settled first, because that can change the store and the unseen mark; the fields and the state
 * then follow from it, and the room's projection completes the record with the listing's data and
 * the last usage. That usage is kept in the room's memory, which is filled from the database when
 * first asked for and overwritten when one is noted.
 */
import { effectiveStrategy } from '#backend/agents/adapters/strategies.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { AcpSessionUpdate } from '#common/session/acp.ts'
import type { SessionError, SessionRecord } from '#common/session/record.ts'
import type { SessionState } from '#common/session/state.ts'
import { openListing, type Listing } from './listing.ts'
import type { RecordsRoom } from './records-room.ts'
import { storedSessionError, type StoredErrorNotes } from './stored-error.ts'

/** The record of a session that has no live object. */
export function storedSessionRecord(
  room: RecordsRoom,
  row: SessionMetadata,
  listing: Listing = openListing(room, 'some'),
): SessionRecord {
  const notes: StoredErrorNotes = {}
  // Must come before the record is put together: it may forget a worktree error in memory and
  // store, and tells through the notes what it changed.
  const lastError = storedSessionError(room, row, notes, listing.adapterMap)
  // The row was read before that, so its own mark can be stale: with row.unseen true and
  // notes.unseenCleared true, the record goes out without unseen, although the row still has it.
  const unseen = row.unseen && !notes.unseenCleared
  const base: SessionRecord = {
    ...baseRecord(room, row, lastError, listing),
    ...(unseen && { unseen }),
    ...(isUnconfirmedImport(row) && { unconfirmedImport: true }),
    ...(lastError && { lastError }),
    ...(lastError?.code === 'worktree_missing' && row.resumeHandle !== '' && { resumableOnceWorktreeBack: true }),
  }
  return room.projection.compose(base, {
    row,
    adapterMap: listing.adapterMap,
    resumeCopy: resumeCopyOf(row, listing),
    starter: listing.starterOf(row.id),
    lastUsage: lastUsageOf(room, row.id),
    heldLimitContinues: listing.heldLimitContinues,
  })
}

function baseRecord(
  room: RecordsRoom,
  row: SessionMetadata,
  error: SessionError | undefined,
  { adapterMap, hasOrbiterOwner }: Listing,
): SessionRecord {
  const { id, adapterId, lastState } = row
  // An adapter can be missing from the map. Then its id serves as the name, and the row's
  // strategy, or else 'acp', is taken as it stands.
  const adapter = adapterMap.get(adapterId)
  const adapterName = adapter?.name ?? adapterId
  // Values that are undefined are filtered out below, so the record lacks these keys altogether.
  // Null would pass that filter, which is why a null taskId is turned into undefined first; an
  // empty resumeHandle goes the same way.
  const optional = {
    taskId: row.taskId ?? undefined,
    scope: row.scope,
    lastState: lastState === 'terminated' ? undefined : lastState,
    lastSentAt: row.lastSentAt,
    lastReceivedAt: row.lastReceivedAt,
    sleptAt: row.sleptAt,
    stoppedAt: row.stoppedAt,
    conversationId: row.resumeHandle || undefined,
    sourceSessionId: row.sourceSessionId,
    terminalId: row.terminalId,
    terminalPromptDelivery: row.strategy === 'terminal' ? room.terminals.storedPromptDelivery(id) : undefined,
    overrides: row.overrides,
  }
  return {
    id,
    adapterId,
    adapterName,
    strategy: adapter ? effectiveStrategy(adapter, row.strategy) : (row.strategy ?? 'acp'),
    accountId: row.accountId,
    repoId: row.repoId,
    worktreeId: row.worktreeId,
    worktreePath: row.worktreePath,
    label: row.customLabel || row.label || adapterName,
    state: stateOf(room, row, error),
    createdAt: row.createdAt,
    lastActiveAt: row.lastActiveAt,
    archived: row.archived,
    resumeSourceSelectionAvailable: false,
    otherResumeCopyAvailable: false,
    ...Object.fromEntries(Object.entries(optional).filter(([, value]) => value !== undefined)),
    ...(!hasOrbiterOwner(id) && { process: null }),
  }
}

/**
 * An operation under way wins over an error: a session with a stored error that awaits its
 * reattach shows as 'spawning', while lastError stays in the record. An error in turn hides
 * 'terminated'.
 */
function stateOf({ operations }: RecordsRoom, row: SessionMetadata, error: SessionError | undefined): SessionState {
  if (operations.has(row.id, 'reattach') || operations.has(row.id, 'admission')) return 'spawning'
  if (error) return 'errored'
  return row.lastState === 'terminated' ? 'terminated' : 'disconnected'
}

/** Whether the user may say from which copy of its conversation the session resumes. */
export function resumeCopyOf({ adapterId, resumeHandle, resumeSource }: SessionMetadata, { adapterMap }: Listing) {
  // False for an adapter that is missing from the map, and for an empty handle. Switching also
  // needs a source that was chosen before.
  const selectable = adapterMap.get(adapterId)?.resumeSourceCopies === 'explicit' && resumeHandle !== ''
  return { selectable, switchable: selectable && resumeSource !== undefined }
}

/** The last usage that the agent told, for when none runs that could tell. */
export function lastUsageOf({ db, memory }: RecordsRoom, id: string): AcpSessionUpdate | undefined {
  // Asks whether there is an entry, not whether it has a value: a session without any usage is
  // remembered too, and the database isn't read again for it.
  if (!memory.lastUsages.has(id)) memory.lastUsages.set(id, db.getLastSessionUsage(id))
  return memory.lastUsages.get(id) ?? undefined
}

/**
 * Replaces what lastUsageOf answers, in memory alone.
 */
export function noteUsage({ memory }: RecordsRoom, id: string, usage: AcpSessionUpdate): void {
  memory.lastUsages.set(id, usage)
}

/** Whether the session was taken over from an agent program and has shown nothing of its history yet. */
export const isUnconfirmedImport = ({ origin, hasMessages }: SessionMetadata) => origin === 'import' && !hasMessages

/** The short form of a stored session. */
export type SessionSummary = Pick<
  SessionMetadata,
  | 'id'
  | 'adapterId'
  | 'worktreePath'
  | 'worktreeId'
  | 'repoId'
  | 'label'
  | 'createdAt'
  | 'lastActiveAt'
  | 'resumeHandle'
  | 'hasMessages'
  | 'taskId'
  | 'contextNotifiedItems'
  | 'archived'
  | 'terminalId'
  | 'taskContext'
>

/** @uncalled */
export function toSessionSummary(row: SessionMetadata): SessionSummary {
  // Both keys are left out when undefined, instead of being present without a value.
  const { terminalId, taskContext } = row
  return {
    id: row.id,
    adapterId: row.adapterId,
    worktreePath: row.worktreePath,
    worktreeId: row.worktreeId,
    repoId: row.repoId,
    label: row.label,
    createdAt: row.createdAt,
    lastActiveAt: row.lastActiveAt,
    resumeHandle: row.resumeHandle,
    hasMessages: row.hasMessages,
    taskId: row.taskId,
    contextNotifiedItems: row.contextNotifiedItems,
    archived: row.archived,
    ...(terminalId !== undefined && { terminalId }),
    ...(taskContext !== undefined && { taskContext }),
  }
}
