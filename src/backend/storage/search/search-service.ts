/*
 * Joins a search worker, which is given the path of the index, with a read-only connection to that
 * same index in this thread. Questions and file reads wait for the index through `whenReady` and
 * open it if need be, while hooks wait through `whenOpen` and pass their work to the scheduler or
 * the file indexer. The closures share `index`, `closed` and the opening promise, so one search is
 * opened at most once and can't be reopened after `close`. When opening fails, the operations on
 * the returned record are replaced in place.
 */
import { join } from 'node:path'
import type { TranscriptSearchStatus } from '#common/transcript-search/records.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { entryFile } from '#backend/foundation/entries.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { openSqliteConnection, type SqliteConnection } from '#backend/storage/sqlite.ts'
import { parseFileWindowRequest } from './documents/file-window.ts'
import { transcriptIndexFileName } from './index/index-database.ts'
import { createTranscriptIndexReads, type TranscriptIndexReads } from './index/index-reads.ts'
import { createTranscriptIndexer, type FileIndexerOptions } from './indexing/file-indexer.ts'
import { createLogIndexer } from './indexing/log-indexer.ts'
import { createTranscriptIndexScheduler } from './indexing/scheduler.ts'
import { createSearchQuestions } from './search-questions.ts'
import { TranscriptFileNotHeldError, type TranscriptSearch } from './transcript-search.ts'
import { createUnavailableTranscriptSearch } from './unavailable-search.ts'
import { createSearchWorker } from './worker/worker-client.ts'

export interface TranscriptSearchOptions extends Pick<
  FileIndexerOptions,
  'conversations' | 'findLocator' | 'tailedPath'
> {
  /** The data folder of the profile, in which the index lies. */
  dataFolder: string
  appDatabasePath: string
  database: Pick<AppDatabase, 'getSessionMetadata' | 'getSearchSessionMeta' | 'listSearchTerminalSessions'>
  events: Pick<BackendEventEmitter, 'emit'>
  logger: ScopedLogger
  /** The file that the search worker runs. */
  workerFile?: string
}

/**
 * The search over a profile's conversations. `start` begins to open the index; when that fails, every operation answers
 * that there is no search.
 */
export function createTranscriptSearchService(options: TranscriptSearchOptions): TranscriptSearch {
  const { dataFolder, appDatabasePath, database, events, logger, conversations, findLocator, tailedPath } = options
  const indexPath = join(dataFolder, transcriptIndexFileName)
  const worker = createSearchWorker({
    file: options.workerFile ?? entryFile('transcript-search'),
    data: { indexPath, appDatabasePath },
    logger,
  })
  // Set only between a successful opening and the end of `close`. While `close` is still waiting,
  // `closed` is already true though this isn't null yet, so callers check both.
  let index: { connection: SqliteConnection; reads: TranscriptIndexReads } | null = null
  let closed = false
  let opening: Promise<void> | undefined
  // Resolves when the opening has settled, whether it succeeded or not, so hooks that wait on it
  // are let go in both cases.
  const opened = Promise.withResolvers<void>()
  /** Opens the index. `start` may wait for a quiet moment before it does so, but a question opens it at once. */
  const whenReady = () => (opening ??= open().finally(opened.resolve))

  // Passed on as a function because the indexers and the scheduler are built before there is a
  // connection. Calling it without an open index throws.
  const reads = () => {
    if (!index) throw new Error('The transcript search index is not open')
    return index.reads
  }
  const files = createTranscriptIndexer({ conversations, worker, reads, database, findLocator, tailedPath, logger })
  const logs = createLogIndexer({ worker, reads })
  const scheduler = createTranscriptIndexScheduler({
    worker,
    reads,
    indexers: [files, logs],
    findIndexer(sessionId) {
      const session = database.getSessionMetadata(sessionId)
      return session && (session.strategy === 'terminal' ? files : logs)
    },
    // Sessions without a row in the app database count as deleted: asked about `a` and `b` while
    // only `a` is stored, it returns `b`.
    findDeleted(sessionIds) {
      const stored = new Set(database.getSearchSessionMeta(sessionIds).map(({ id }) => id))
      return sessionIds.filter((sessionId) => !stored.has(sessionId))
    },
    onProgress: publish,
    logger,
  })
  // `available` is true even before the index is open; closing is what turns it off.
  const status = (): TranscriptSearchStatus => ({ available: !closed, ...scheduler.progress() })

  function publish() {
    if (!closed) events.emit('transcript-search-changed', status())
  }

  async function open() {
    if (closed) return
    try {
      // The worker goes first, because a read-only SQLite connection can't create a missing
      // database file.
      await worker.open()
      // `close` may have run during the wait. It found no connection to close then, so one opened
      // now would stay open.
      if (closed) return
      const connection = openSqliteConnection(indexPath, { readOnly: true })
      index = { connection, reads: createTranscriptIndexReads(connection) }
    } catch (err) {
      // An error after `close` is a result of the closing and not reported. Otherwise the exchange
      // finishes before `whenReady` resolves, so whoever waited finds the replaced operations.
      if (!closed) await giveUp(errorMessage(err))
      return
    }
    scheduler.start()
    if (scheduler.progress().activated) publish()
  }

  async function giveUp(reason: string) {
    logger.warn('transcript search is unavailable', { reason })
    await close()
    // Services hold on to this record, so its operations are what is exchanged.
    Object.assign(search, createUnavailableTranscriptSearch(reason))
    // Emitted directly, since `publish` stays silent once `closed` is set. `search.status()` is
    // already the exchanged one and carries the reason.
    events.emit('transcript-search-changed', search.status())
  }

  async function close() {
    if (closed) return
    // Set before the first wait, so that a second call returns at once and hooks, progress events
    // and a running `open` stop from here on.
    closed = true
    // The scheduler goes before the worker and the connection, both of which it uses. It is
    // started only once `index` is set, so without an index there is nothing to stop.
    if (index) await scheduler.close()
    await worker.close()
    index?.connection.close()
    index = null
  }

  /** Runs the work of a hook, which itself returns at once. Before the index is open, the work waits. */
  function whenOpen(work: () => unknown) {
    // Waits on `opened` instead of calling `whenReady`, so a hook doesn't itself cause the
    // opening. When the opening failed or the search was closed meanwhile, the work is dropped.
    opened.promise
      .then(() => (index && !closed ? work() : undefined))
      .catch((err: unknown) => {
        if (!closed) logger.warn('transcript search hook failed', { err })
      })
  }

  // Empty without an open index, after closing, and for a session that is marked as deleted in the
  // index. The first two checks must come before `reads()`, which would throw.
  function listFileSources(sessionId: string) {
    return index && !closed && !reads().isTombstoned(sessionId) ? reads().listFileSources(sessionId) : []
  }
  // Looks among the files of this session alone, so the id of another session's file gives
  // undefined.
  const fileSource = (sessionId: string, fileId: number) =>
    listFileSources(sessionId).find((source) => source.id === fileId)

  // A request that doesn't parse, a file id that isn't among the session's files and a file with
  // no known path all end in the same error. The path comes from the index, and the request only
  // picks the file by id. A reader is connected only after these checks.
  async function findWindow(sessionId: string, request: unknown) {
    await whenReady()
    const window = parseFileWindowRequest(request)
    const source = window && fileSource(sessionId, window.fileId)
    if (!window || !source?.path) throw new TranscriptFileNotHeldError(sessionId)
    const { adapterId, platformSessionId: conversationId, path } = source
    return { window, conversation: { adapterId, conversationId, path }, reader: conversations.connect() }
  }

  const search: TranscriptSearch = {
    start: () => void whenReady(),
    close,
    status,
    async opened() {
      await whenReady()
      if (index) await scheduler.opened()
      // Asks the record and not the local `status`, because a failed opening may have exchanged
      // the operations during the wait.
      return search.status()
    },
    ...createSearchQuestions({
      worker,
      database,
      whenReady,
      status,
      isClosed: () => closed || !index,
      isTombstoned: (sessionId) => reads().isTombstoned(sessionId),
      logger,
    }),

    turnLanded: (sessionId) => whenOpen(() => scheduler.indexTail(sessionId)),
    // Compacting or clearing changes rows that may already be indexed, so reading only the tail
    // would not be enough here.
    logRewritten: (sessionId) => whenOpen(() => scheduler.indexWhole(sessionId)),
    logCleared: (sessionId) => whenOpen(() => scheduler.indexWhole(sessionId)),
    beforeSessionsDeleted: (sessionIds) => whenOpen(() => scheduler.noteDeleted(sessionIds)),
    bindTerminalConversation: (conversation, bindOptions) => whenOpen(() => files.bind(conversation, bindOptions)),
    terminalProcessEnded: (sessionId) =>
      whenOpen(async () => {
        // The tail is scheduled only after the file indexer has dealt with the end of the process.
        // If that fails, no tail is scheduled and `whenOpen` logs the error.
        await files.processEnded(sessionId)
        scheduler.indexTail(sessionId)
      }),
    terminalTurnLanded: (sessionId) =>
      whenOpen(async () => {
        await files.turnEnded(sessionId)
        scheduler.indexTail(sessionId)
      }),

    fileSource,
    listFileSources,
    async readFileWindow(sessionId, request) {
      const answer = await worker.query('file-window', await findWindow(sessionId, request))
      if (!answer) throw new TranscriptFileNotHeldError(sessionId)
      return answer
    },
    async probeFileWindow(sessionId, request) {
      const { conversation, reader } = await findWindow(sessionId, request)
      // Only the file matters here, but the request must still parse as a window, since
      // `findWindow` takes the file id from it.
      const answer = await worker.query('file-identity', { conversation, reader })
      if (!answer) throw new TranscriptFileNotHeldError(sessionId)
      return answer
    },
  }
  return search
}
