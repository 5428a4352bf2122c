import type { InsightsDatabase } from '../database/insights-database.ts'
import { matchTurns, turnToleranceMs, type TurnMark } from '../folding/same-turns.ts'
import type { SessionRow, SessionSummary, TurnRow } from './rows.ts'
import { turnTables } from './session-times.ts'

/**
 * A turn of another session. A fork holds the conversation that it came from, and so does a session that took one over;
 * each turn counts only in the session that existed first.
 */

interface HeldTurn extends TurnMark {
  id: number
  key: number
  sessionId: string
  source: string | null
  createdAt: number | null
  endedAt: number | null
  cost: number | null
}

/** A turn that another session counts. */
export interface CopiedTurn extends TurnRow {
  /** The cost that the other session has for the turn. */
  paid: number
}

/** Finds the same turns in other sessions of the same agent. */
function findElsewhere(
  database: InsightsDatabase,
  { session_id: sessionId, adapter_id: adapterId, source }: SessionRow,
  turns: readonly TurnRow[],
  condition = 'true',
): Map<TurnRow, HeldTurn> {
  const starts = turns.map((turn) => turn.started_at).filter((time) => time !== null)
  if (starts.length === 0) return new Map()
  const [first, last] = starts.reduce(
    ([low, high], at) => [Math.min(low, at), Math.max(high, at)],
    [Infinity, -Infinity],
  )
  const held = database.all<HeldTurn>(
    `SELECT id, turn_key AS key, session_id AS sessionId, source, prompt_id, turns.started_at, prompt_chars,
       created_at AS createdAt, ended_at AS endedAt, cost_amount AS cost
     FROM turns CROSS JOIN sessions USING (session_id)
     WHERE turns.started_at BETWEEN ? AND ? AND session_id <> ? AND adapter_id = ? AND ${condition}`,
    [first! - turnToleranceMs, last! + turnToleranceMs, sessionId, adapterId],
  )
  // Somebody may say the same to several agents at once, and programs copy the times that they have written.
  const isWritten = (turn: TurnMark) => turn.prompt_id === null && source !== 'hooks'
  return matchTurns(turns, held, (turn, other) => other.source === source && isWritten(turn) && isWritten(other))
}

/** Whether a turn began before its session existed, so that it must come from another one. */
const isInherited = ({ created_at: created }: SessionRow, { started_at: at }: TurnRow) =>
  created !== null && at !== null && at < created

/** The turns of a session that another session counts. */
export function findCopiedTurns(database: InsightsDatabase, { session, turns }: SessionSummary): CopiedTurn[] {
  const inherited = turns.filter((turn) => isInherited(session, turn))
  const isFirst = ({ createdAt }: HeldTurn) => createdAt === null || createdAt < session.created_at!
  return [...findElsewhere(database, session, inherited)].flatMap(([turn, held]) =>
    isFirst(held) ? [{ ...turn, paid: held.cost ?? 0 }] : [],
  )
}

/**
 * Removes these turns from sessions that were made later and have counted them, too. Answers the times whose rows
 * changed.
 */
export function removeCopies(database: InsightsDatabase, session: SessionRow, turns: readonly TurnRow[]): number[] {
  const copies = findElsewhere(database, session, turns, 'turns.started_at < created_at')
  return [...copies].flatMap(([turn, { id, key, sessionId, createdAt, started_at: startedAt, endedAt }]) => {
    if (isInherited(session, turn) && session.created_at! >= createdAt!) return []
    deleteTurn(database, sessionId, { id, key })
    // What its own turns have cost can be told only now.
    database.run("UPDATE collect_state SET fingerprint = '', tail = NULL WHERE session_id = ?", [sessionId])
    return [startedAt, endedAt].filter((time) => time !== null)
  })
}

/** Deletes a turn with everything that happened in it. */
export function deleteTurn(database: InsightsDatabase, sessionId: string, { id, key }: Pick<HeldTurn, 'id' | 'key'>) {
  for (const [table] of turnTables)
    database.run(`DELETE FROM ${table} WHERE session_id = ? AND turn_id = ?`, [sessionId, id])
  database.run('DELETE FROM subagent_runs WHERE session_id = ? AND turn_key = ?', [sessionId, key])
  database.run('DELETE FROM turns WHERE id = ?', [id])
}

/** The summary of a session without some of its turns. */
export function withoutTurns(summary: SessionSummary, turns: readonly TurnRow[]): SessionSummary {
  if (turns.length === 0) return summary
  const keys = new Set<number | null>(turns.map((turn) => turn.turn_key))
  const keep = <Row extends { turn_key: number | null }>(rows: Row[]) => rows.filter((row) => !keys.has(row.turn_key))
  const rest = keep(summary.turns)
  const [first] = rest
  // The pause before its own work is one of the other session, too.
  const isAfterCopy = first !== undefined && first !== summary.turns[0]
  const runs = keep(summary.runs)
  const runKeys = new Set<string | null>(runs.map((run) => run.run_key))
  return {
    session: { ...summary.session, started_at: first?.started_at ?? summary.session.created_at },
    turns: isAfterCopy ? [{ ...first, idle_before_ms: null, follows: null }, ...rest.slice(1)] : rest,
    toolCalls: keep(summary.toolCalls),
    blocks: keep(summary.blocks),
    requests: keep(summary.requests).filter((row) => row.run_key === null || runKeys.has(row.run_key)),
    events: keep(summary.events),
    runs,
  }
}
