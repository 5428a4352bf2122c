/*
 * Finds and lists the records of sessions, whichever way they are held. A session can be known as
 * a live object, an observed conversation and a stored row at once, and it is shown from the first
 * of these that has it. Lists share one listing so that they don't read the same facts for each
 * record. Deleted sessions are left out of the live and stored ones, and archived rows are not
 * shown as stored.
 */
import { isBusy } from '#common/session/state.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { AvailableCommand } from '#common/session/acp.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { openListing, type Listing } from './listing.ts'
import { liveSessionRecord } from './live-record.ts'
import type { RecordsRoom } from './records-room.ts'
import { storedSessionRecord } from './stored-record.ts'

/** The tasks whose sessions a list shows. */
export interface TaskFilter {
  /**
   * Asked for live sessions and those outside; `null` stands for a session without a task.
   */
  includes: (taskId: string | null) => boolean
  /**
   * Asked for stored rows only.
   */
  includesDormant: (taskId: string | null) => boolean
}

/** Every session that pages list. */
export function listSessions(room: RecordsRoom): SessionRecord[] {
  const includes = isShown(room)
  return listTaskSessionRecords(room, room.db.listOpenSessionMetadata(), {
    of: 'open',
    includes,
    includesDormant: includes,
  })
}

/** The sessions that have an agent, or whose agent is about to be found again: a few of all. */
export function listOpenSessions(room: RecordsRoom): SessionRecord[] {
  // Those already live again are dropped, since the live records below include them.
  const awaited = room.operations.sessionsWith('reattach').filter((id) => !room.live.has(id))
  // An id that has no record to show gives an empty list here and so falls out.
  const stored = awaited.flatMap((id) => findSessionRecord(room, id) ?? [])
  const includes = isShown(room)
  return [
    ...listLiveRecords(room, openListing(room, 'open'), includes),
    ...stored.filter(({ taskId = null }) => includes(taskId)),
  ]
}

/**
 * Sessions without a task are shown in any case.
 */
const isShown =
  ({ roster }: RecordsRoom) =>
  (taskId: string | null) =>
    taskId === null || !roster.isTaskArchived(taskId)

/**
 * A session without a task never matches, because its `null` differs from the given id.
 */
export function listTaskSessions(room: RecordsRoom, taskId: string): SessionRecord[] {
  const isThis = (other: string | null) => other === taskId
  const rows = room.db.getSessionsForTask(taskId)
  return listTaskSessionRecords(room, rows, { of: 'some', includes: isThis, includesDormant: isThis })
}

/**
 * The sessions of a task: chats first, then agents in terminals, then sessions without an object, then conversations
 * that run outside.
 */
export function listTaskSessionRecords(
  room: RecordsRoom,
  rows: readonly SessionMetadata[],
  { of, includes, includesDormant }: TaskFilter & { of: 'some' | 'open' },
): SessionRecord[] {
  const { db, live, observed } = room
  const listing = openListing(room, of)
  const liveRecords = listLiveRecords(room, listing, includes)
  // The callback lets the observer know which conversations the database holds. Live sessions are
  // taken out here, as they are listed already.
  const outside = observed
    .listSessions({ isOwned: (...conversation) => db.isConversationHeld(...conversation) })
    .filter(({ id, taskId = null }) => !live.has(id) && includes(taskId))
  // Taken after the filter, so an outside conversation that isn't shown doesn't hide its row. One
  // that is shown replaces it.
  const listedOutside = new Set(outside.map(({ id }) => id))
  const stored = rows
    .filter((row) => !live.has(row.id) && !listedOutside.has(row.id))
    .filter((row) => includesDormant(row.taskId) && isListable(room, row))
    .map((row) => storedSessionRecord(room, row, listing))
  return [...liveRecords, ...stored, ...outside]
}

/**
 * Deleted ids go before their entries are fetched and their records built.
 */
const listLiveRecords = (room: RecordsRoom, listing: Listing, includes: TaskFilter['includes']) =>
  [...room.live.acp.keys(), ...room.live.terminal.keys()]
    .filter((id) => !room.operations.isDeleted(id))
    .map((id) => room.live.require(id))
    .filter(({ session }) => includes(session.taskId ?? null))
    .map((entry) => liveSessionRecord(room, entry, listing))

/** The sessions that are at work, or about to be. */
export const countBusySessions = ({ live }: RecordsRoom) =>
  [...live.values()].filter(({ state }) => isBusy(state) || state === 'spawning').length

/**
 * Counts them all, so it is true for a session that is only spawning too.
 */
export const hasBusySessions = (room: RecordsRoom) => countBusySessions(room) > 0

/** The slash commands that the agent of a running chat offers. */
export const getSessionCommands = ({ live }: RecordsRoom, id: string): { commands: readonly AvailableCommand[] } => ({
  commands: live.acp.get(id)?.availableCommands ?? [],
})

/**
 * Finds one session by id, whatever its task. A caller that already has the row passes it and
 * saves a read.
 */
export function findSessionRecord(
  room: RecordsRoom,
  id: string,
  row: SessionMetadata | undefined = room.db.getSessionMetadata(id),
): SessionRecord | undefined {
  const { live, observed, operations } = room
  // Asked before the live entry, so a deleted session is not found even while its object is still
  // there.
  if (operations.isDeleted(id)) return undefined
  const entry = live.get(id)
  if (entry) return liveSessionRecord(room, entry)
  // An observed conversation gives no record here, even if it has a row. Only the lists show it.
  if (!row || !isListable(room, row) || observed.getSessionByOrvaneId(id)) return undefined
  return storedSessionRecord(room, row)
}

const isListable = ({ operations }: RecordsRoom, { id, archived }: SessionMetadata) =>
  !archived && !operations.isDeleted(id)
