import { setImmediate as nextTurn } from 'node:timers/promises'
import { finiteNumberOf, recordOf } from '#common/json/read.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { createSessionLogReader } from '#backend/storage/search/documents/session-log.ts'
import { createLogRows } from '#backend/storage/session-log/log-rows.ts'
import { openSqliteConnection } from '#backend/storage/sqlite.ts'
import { createConversationFold } from '../folding/conversation-fold.ts'
import type { InsightsEvent } from '../folding/events.ts'
import type { SessionReading, SessionSource } from './session-source.ts'

/** Where a turn begins in a log. */
interface LogPosition {
  rowId: number
  /** The cost of the session before the turn, as it was reported at `costAt`. */
  cost: number
  costAt: number
}

/** How many rows are read at once, so that the event loop is free between the pages of a long log. */
const pageRows = 300

/** The stored update logs of chat sessions, read on a connection of its own to the application database. */
export function createUpdateLogSource({
  appDatabasePath,
  warn,
}: {
  appDatabasePath: string
  warn: (message: string) => void
}): SessionSource & { close(): void } {
  const db = openSqliteConnection(appDatabasePath, { readOnly: true })
  const rows = createLogRows({ db, warn })
  const logs = createSessionLogReader(db, warn)

  /** Reads the events from a row on. Null when the log no longer has that row. */
  async function read(
    sessionId: string,
    reading: SessionReading,
    from: LogPosition | null,
    firstTurnKey: number,
  ): Promise<InsightsEvent[] | null> {
    const fold = createConversationFold({ ...reading, sessionId, source: 'log', firstTurnKey })
    let { cost, costAt } = from ?? { cost: 0, costAt: 0 }
    const before: InsightsEvent[] = []
    let lastRowId = from ? from.rowId - 1 : 0
    for (let isFirst = true; ; isFirst = false) {
      const page = rows.after(sessionId, lastRowId, pageRows)
      if (isFirst && from && page[0]?.rowId !== from.rowId) return null
      if (isFirst && page.length === 0) return []
      if (isFirst && from && from.costAt > 0) {
        before.push({ type: 'status', sessionId, at: costAt, value: { cost: { amount: cost } } })
      }
      for (const row of page) {
        lastRowId = row.rowId
        const update = rows.parse(row)?.update
        if (!update) continue
        const position: LogPosition = { rowId: row.rowId, cost, costAt }
        const at = Date.parse(row.at) || null
        fold.update(update, at, position)
        const reported = reportedCost(update)
        if (reported !== undefined) [cost, costAt] = [reported, at ?? costAt]
      }
      if (page.length < pageRows) return [...before, ...fold.events()]
      if (!reading.atOnce) await nextTurn()
    }
  }

  return {
    mark: () => logs.lastRowId(),
    listSessions: (since, sessionId) =>
      logs.list(sessionId === undefined ? null : [sessionId], since ?? 0).map(({ logId, lastRowId, ...session }) => ({
        sessionId: session.sessionId,
        fingerprint: lastRowId === 0 ? null : `${logId ?? ''}:${lastRowId}`,
        source: 'log',
        activeAt: session.activeAt,
      })),
    read: async (sessionId, reading) => (await read(sessionId, reading, null, 1))!,
    async readTail(sessionId, reading, { turnKey, position }) {
      const from = parsePosition(position)
      return from && read(sessionId, reading, from, turnKey)
    },
    close: () => db.close(),
  }
}

function parsePosition(value: unknown): LogPosition | null {
  const position = recordOf(value)
  const rowId = finiteNumberOf(position?.rowId)
  const [cost, costAt] = [finiteNumberOf(position?.cost) ?? 0, finiteNumberOf(position?.costAt) ?? 0]
  return rowId === undefined ? null : { rowId, cost, costAt }
}

function reportedCost(entry: SessionUpdate): number | undefined {
  if (entry.type !== 'session_update' || entry.update.sessionUpdate !== 'usage_update') return undefined
  return finiteNumberOf(entry.update.cost?.amount)
}
