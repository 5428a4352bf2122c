import type { SessionMetadata, SessionMetadataWrite } from '#backend/storage/tables/session-metadata.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { isOver, type SessionState } from '#common/session/state.ts'
import type { StreamRoom } from './stream-room.ts'

export interface PersistOptions {
  /** Leaves the stored state as it is. */
  preserveState?: boolean
  /** A state to store in place of the session's own. */
  rememberState?: SessionState
}

/** Writes the row of a live session. */
export function persistSession(room: StreamRoom, record: SessionRecord, options: PersistOptions = {}): void {
  const { live, operations, unseen } = room
  const { id } = record
  const entry = live.get(id)
  if (operations.isDeleted(id) || (entry && live.isReplaced(entry.session))) return
  const chat = live.acp.get(id)
  saveSessionRecord(room, {
    id,
    adapterId: record.adapterId,
    worktreePath: record.worktreePath,
    worktreeId: record.worktreeId,
    repoId: record.repoId,
    label: chat?.label ?? record.label,
    createdAt: record.createdAt,
    lastActiveAt: record.lastActiveAt,
    lastSentAt: record.lastSentAt,
    lastReceivedAt: record.lastReceivedAt,
    resumeHandle: entry?.conversationId(),
    taskId: record.taskId ?? null,
    scope: record.scope,
    accountId: record.accountId,
    conversationScope: conversationScopeOf(room, id),
    terminalId: record.terminalId,
    strategy: record.strategy,
    lastState: storedState(record.state, options),
    unseen: unseen.has(id),
  })
}

/**
 * The state to store. A session that has ended goes on from the state before that; only a stop that is meant to last is
 * remembered.
 */
function storedState(state: SessionState, { preserveState, rememberState }: PersistOptions): SessionState | undefined {
  if (preserveState) return undefined
  return rememberState ?? (isOver(state) ? undefined : state)
}

export function conversationScopeOf({ live }: Pick<StreamRoom, 'live'>, id: string): string | undefined {
  const chat = live.acp.get(id)
  return chat
    ? (chat.conversationScopeAtSpawn ?? chat.retainedConversationScope)
    : live.terminal.get(id)?.conversationScope
}

/**
 * The members of its row that a live session may change, once there is a row. All others belong to the operations that
 * change them.
 */
const liveMembers = [
  'label',
  'lastActiveAt',
  'lastSentAt',
  'lastReceivedAt',
  'unseen',
  'accountUnknown',
  'terminalId',
  'lastState',
] as const satisfies (keyof SessionMetadata)[]

/** Stores the record of a session. False when the conversation is not the manager's to store. */
export function saveSessionRecord(
  room: Pick<StreamRoom, 'db' | 'live' | 'observed'>,
  session: SessionMetadataWrite,
): boolean {
  const { db, live, observed } = room
  const { id, resumeHandle, conversationScope } = session
  const row = db.getSessionMetadata(id)
  const isOutside = row?.platformSessionId !== undefined || observed.getSessionByOrvaneId(id) !== undefined
  // What has an object here is run here, whatever was known of it before.
  if (isOutside && !live.has(id)) return false
  if (!row) {
    db.saveSessionMetadata(session)
    return true
  }
  db.updateSessionMetadata(id, {
    ...Object.fromEntries(liveMembers.map((member) => [member, session[member]])),
    // Until the agent has opened it again, the conversation that the row knows is the only way back to it.
    ...(resumeHandle && { resumeHandle }),
    ...(row.worktreeId === '' && session.worktreeId && { worktreeId: session.worktreeId }),
    ...(row.conversationScope && conversationScope && { conversationScope }),
  })
  if (!row.conversationScope && conversationScope) fillConversationScope(room, session, conversationScope)
  if (resumeHandle && row.forkPending) db.setSessionForkPending(id, false)
  return true
}

/**
 * Stores the scope of a conversation. It says whose that is, so it is written only for the conversation that it was
 * read from.
 */
function fillConversationScope(
  room: Pick<StreamRoom, 'db' | 'live'>,
  { id, resumeHandle, accountId }: SessionMetadataWrite,
  scope: string,
): void {
  const { db, live } = room
  const entry = live.get(id)
  const isSame =
    entry?.conversationId() === resumeHandle &&
    conversationScopeOf(room, id) === scope &&
    entry?.toCore().accountId === (accountId ?? null)
  if (!isSame || !resumeHandle) return
  db.setSessionConversationScope(id, scope, { resumeHandle, accountId: accountId ?? null, conversationScope: null })
}
