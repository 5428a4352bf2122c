/*
 * Works out which platform conversation a session belongs to and where its transcript is kept, and
 * lets a caller detect that this changed during a wait. Three sources are combined: the feed being
 * followed, the session observed outside, and the stored row. The feed's id and path win over the
 * others wherever it has them. A caller captures the identity before it awaits and calls the
 * returned function afterwards.
 */
import { isDeepStrictEqual } from 'node:util'
import type { TranscriptSource } from '../ports/transcript-files.ts'
import type { HistoryRoom } from './history-room.ts'

/** Where the agent program of a session keeps its transcript; undefined when it keeps none, or nobody knows which. */
export function transcriptSourceOf(
  { db, feeds, launching, observed }: HistoryRoom,
  id: string,
): TranscriptSource | undefined {
  const keepsTranscripts = (adapterId: string) =>
    launching.getAdapterMap().get(adapterId)?.externalTranscripts !== undefined
  const row = db.getSessionMetadata(id)
  const outside = observed.getSessionByOrvaneId(id)
  const followedId = feeds.feedPlatformIdOf(id)
  const followedPath = feeds.feedOf(id)?.transcriptPath

  // An observed session comes before the stored row, but only if its adapter keeps transcripts;
  // otherwise the row gets its chance below.
  if (outside && keepsTranscripts(outside.adapterId)) {
    const { adapterId, cwd, accountId, retainedConversationScope: conversationScope } = outside
    const platformSessionId = followedId ?? outside.platformSessionId
    // The row's resumeSource describes its own resumeHandle. If the row holds `a` while the feed
    // follows `b`, the result names `b` and leaves resumeSource out.
    const isOfRow = row?.adapterId === adapterId && row.resumeHandle === platformSessionId
    return {
      adapterId,
      platformSessionId,
      cwd,
      accountId,
      conversationScope,
      transcriptPath: followedPath ?? outside.transcriptPath,
      ...(isOfRow && { resumeSource: row.resumeSource }),
    }
  }
  const platformSessionId = followedId ?? row?.resumeHandle
  if (!row || !isPlatformSessionId(platformSessionId) || !keepsTranscripts(row.adapterId)) return undefined
  return {
    sessionId: id,
    adapterId: row.adapterId,
    platformSessionId,
    cwd: row.worktreePath,
    accountId: row.accountId,
    conversationScope: row.conversationScope,
    transcriptPath: followedPath,
    ...(platformSessionId === row.resumeHandle && { resumeSource: row.resumeSource }),
  }
}

/** Whether an id is safe: programs name their files after it, so it must not lead anywhere else. */
export const isPlatformSessionId = (id: string | undefined): id is string =>
  id !== undefined && /^[\w-][\w.:-]*$/.test(id)

/** Remembers where a session's transcript lies. The result tells after a wait whether it is still there. */
export function captureSourceIdentity(
  room: Pick<HistoryRoom, 'db' | 'feeds' | 'live' | 'observed'>,
  id: string,
): () => boolean {
  const before = sourceFacts(room, id)
  return () => {
    const now = sourceFacts(room, id)
    // Objects are compared by reference, so a session or feed replaced by one with equal contents
    // counts as a change. The values are rebuilt on each call and therefore need a deep
    // comparison.
    return (
      now.objects.every((fact, place) => fact === before.objects[place]) && isDeepStrictEqual(now.values, before.values)
    )
  }
}

function sourceFacts(
  { db, feeds, live, observed }: Pick<HistoryRoom, 'db' | 'feeds' | 'live' | 'observed'>,
  id: string,
) {
  const row = db.getSessionMetadata(id)
  const outside = observed.getSessionByOrvaneId(id)
  const feed = feeds.feedOf(id)
  return {
    objects: [live.get(id), feed],
    values: [
      live.terminal.get(id)?.terminalId,
      row && [row.adapterId, row.resumeHandle, row.repoId, row.worktreeId, row.worktreePath],
      row && [row.accountId, row.accountUnknown, row.conversationScope, row.resumeSource],
      outside && [outside.adapterId, outside.platformSessionId, outside.cwd, outside.accountId],
      outside && [outside.retainedConversationScope, outside.transcriptPath],
      feeds.feedPlatformIdOf(id),
      feed?.transcriptPath,
    ],
  }
}
