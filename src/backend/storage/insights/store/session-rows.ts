import type { InsightsDatabase } from '../database/insights-database.ts'
import { matchTurns, turnToleranceMs, type TurnMark } from '../folding/same-turns.ts'
import { changeAround, type InsightsChangeListener } from './changes.ts'
import { deleteTurn, removeCopies } from './copied-turns.ts'
import {
  identityColumns,
  insertion,
  type EventRow,
  type SessionRow,
  type SessionSummary,
  type SubagentRunRow,
  type TurnRow,
} from './rows.ts'
import { inTail, sessionRowTimes, summaryRowTimes, turnTables, type RowTimes } from './session-times.ts'

export interface SessionWriteOptions {
  /** Events from a file that tells of the whole session. When absent, the stored ones stay. */
  fileEvents?: EventRow[]
  /** When the conversation was rewound, so that the missing turns were taken back. */
  rewoundAt?: number
  /** Turns that the summary leaves out because another session counts them. */
  copied?: TurnRow[]
}

/** The rows of what agents did in sessions. */
export interface SessionRowStore {
  /**
   * Replaces everything that is stored of a session. Turns that the conversation no longer has stay, since they were
   * worked and paid for.
   */
  replaceSession(summary: SessionSummary, options?: SessionWriteOptions): void
  /**
   * Replaces the stored turns from `fromTurnKey` on. Answers false and writes nothing when a stored row belongs to no
   * turn and may lie before or after that one; then the session must be read whole.
   */
  replaceSessionTail(
    sessionId: string,
    fromTurnKey: number,
    summary: SessionSummary,
    options?: SessionWriteOptions,
  ): boolean
  readSummaryRows(sessionId: string): SessionSummary | undefined
  /** Reads the session and its turns only, which stay few however much the session does. */
  readTurnRows(sessionId: string, since?: number): Pick<SessionSummary, 'session' | 'turns'> | undefined
  /**
   * Reads the session and one turn. This is for the look after each turn, since reading all turns of a long session
   * would block the event loop.
   */
  readTurnRow(sessionId: string, turnKey: number): { session: SessionRow; turn: TurnRow | undefined } | undefined
  relabelSubjects(entries: SubjectRelabelling[]): void
}

/** New names for tool calls and blocks of a session, each with the key of its row. */
export interface SubjectRelabelling {
  sessionId: string
  calls: [callKey: string, subject: string | null][]
  blocks: [blockKey: string, subject: string | null][]
}

/** Members that only stored rows have. */
interface StoredMembers {
  id?: unknown
  session_id?: unknown
  turn_id?: unknown
  from_file?: unknown
}

const withoutStored = <Row>(rows: StoredMembers[]): Row[] =>
  rows.map(({ id: _id, session_id: _session, turn_id: _turn, from_file: _file, ...row }) => row as Row)

export function createSessionRowStore(database: InsightsDatabase, onChange: InsightsChangeListener): SessionRowStore {
  const insert = (table: string, row: object, verb?: string) => database.run(...insertion(table, row, verb))

  function findTailStart(sessionId: string, fromTurnKey: number): number | null {
    const first = database.get<{ startedAt: number | null }>(
      `SELECT started_at AS startedAt FROM turns WHERE session_id = ? AND turn_key >= ? ORDER BY turn_key LIMIT 1`,
      [sessionId, fromTurnKey],
    )
    return first?.startedAt ?? null
  }

  function cutSessionTail(sessionId: string, fromTurnKey: number): boolean {
    const tailStart = findTailStart(sessionId, fromTurnKey)
    const isUnplaceable = turnTables.some(([table, time]) =>
      database.get(
        `SELECT 1 FROM ${table} WHERE session_id = ?1 AND turn_id IS NULL
         AND (?2 IS NULL OR ${time} IS NULL OR ${time} = ?2) LIMIT 1`,
        [sessionId, tailStart],
      ),
    )
    if (isUnplaceable) return false
    for (const [table, time] of turnTables) {
      // One statement for both would look at all rows of the session.
      const deletion = `DELETE FROM ${table} WHERE ${table === 'events' ? 'from_file = 0 AND' : ''}`
      database.run(`${deletion} ${inTail}`, [sessionId, fromTurnKey])
      database.run(`${deletion} session_id = ? AND turn_id IS NULL AND ${time} >= ?`, [sessionId, tailStart ?? 0])
    }
    database.run(`UPDATE events SET turn_id = NULL WHERE ${inTail}`, [sessionId, fromTurnKey])
    database.run('DELETE FROM turns WHERE session_id = ? AND turn_key >= ?', [sessionId, fromTurnKey])
    return true
  }

  /** Keeps turns that the new summary doesn't have. They get keys below 0, which no read of the session uses. */
  function keepMissingTurns({ session, turns }: SessionSummary, { rewoundAt, copied = [] }: SessionWriteOptions) {
    const { session_id: sessionId, source } = session
    const stored = database.all<TurnMark & { id: number; key: number }>(
      'SELECT id, turn_key AS key, prompt_id, started_at, prompt_chars FROM turns WHERE session_id = ?',
      [sessionId],
    )
    const present = new Set(matchTurns([...turns, ...copied], stored).values())
    // Where sources differ in how they take turns apart, only what lies before all that the new one tells is missing for sure.
    const isSameSource = findSession(sessionId)?.source === source
    const starts = [...turns, ...copied].map((turn) => turn.started_at ?? Infinity)
    const begin = starts.reduce((low, at) => Math.min(low, at), Infinity) - turnToleranceMs
    let lowest = Math.min(0, ...stored.map(({ key }) => key))
    for (const turn of stored) {
      const { id, key, started_at: startedAt } = turn
      // A conversation that went on elsewhere may be told in full only later.
      if (key < 0 && present.has(turn)) deleteTurn(database, sessionId, turn)
      if (key < 0 || startedAt === null || present.has(turn) || (!isSameSource && startedAt >= begin)) continue
      lowest -= 1
      database.run('UPDATE turns SET turn_key = ?, rewound_at = ? WHERE id = ?', [lowest, rewoundAt ?? null, id])
      const ofRuns = [lowest, sessionId, key]
      database.run('UPDATE subagent_runs SET turn_key = ? WHERE session_id = ? AND turn_key = ?', ofRuns)
    }
  }

  /** Completes the turns of sub-agent runs that began before the tail, from what was stored earlier. */
  function placeRuns(sessionId: string, runs: SubagentRunRow[]): SubagentRunRow[] {
    if (runs.every((run) => run.turn_key !== null)) return runs
    const stored = database.all<Pick<SubagentRunRow, 'run_key' | 'turn_key' | 'approx'>>(
      'SELECT run_key, turn_key, approx FROM subagent_runs WHERE session_id = ?',
      [sessionId],
    )
    const places = new Map(stored.map(({ run_key: key, ...place }) => [key, place]))
    return runs.map((run) => (run.turn_key === null ? { ...run, ...places.get(run.run_key) } : run))
  }

  function deleteRows(sessionId: string) {
    const replaced = `session_id = ?1 AND (turn_id IS NULL
      OR turn_id IN (SELECT id FROM turns WHERE session_id = ?1 AND turn_key > 0))`
    for (const [table] of turnTables) {
      database.run(`DELETE FROM ${table} WHERE ${replaced} ${table === 'events' ? 'AND from_file = 0' : ''}`, [
        sessionId,
      ])
    }
    database.run(`UPDATE events SET turn_id = NULL WHERE ${replaced}`, [sessionId])
    database.run('DELETE FROM turns WHERE session_id = ? AND turn_key > 0', [sessionId])
    database.run('DELETE FROM subagent_runs WHERE session_id = ? AND coalesce(turn_key, 1) > 0', [sessionId])
  }

  /**
   * Writes the rows of a summary, but not those that are stored already: rows of turns before the tail, and rows
   * without a turn from before `since`.
   */
  function writeRows(summary: SessionSummary, fromTurnKey: number, since: number, options: SessionWriteOptions) {
    const { session, turns, toolCalls, blocks, requests, events, runs } = summary
    const { session_id: sessionId } = session
    insert('sessions', session, 'INSERT OR REPLACE')
    for (const turn of turns) {
      if (turn.turn_key >= fromTurnKey) insert('turns', { session_id: sessionId, ...turn })
    }
    const stored = database.all<{ id: number; key: number }>(
      'SELECT id, turn_key AS key FROM turns WHERE session_id = ? AND turn_key >= ?',
      [sessionId, fromTurnKey],
    )
    const turnIds = new Map(stored.map(({ id, key }) => [key, id]))
    const insertOfTurn = (table: string, row: { turn_key: number | null }, at: number | null) => {
      const { turn_key: turnKey, ...columns } = row
      const isStored = turnKey === null ? at !== null && at < since : turnKey < fromTurnKey
      if (isStored) return
      insert(table, { session_id: sessionId, turn_id: (turnKey !== null && turnIds.get(turnKey)) || null, ...columns })
    }
    for (const call of toolCalls) insertOfTurn('tool_calls', call, call.at)
    for (const block of blocks) insertOfTurn('blocks', block, block.asked_at)
    for (const request of requests) insertOfTurn('model_requests', request, request.at)
    for (const event of events) insertOfTurn('events', event, event.at)
    for (const run of placeRuns(sessionId, runs))
      insert('subagent_runs', { session_id: sessionId, ...run }, 'INSERT OR REPLACE')

    if (options.fileEvents) {
      database.run('DELETE FROM events WHERE session_id = ? AND from_file = 1', [sessionId])
      for (const { turn_key: _, ...event } of options.fileEvents) {
        insert('events', { session_id: sessionId, from_file: 1, ...event })
      }
    }
    attachFileEventsToTurns(sessionId)
  }

  function attachFileEventsToTurns(sessionId: string) {
    database.run(
      `UPDATE events SET turn_id = (
         SELECT id FROM turns WHERE turns.session_id = events.session_id AND started_at <= events.at
         AND (ended_at IS NULL OR ended_at >= events.at) ORDER BY started_at DESC, turn_key DESC LIMIT 1
       ) WHERE session_id = ? AND from_file = 1 AND turn_id IS NULL`,
      [sessionId],
    )
  }

  function readTurnRows(sessionId: string, since = -Infinity) {
    const session = findSession(sessionId)
    return (
      session && {
        session,
        turns: withoutStored<TurnRow>(
          database.all(
            'SELECT * FROM turns WHERE session_id = ? AND coalesce(started_at, ?2) >= ?2 ORDER BY turn_key',
            [sessionId, since],
          ),
        ),
      }
    )
  }

  function readTurnRow(sessionId: string, turnKey: number) {
    const session = findSession(sessionId)
    const stored = database.all('SELECT * FROM turns WHERE session_id = ? AND turn_key = ?', [sessionId, turnKey])
    return session && { session, turn: withoutStored<TurnRow>(stored)[0] }
  }

  const findSession = (sessionId: string) =>
    database.get<SessionRow>('SELECT * FROM sessions WHERE session_id = ?', [sessionId])
  const report = (...times: RowTimes[]) =>
    changeAround(times.flatMap(({ rows, idle }) => [...rows, ...idle])).forEach(onChange)

  return {
    replaceSession(summary, options = {}) {
      const { session_id: sessionId } = summary.session
      const before = database.transaction(() => {
        const times = sessionRowTimes(database, sessionId)
        keepMissingTurns(summary, options)
        deleteRows(sessionId)
        writeRows(summary, -Infinity, 0, options)
        times.rows.push(...removeCopies(database, summary.session, summary.turns))
        return times
      })
      report(before, summaryRowTimes(summary, true))
    },

    replaceSessionTail(sessionId, fromTurnKey, summary, options = {}) {
      const changed = database.transaction(() => {
        const tailStart = findTailStart(sessionId, fromTurnKey)
        const since = tailStart ?? 0
        const runKeys = summary.runs.map((run) => run.run_key)
        const times = tailStart === null ? [] : [sessionRowTimes(database, sessionId, { fromTurnKey, since, runKeys })]
        const stored = findSession(sessionId)
        if (!cutSessionTail(sessionId, fromTurnKey)) return null
        writeRows(summary, fromTurnKey, since, options)
        const identityChanged = identityColumns.some((column) => stored?.[column] !== summary.session[column])
        times.push(summaryRowTimes(summary, identityChanged))
        if (identityChanged) times.push(sessionRowTimes(database, sessionId))
        const written = summary.turns.filter((turn) => turn.turn_key >= fromTurnKey)
        times.push({ rows: removeCopies(database, summary.session, written), idle: [] })
        return times
      })
      if (!changed) return false
      report(...changed)
      return true
    },

    readTurnRows,
    readTurnRow,
    readSummaryRows(sessionId) {
      const ofSession = readTurnRows(sessionId)
      if (!ofSession) return undefined
      const ofTurns = <Row>(table: string, condition = '') =>
        withoutStored<Row>(
          database.all(
            `SELECT ${table}.*, turn_key FROM ${table} LEFT JOIN turns ON turns.id = turn_id
             WHERE ${table}.session_id = ? ${condition} ORDER BY ${table}.id`,
            [sessionId],
          ),
        )
      return {
        ...ofSession,
        toolCalls: ofTurns('tool_calls'),
        blocks: ofTurns('blocks'),
        requests: ofTurns('model_requests'),
        events: ofTurns('events', 'AND from_file = 0'),
        runs: withoutStored(database.all('SELECT * FROM subagent_runs WHERE session_id = ?', [sessionId])),
      }
    },

    relabelSubjects(entries) {
      const count = database.transaction(() => {
        let found = 0
        for (const { sessionId, calls, blocks } of entries) {
          for (const [table, key, subjects] of [
            ['tool_calls', 'call_key', calls],
            ['blocks', 'block_key', blocks],
          ] as const) {
            if (subjects.length === 0) continue
            const rows = database.all<{ id: number; key: string }>(
              `SELECT id, ${key} AS key FROM ${table} WHERE session_id = ?`,
              [sessionId],
            )
            const ids = new Map(rows.map((row) => [row.key, row.id]))
            for (const [rowKey, subject] of subjects) {
              const id = ids.get(rowKey)
              if (id === undefined) continue
              found += 1
              database.run(`UPDATE ${table} SET subject = ? WHERE id = ? AND subject IS NOT NULL`, [subject, id])
            }
          }
        }
        return found
      })
      if (count > 0) onChange({ kind: 'rows' })
    },
  }
}
