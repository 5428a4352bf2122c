import { setImmediate as nextTurn } from 'node:timers/promises'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { storedForm } from '#backend/storage/session-log/stored-form.ts'
import { createExpiringCache } from '../expiring-cache.ts'
import { appendRows, createHistoryIndex, type SessionHistoryIndex } from './history-index.ts'
import { StoredLogMovedError, type PagedLog } from './paged-log.ts'

type LogStore = Pick<
  AppDatabase,
  'getSessionUpdateIndex' | 'getSessionUpdateLogId' | 'getSessionUpdatesByRowIds' | 'indexSessionUpdates' | 'isClosed'
>

/** The stored logs of sessions, for readers of pages. What is known of a log is kept for a while. */
export interface StoredLogs {
  /** Describes what was added to the log since the last time, without holding up others. */
  prepare(sessionId: string): Promise<void>
  open(sessionId: string): PagedLog
}

/** How long the description of a log may hold the event loop at a time. */
const sliceMs = 10
const maxKeptLogs = 32
/** How many rows all kept indexes may have together: each row takes about 200 bytes. */
const maxKeptRows = 500_000
const keptMs = 10 * 60_000

interface KnownLog {
  logId: string | null
  index: SessionHistoryIndex
}

export function createStoredLogs(db: LogStore): StoredLogs {
  const known = createExpiringCache<string, KnownLog>({
    idleMs: keptMs,
    maxEntries: maxKeptLogs,
    maxWeight: maxKeptRows,
    weigh: (_id, { index }) => index.rows.length,
  })
  const preparing = new Map<string, Promise<void>>()

  async function describe(sessionId: string): Promise<void> {
    for (;;) {
      const end = performance.now() + sliceMs
      if (db.isClosed() || db.indexSessionUpdates(sessionId, () => performance.now() >= end)) return
      await nextTurn()
    }
  }

  /**
   * The index of a log, with what is known of it already. Rows are only ever added to a log; one that was written anew
   * has lost its id, or the last row that is known.
   */
  function indexOf(sessionId: string, logId: string | null): SessionHistoryIndex {
    const before = known.get(sessionId)
    const last = before?.index.rows.at(-1)
    if (before && last && before.logId === logId) {
      const [same, ...added] = db.getSessionUpdateIndex(sessionId, last.rowId - 1)
      if (same?.rowId === last.rowId) {
        appendRows(before.index, added)
        if (added.length > 0) known.set(sessionId, before)
        return before.index
      }
    }
    const index = createHistoryIndex()
    appendRows(index, db.getSessionUpdateIndex(sessionId))
    known.set(sessionId, { logId, index })
    return index
  }

  return {
    async prepare(sessionId) {
      const running = preparing.get(sessionId)
      if (running) return running
      const done = describe(sessionId).finally(() => preparing.delete(sessionId))
      preparing.set(sessionId, done)
      return done
    },
    open(sessionId) {
      db.indexSessionUpdates(sessionId)
      const logId = db.getSessionUpdateLogId(sessionId)
      const index = indexOf(sessionId, logId)
      return {
        // A log without a name is known by its first row: no other one ever begins with it.
        epoch: logId ?? `rows:${index.rows[0]?.rowId ?? 0}`,
        logId,
        index,
        tail: [],
        read(rows) {
          const rowIds = rows.map((row) => index.rows[row - 1]!.rowId)
          const found = db.getSessionUpdatesByRowIds(sessionId, rowIds)
          if (found.length !== rows.length) throw new StoredLogMovedError(sessionId)
          return found.map(({ update, at }, place) => ({ seq: rows[place]!, update: storedForm(update), at }))
        },
      }
    },
  }
}
