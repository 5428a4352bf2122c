/*
 * Picks the account for a resume by looking where the conversation's transcript lies. The recorded
 * account stands unless the transcript is found only in the general listing; then null is stored
 * in the row too, so that later starts agree.
 */
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import { proveAccount } from '../records/stored-conversation.ts'
import type { ReconnectingRoom } from './reconnecting-room.ts'

/** Chooses the account under which a stored conversation goes on; null for the program's own login. */
export async function chooseResumeAccount(
  room: Pick<ReconnectingRoom, 'db' | 'launching' | 'logger' | 'operations' | 'proveConversation' | 'roster'>,
  row: SessionMetadata,
): Promise<string | null> {
  const { db, launching, logger, operations, roster } = room
  const { id, adapterId } = row
  const accountId = row.accountUnknown ? await proveAccount(room, row) : row.accountId
  if (accountId === null || operations.extra(id, 'account-move')?.accountId === accountId) return accountId
  const adapter = launching.getAdapterMap().get(adapterId)
  const transcripts = adapter?.supportsMultiAccount ? adapter.accountTranscripts : undefined
  if (!transcripts || row.resumeHandle === '') return accountId
  const [own, general] = await Promise.all([transcripts.listIds(accountId), transcripts.listIds(null)])
  // A listing that is missing proves nothing, so the account stays. With handle 'c1', null is
  // chosen only if own lacks 'c1' and general has it.
  if (!own || own.has(row.resumeHandle) || !general?.has(row.resumeHandle)) return accountId
  db.setSessionAccountId(id, null)
  logger.info('session transcript found in the CLI history; resuming under the CLI slot', { sessionId: id, accountId })
  roster.requestSessionsChanged()
  return null
}
