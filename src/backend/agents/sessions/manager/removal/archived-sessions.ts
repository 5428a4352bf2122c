import { effectiveStrategy } from '#backend/agents/adapters/strategies.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { ArchivedSession } from '#common/session/archived-session.ts'
import { promptDraftOf } from '#common/session/prompt-draft.ts'
import { hasConversation, resumeHandleOf } from '../records/stored-conversation.ts'
import { hasUnconfirmedStop } from '../records/stored-error.ts'
import type { RemovalRoom } from './removal-room.ts'

/** The sessions among the rows that are archived and have something to go on with. */
export async function listArchivedSessions(
  room: RemovalRoom,
  rows: readonly SessionMetadata[],
): Promise<ArchivedSession[]> {
  const { operations } = room
  // One whose agent hasn't confirmed its end still has an object, and no list of open sessions shows it.
  const isArchived = ({ id, archived }: SessionMetadata) =>
    archived && !operations.has(id, 'archive') && !operations.isDeleted(id)
  const found = await Promise.all(
    rows.filter(isArchived).map(async (row) => {
      const isResumable = resumeHandleOf(row) !== undefined && (await hasConversation(room, row))
      return isResumable || holdsUnsentWords(room, row) ? row : undefined
    }),
  )
  return found.filter((row) => row !== undefined).map((row) => describe(room, row))
}

/** Whether the session holds words that a person wrote for an agent that never began. They are stored nowhere else. */
export const holdsUnsentWords = (
  { db, submissions, terminals }: Pick<RemovalRoom, 'db' | 'submissions' | 'terminals'>,
  { id }: SessionMetadata,
): boolean =>
  db.getSessionPendingPrompts(id).length > 0 ||
  db.getEditorDraft(...promptDraftOf(id)) !== null ||
  terminals.storedPromptDelivery(id) !== undefined ||
  submissions.list(id).length > 0

function describe({ launching }: RemovalRoom, row: SessionMetadata): ArchivedSession {
  const { id, adapterId, archivedAt, origin, overrides, strategy = 'acp' } = row
  const adapter = launching.getAdapterMap().get(adapterId)
  return {
    sessionId: id,
    adapterId,
    label: row.customLabel || row.label || (adapter?.name ?? adapterId),
    handle: row.resumeHandle,
    lastActiveAt: row.lastActiveAt,
    ...(archivedAt && { archivedAt }),
    ...(origin && { origin }),
    worktreePath: row.worktreePath,
    taskId: row.taskId,
    accountId: row.accountId,
    strategy: adapter ? effectiveStrategy(adapter, row.strategy) : strategy,
    ...(overrides && { overrides }),
    ...(hasUnconfirmedStop(row) && { stopUnconfirmed: true }),
  }
}
