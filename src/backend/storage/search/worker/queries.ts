/*
 * Answers the worker's requests that leave the index unchanged, from three places: the index
 * store, the session logs and a conversation reader opened on the port a request brings. Reading
 * and storing are split: a read keeps its messages in `heldReads` under the id of its request, and
 * only that id goes back to the caller. A later commit names the id, so the messages themselves
 * never cross to the caller and back.
 */
import type { MessagePort } from 'node:worker_threads'
import type { ConversationReader } from '#backend/storage/conversations/conversation-reader.ts'
import { readFileIdentity, readTranscriptWindow } from '../documents/file-window.ts'
import type { SessionLogReader } from '../documents/session-log.ts'
import { readTranscriptFileSlice } from '../documents/transcript-slice.ts'
import type { TranscriptIndexStore } from '../index/index-store.ts'
import type { MatchedDoc } from '../index/matches.ts'
import type { HeldReadRegistry } from './held-reads.ts'
import type { RequestHandlers, SearchQueries } from './protocol.ts'

/** Makes a reader of a port that leads to one. */
export type OpenReader = (port: MessagePort) => ConversationReader & { close(): void }

export interface QueryContext {
  store: TranscriptIndexStore
  heldReads: HeldReadRegistry
  logs: SessionLogReader
  openReader: OpenReader
  /**
   * Makes a test for whether a read was told to stop. The test also reports from time to time that the read is running.
   */
  stopTest: (readId: number) => () => boolean
}

/**
 * `stop` and `close` are left out of the type because they need the worker's own state; the caller
 * adds them to these handlers.
 */
export function createQueryHandlers(context: QueryContext): RequestHandlers<Omit<SearchQueries, 'stop' | 'close'>> {
  const { store, heldReads, logs, openReader, stopTest } = context

  async function withReader<T>(port: MessagePort, read: (reader: ConversationReader) => Promise<T>): Promise<T> {
    const reader = openReader(port)
    try {
      // The `await` is needed: without it, `finally` would close the reader while the read was
      // still running.
      return await read(reader)
    } finally {
      reader.close()
    }
  }

  /**
   * Adds the names of logs to matches from the index. A log that had no name when it was read, and got one since, still
   * has the same rows.
   */
  const withLogNames = <Match extends MatchedDoc>(matches: Match[]): Match[] =>
    matches.map((match) => {
      // A match without a `rowId` passes as it is. Only one with a `rowId` and no `logId` costs a
      // lookup.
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

    async 'file-read'({ reader: port, ...request }, readId) {
      const { outcome, docs } = await withReader(port, (reader) =>
        readTranscriptFileSlice(reader, request, stopTest(readId)),
      )
      // Any other outcome leaves nothing held, so there is nothing to commit or release under this
      // id.
      if (outcome.kind === 'read') heldReads.hold(readId, request.sessionId, docs)
      return { outcome, readId }
    },
    'file-window': ({ conversation, window, reader: port }) =>
      withReader(port, (reader) => readTranscriptWindow(reader, conversation, window)),
    'file-identity': ({ conversation, reader: port }) =>
      withReader(port, (reader) => readFileIdentity(reader, conversation)),

    async 'log-read'({ sessionId, whole }, readId) {
      // A whole read acts as if the log had never been indexed: it starts at row 0 and gives null
      // as `from`.
      const source = whole ? undefined : store.findAcpSource(sessionId)
      if (source && !logs.continues(sessionId, source)) return { outcome: { kind: 'changed' }, readId, from: null }
      const after = source ? store.findResumePlace(source) : { rowId: 0, seq: 0 }
      const { outcome, docs } = await logs.read(sessionId, after, stopTest(readId))
      if (outcome.kind === 'read') heldReads.hold(readId, sessionId, docs)
      // With a resume place at `seq` 4, the commit stores from 5 on. Null makes it store all
      // messages.
      return { outcome, readId, from: source ? after.seq + 1 : null }
    },
    'log-candidates': ({ since, sessionIds }) =>
      logs.list(sessionIds).flatMap(({ sessionId, activeAt, logId, lastRowId }) => {
        if (activeAt < since) return []
        const source = store.findAcpSource(sessionId)
        // An empty log that was never indexed has nothing to store. One that has a source is still
        // listed, even when it is empty now.
        if (!source && lastRowId === 0) return []
        // All three must hold. A source that stands at row 40 while the log ends at 42 isn't
        // current, nor is one whose last read failed or whose log has another name.
        const current = source?.status === 'ok' && source.lastRowId === lastRowId && source.logId === logId
        return [{ sessionId, activeAt, current }]
      }),
    release: ({ readId }) => heldReads.release(readId),
  }
}
