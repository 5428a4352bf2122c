import type { FileHandle } from 'node:fs/promises'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { readFileIdentity, readTranscriptWindow } from '../documents/file-window.ts'
import type { SessionLogReader } from '../documents/session-log.ts'
import { openTranscript } from '../documents/transcript-file.ts'
import type { TranscriptReader, TranscriptReaders } from '../documents/transcript-reader.ts'
import { readTranscriptFileSlice } from '../documents/transcript-slice.ts'
import type { TranscriptIndexStore } from '../index/index-store.ts'
import type { MatchedDoc } from '../index/matches.ts'
import type { HeldReadRegistry } from './held-reads.ts'
import type { RequestHandlers, SearchQueries } from './protocol.ts'

export interface QueryContext {
  store: TranscriptIndexStore
  heldReads: HeldReadRegistry
  logs: SessionLogReader
  readers: TranscriptReaders
  logger: ScopedLogger
  /** Tells whether a read was told to stop, and reports now and then that it is under way. */
  stopTest: (readId: number) => () => boolean
}

export function createQueryHandlers(context: QueryContext): RequestHandlers<Omit<SearchQueries, 'stop' | 'close'>> {
  const { store, heldReads, logs, readers, logger, stopTest } = context

  function readerOf(adapterId: string): TranscriptReader {
    const reader = readers[adapterId]
    if (!reader) throw new Error(`The transcripts of ${adapterId} cannot be read`)
    return reader
  }

  async function withFile<T>(path: string, read: (file: FileHandle) => Promise<T>): Promise<T | null> {
    const file = await openTranscript(path)
    if (!file) return null
    try {
      return await read(file)
    } finally {
      await file.close()
    }
  }

  /** A log that had no name when it was read, and got one since, has the same rows. */
  const withLogNames = <Match extends MatchedDoc>(matches: Match[]): Match[] =>
    matches.map((match) => {
      const isNamed = match.rowId === null || match.logId !== null
      return isNamed ? match : { ...match, logId: logs.findLogId(match.sessionId) }
    })

  return {
    'upkeep-due': () => ({ merge: store.isMergeDue() }),
    'session-matches': ({ queries, sessionIds }) => queries.map(({ fts }) => [...store.matchSessions(fts, sessionIds)]),
    'session-hits': ({ fts, sessionIds, perSession }) =>
      withLogNames(store.bestMatchesPerSession(fts, sessionIds, perSession)),
    anchors: ({ fts, sessionId, limit }) =>
      withLogNames(store.matchDocs(fts, { sessionIds: [sessionId], limit, skipTombstoned: true })),

    async 'file-read'(request, readId) {
      const reader = readerOf(request.adapterId)
      const { outcome, docs } = await readTranscriptFileSlice(request, reader, logger, stopTest(readId))
      if (outcome.kind === 'read') heldReads.hold(readId, request.sessionId, docs)
      return { outcome, readId }
    },
    'file-window': ({ file: { path, adapterId, platformSessionId }, window }) =>
      withFile(path, (file) => readTranscriptWindow(file, window, readerOf(adapterId), platformSessionId, logger)),
    'file-identity': ({ path }) => withFile(path, readFileIdentity),

    async 'log-read'({ sessionId, whole }, readId) {
      const source = whole ? undefined : store.findAcpSource(sessionId)
      if (source && !logs.continues(sessionId, source)) return { outcome: { kind: 'changed' }, readId, from: null }
      const after = source ? store.findResumePlace(source) : { rowId: 0, seq: 0 }
      const { outcome, docs } = await logs.read(sessionId, after, stopTest(readId))
      if (outcome.kind === 'read') heldReads.hold(readId, sessionId, docs)
      return { outcome, readId, from: source ? after.seq + 1 : null }
    },
    'log-candidates': ({ since, sessionIds }) =>
      logs.list(sessionIds).flatMap(({ sessionId, activeAt, logId, lastRowId }) => {
        if (activeAt < since) return []
        const source = store.findAcpSource(sessionId)
        if (!source && lastRowId === 0) return []
        const current = source?.status === 'ok' && source.lastRowId === lastRowId && source.logId === logId
        return [{ sessionId, activeAt, current }]
      }),
    release: ({ readId }) => heldReads.release(readId),
  }
}
