import { SessionAccountUnknownError } from '#backend/agents/launch/launch-errors.ts'
import { locateTranscript } from '#backend/agents/adapters/locate-transcript.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import { accountMoveTarget } from '../limits/account-moves.ts'
import type { ManagerContext } from '../manager-context.ts'

/** Who had the conversation, according to the agent program's own store. */
export interface ConversationProof {
  accountId: string | null
  /** Throws when the store has changed since. */
  assertCurrent(): void
}

/** Under which account a stored conversation goes on; null for the program's own login. */
export async function chooseResumeAccount(context: ManagerContext, row: SessionMetadata): Promise<string | null> {
  const { launching, logger, roster } = context
  const { id, adapterId } = row
  const accountId = row.accountUnknown ? await proveAccount(context, row) : row.accountId
  if (accountId === null || accountMoveTarget(context, id) === accountId) return accountId
  const adapter = launching.getAdapterMap().get(adapterId)
  const transcripts = adapter?.supportsMultiAccount ? adapter.accountTranscripts : undefined
  if (!transcripts || row.resumeHandle === '') return accountId
  const [own, general] = await Promise.all([transcripts.listIds(accountId), transcripts.listIds(null)])
  if (!own || own.has(row.resumeHandle) || !general?.has(row.resumeHandle)) return accountId
  context.db.setSessionAccountId(id, null)
  logger.info('session transcript found in the CLI history; resuming under the CLI slot', { sessionId: id, accountId })
  roster.requestSessionsChanged()
  return null
}

/** Finds out whose a conversation is, and remembers it. */
export async function proveAccount(
  { db, proveConversation }: ManagerContext,
  { id, resumeHandle }: SessionMetadata,
): Promise<string | null> {
  const proof = await proveConversation?.(id, resumeHandle)
  if (!proof) throw new SessionAccountUnknownError()
  proof.assertCurrent()
  db.updateSessionMetadata(id, { accountId: proof.accountId, accountUnknown: false })
  return proof.accountId
}

/** Whether there is anything to resume. A transcript of the agent's own counts, and is remembered. */
export async function hasConversation(context: ManagerContext, row: SessionMetadata): Promise<boolean> {
  const { db, launching, logger } = context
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
