import type { SqliteValue } from '#backend/storage/sqlite.ts'
import type { InsightsDatabase } from '../database/insights-database.ts'
import type { SessionSummary } from './rows.ts'

/** The tables whose rows belong to a turn, with the column that tells their time. */
export const turnTables = [
  ['tool_calls', 'at'],
  ['model_requests', 'at'],
  ['events', 'at'],
  ['blocks', 'asked_at'],
] as const

/** A condition for the rows that belong to a session's turns from some turn on. */
export const inTail = `session_id = ?1 AND turn_id IN (SELECT id FROM turns WHERE session_id = ?1 AND turn_key >= ?2)`

export interface RowTimes {
  rows: number[]
  /** The times at which idle time before turns began. */
  idle: number[]
}

export interface SessionTail {
  fromTurnKey: number
  /** When the tail begins; 0 when that is unknown. */
  since: number
  runKeys: string[]
}

/** The first and the last time of every kind of row that is stored for a session, or for its tail. */
export function sessionRowTimes(database: InsightsDatabase, sessionId: string, tail?: SessionTail): RowTimes {
  const extremes = (time: string, from: string, parameters: SqliteValue[]) => {
    const { first, last } = database.get<{ first: number | null; last: number | null }>(
      `SELECT min(${time}) AS first, max(${time}) AS last FROM ${from}`,
      parameters,
    )!
    return [first, last].filter((found) => found !== null)
  }

  const turns = `turns JOIN sessions USING (session_id) WHERE session_id = ? AND turn_key >= ?`
  const ofTurns = [sessionId, tail?.fromTurnKey ?? Number.MIN_SAFE_INTEGER]
  const rows = [
    ...extremes('coalesce(turns.started_at, sessions.started_at)', turns, ofTurns),
    ...extremes('turns.ended_at', turns, ofTurns),
  ]
  for (const [table, time] of [...turnTables, ['blocks', 'answered_at'] as const]) {
    if (!tail) {
      rows.push(...extremes(time, `${table} WHERE session_id = ?`, [sessionId]))
      continue
    }
    const [, begun] = turnTables.find(([name]) => name === table)!
    const ofNoTurn = `${table} WHERE session_id = ? AND turn_id IS NULL AND ${begun} >= ?`
    rows.push(...extremes(time, `${table} WHERE ${inTail}`, [sessionId, tail.fromTurnKey]))
    rows.push(...extremes(time, ofNoTurn, [sessionId, tail.since]))
  }
  if (!tail) rows.push(...extremes('started_at', 'sessions WHERE session_id = ?', [sessionId]))
  const runs = `subagent_runs JOIN sessions USING (session_id)
    WHERE session_id = ? ${tail ? 'AND run_key IN (SELECT value FROM json_each(?))' : ''}`
  const ofRuns = tail ? [sessionId, JSON.stringify(tail.runKeys)] : [sessionId]
  rows.push(...extremes('coalesce(subagent_runs.started_at, sessions.started_at)', runs, ofRuns))

  return { rows, idle: extremes('turns.started_at - turns.idle_before_ms', turns, ofTurns) }
}

export function summaryRowTimes(summary: SessionSummary, includeSessionStart: boolean): RowTimes {
  const { session, turns, toolCalls, blocks, requests, events, runs } = summary
  const started = session.started_at
  const rows = [
    includeSessionStart ? started : null,
    ...turns.flatMap((turn) => [turn.started_at ?? started, turn.ended_at]),
    ...blocks.flatMap((block) => [block.asked_at, block.answered_at]),
    ...[...toolCalls, ...requests, ...events].map(({ at }) => at),
    ...runs.map((run) => run.started_at ?? started),
  ]
  const idle = turns.map(({ started_at: start, idle_before_ms: idleMs }) =>
    start === null || idleMs === null ? null : start - idleMs,
  )
  return { rows: rows.filter((time) => time !== null), idle: idle.filter((time) => time !== null) }
}
