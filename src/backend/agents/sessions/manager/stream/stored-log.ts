import type { LogEntry } from '#backend/storage/session-log/message-chunks.ts'
import type { NamedLog } from '#backend/storage/session-log/session-log.ts'
import type { StreamRoom } from './stream-room.ts'

export interface StoredLog {
  rows: LogEntry[]
  /** The id of the stored log, under which the stream of the session's next object goes on. */
  logId?: string
}

/**
 * Reads the stored log of a session that is about to get a new object. A log without an id gets one, so that pages find
 * their place in it again. `read` is the log as it was read before, without holding up others; only what came since is
 * added.
 */
export function readStoredLog(
  room: Pick<StreamRoom, 'db' | 'insights' | 'logger' | 'operations' | 'search'>,
  id: string,
  { wantsName = true, read }: { wantsName?: boolean; read?: NamedLog | null } = {},
): StoredLog {
  const { db, logger } = room
  return db.transaction(() => {
    if (read && db.getSessionUpdateLogId(id) === read.logId) {
      const added = db.getSessionUpdatesAfterRowId(id, read.lastRowId).map(({ update, at }) => ({ update, at }))
      const rows = [...read.rows, ...added]
      return { rows, ...(wantsName && rows.length > 0 && { logId: read.logId }) }
    }
    const rows = db.getSessionUpdates(id)
    if (!wantsName || rows.length === 0) return { rows }
    try {
      return nameLog(room, id, rows)
    } catch (err) {
      logger.warn('could not name a resumed session’s stored log', { sessionId: id, err })
      return { rows }
    }
  })
}

function nameLog(
  { db, insights, operations, search }: Pick<StreamRoom, 'db' | 'insights' | 'operations' | 'search'>,
  id: string,
  read: LogEntry[],
): StoredLog {
  // A fork finds the message it starts from by its row.
  const named = db.ensureSessionUpdateLogId(id, read, { compact: !operations.has(id, 'fork') })
  if (named.rows.length !== read.length) {
    db.afterCommit(() => {
      search.logRewritten(id)
      void insights.sessionLogRewritten(id)
    })
  }
  return named
}
