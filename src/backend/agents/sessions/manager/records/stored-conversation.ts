import { locateTranscript } from '#backend/agents/adapters/locate-transcript.ts'
import { SessionAccountUnknownError } from '#backend/agents/launch/launch-errors.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { ManagerGround } from '../manager-ground.ts'
import type { TranscriptSource } from '../ports/transcript-files.ts'

/** The account to which a conversation belongs, according to the agent program's own store. */
export interface ConversationProof {
  accountId: string | null
  /** Fails when the store has changed since. */
  assertCurrent(): void
}

/** Finds out to which account a conversation belongs, and remembers it. */
export async function proveAccount(
  { db, proveConversation }: Pick<ManagerGround, 'db' | 'proveConversation'>,
  { id, resumeHandle }: SessionMetadata,
): Promise<string | null> {
  const proof = await proveConversation(id, resumeHandle)
  if (!proof) throw new SessionAccountUnknownError()
  proof.assertCurrent()
  db.updateSessionMetadata(id, { accountId: proof.accountId, accountUnknown: false })
  return proof.accountId
}

/** Whether the session has a conversation to resume. A transcript of the agent's own counts, and is remembered. */
export async function hasConversation(
  { db, launching, logger }: Pick<ManagerGround, 'db' | 'launching' | 'logger'>,
  row: SessionMetadata,
): Promise<boolean> {
  const { id, hostStarted } = row
  if (row.hasMessages || db.hasSessionUpdates(id)) return true
  const adapter = launching.getAdapterMap().get(row.adapterId)
  if (!adapter || !(await locateTranscript(adapter, row))) return false
  try {
    db.updateSessionMetadata(id, { hasMessages: true, ...(hostStarted === false && { hostStarted: true }) })
  } catch (err) {
    logger.warn('session metadata has recoverable transcript but has_messages repair failed', { sessionId: id, err })
  }
  return true
}

/** The agent's id of the conversation to go on with. */
export const resumeHandleOf = ({ resumeHandle, platformSessionId }: SessionMetadata) =>
  resumeHandle || platformSessionId || undefined

/** Where the agent's program keeps what was said in a stored session. */
export const storedTranscriptOf = (row: SessionMetadata, platformSessionId: string): TranscriptSource => ({
  sessionId: row.id,
  adapterId: row.adapterId,
  platformSessionId,
  cwd: row.worktreePath,
  accountId: row.accountId,
  conversationScope: row.conversationScope,
  resumeSource: row.resumeSource,
})

/**
 * Puts back the transcript of a conversation that its program has deleted, so that it can go on: some delete those that
 * nobody has continued for weeks.
 */
export async function restoreTranscript(
  { transcripts }: Pick<ManagerGround, 'transcripts'>,
  row: SessionMetadata,
): Promise<void> {
  const platformSessionId = resumeHandleOf(row)
  if (platformSessionId) await transcripts.restore(storedTranscriptOf(row, platformSessionId))
}
