import { locateTranscript } from '#backend/agents/adapters/locate-transcript.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import { runsInTerminal } from '../records/resumable.ts'
import { isUnconfirmedImport } from '../records/stored-record.ts'
import type { ReconnectingRoom } from './reconnecting-room.ts'

/** Whether the agent has no conversation that the session could go on with. */
export async function reconnectStartsFresh(
  room: Pick<ReconnectingRoom, 'launching' | 'logger'>,
  row: SessionMetadata,
): Promise<boolean> {
  const adapter = room.launching.getAdapterMap().get(row.adapterId)
  // What these go on with was written by somebody else.
  if (!adapter || row.forkPending || isUnconfirmedImport(row)) return false
  if (!runsInTerminal(room, row)) {
    // Agents write a conversation down with its first prompt.
    const isUnwritten = !row.hasMessages && row.lastSentAt === undefined
    return isUnwritten || conversationIdsOf(row).length === 0 || probeTranscriptsAbsent(room, row)
  }
  const transcripts = adapter.externalTranscripts
  if (transcripts?.resumeWithoutLocating) return false
  if (row.hostStarted === false) return transcripts?.locate !== undefined && !(await locateTranscript(adapter, row))
  return adapter.terminalSessionIdArgs !== undefined && probeTranscriptsAbsent(room, row)
}

const conversationIdsOf = ({ resumeHandle, platformSessionId, priorPlatformIds }: SessionMetadata) => [
  ...new Set([resumeHandle, platformSessionId, ...priorPlatformIds].filter((id) => id !== undefined && id !== '')),
]

/** True only when the agent's store is known to hold none of the session's conversations. */
export async function probeTranscriptsAbsent(
  { launching, logger }: Pick<ReconnectingRoom, 'launching' | 'logger'>,
  row: SessionMetadata,
): Promise<boolean> {
  const { id: sessionId, adapterId, worktreePath, accountId } = row
  const probe = launching.getAdapterMap().get(adapterId)?.externalTranscripts?.probeAbsence
  const ids = conversationIdsOf(row) as string[]
  if (!probe || ids.length === 0) return false
  const verdicts = await Promise.all(
    ids.map((id) => Promise.try(() => probe(id, worktreePath, accountId)).catch(() => 'unknown' as const)),
  )
  const fresh = verdicts.every((verdict) => verdict === 'absent')
  logger.info('reconnect transcript probe', { sessionId, adapterId, verdicts, fresh })
  return fresh
}
