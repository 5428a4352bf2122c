/*
 * Opens both databases inside the worker thread, then answers the messages of the parent port
 * until it is told to close. Writes go through one promise chain and so run one after another,
 * while queries start as soon as they arrive and may run between the steps of a long commit. Every
 * answer goes back under the id of its request. That id also names a read, which is how a later
 * `stop` finds it. The listener must be in place before `ready` is posted.
 */
import { parentPort, workerData } from 'node:worker_threads'
import { recordOf } from '#common/json/read.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { toSafeReportValue } from '#backend/foundation/crash-privacy/safe-value.ts'
import { createScopedLogger } from '#backend/foundation/logging/scoped-logger.ts'
import { openSqliteConnection } from '#backend/storage/sqlite.ts'
import { createSessionLogReader } from '../documents/session-log.ts'
import { openTranscriptIndex } from '../index/index-database.ts'
import { createTranscriptIndexStore } from '../index/index-store.ts'
import { createHeldReadRegistry } from './held-reads.ts'
import type { SearchWorkerData, SearchWorkerRequest, TranscriptSearchWorkerMessage } from './protocol.ts'
import { createQueryHandlers, type OpenReader } from './queries.ts'
import { createWriteHandlers } from './writes.ts'

const progressEveryMs = 100

type Handler = (fields: unknown, id: number) => unknown

/**
 * Runs the search worker, the only writer of the index. It also answers full-text queries, and turns conversations into
 * messages.
 */
export function runSearchWorker(openReader: OpenReader): void {
  // This catches only what fails while the worker is being set up. Failures of single requests are
  // answered one by one in `serve`.
  try {
    serve(openReader)
  } catch (err) {
    post({ type: 'open-failed', message: errorMessage(err) })
  }
}

function serve(openReader: OpenReader) {
  const { indexPath, appDatabasePath } = workerData as SearchWorkerData
  const database = openTranscriptIndex(indexPath)
  const appDatabase = openSqliteConnection(appDatabasePath, { readOnly: true })
  const store = createTranscriptIndexStore(database)
  const logs = createSessionLogReader(appDatabase, (message) => logger.warn(message))
  const heldReads = createHeldReadRegistry()
  // Ids of reads that were told to stop. `stop` adds an id, and the end of the read's own answer
  // removes it.
  const stopped = new Set<number>()

  function stopTest(readId: number) {
    // The clock starts with the read, so one that ends within 100 ms reports nothing. After that,
    // there is at most one report in each 100 ms, however often the test is called.
    let reportedAt = performance.now()
    return () => {
      const now = performance.now()
      if (now - reportedAt >= progressEveryMs) {
        reportedAt = now
        post({ type: 'read-progress', id: readId })
      }
      // A stop arrives as a message, so it shows here only after the read has given the event loop
      // a turn.
      return stopped.has(readId)
    }
  }

  const writes = createWriteHandlers({ database, store, heldReads })
  const queries = {
    ...createQueryHandlers({ store, heldReads, logs, openReader, stopTest }),
    stop: ({ readId }: { readId: number }) => void stopped.add(readId),
    close() {
      // A commit under way fails at its next step, as if the process had ended there.
      database.close()
      appDatabase.close()
      // The listener on this port is what keeps the thread's event loop alive.
      parentPort!.close()
    },
  }

  let lastWrite: Promise<unknown> = Promise.resolve()
  parentPort!.on('message', ({ id, kind, fields }: SearchWorkerRequest) => {
    // Never passes on a handler's failure, but turns it into a reply. The chain of writes depends
    // on this: a rejected link would keep all later writes from running.
    const answer = async (handler: Handler) => {
      try {
        post({ type: 'reply', id, ok: true, value: await handler(fields, id) })
      } catch (err) {
        post({ type: 'reply', id, ok: false, message: errorMessage(err) })
      } finally {
        stopped.delete(id)
      }
    }
    // The handler is called only once the write before it has been answered, even if that one
    // failed. A query doesn't wait for the writes sent before it.
    if (kind in writes) lastWrite = lastWrite.then(() => answer(writes[kind as keyof typeof writes] as Handler))
    else void answer(queries[kind as keyof typeof queries] as Handler)
  })
  post({ type: 'ready' })
}

const post = (message: TranscriptSearchWorkerMessage) => parentPort!.postMessage(message)

/** Sends lines of the log to the back end, which writes them. They are plain data without credentials. */
const logger = createScopedLogger({
  write: (level, _scope, message, fields) =>
    post({ type: 'log', level, message, data: recordOf(toSafeReportValue(fields)) }),
  flush: async () => {},
  diagnostics: () => ({ writable: true }),
  getLogPath: () => '',
  clear: async () => {},
})
