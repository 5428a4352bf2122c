import type { InsightsDatabase } from '../database/insights-database.ts'
import { changeAround, type InsightsChangeListener } from './changes.ts'

export const dayMs = 24 * 60 * 60_000

/** How many days rows are kept: one more than can be shown, so that the oldest day of a full range is complete. */
export function purgeHorizonDays(retentionDays: number): number {
  return retentionDays + 1
}

/**
 * The time before which everything is deleted. `floor` is a time before which nothing may stay, whatever the days say.
 */
export function retentionCutoff(now: number, floor = 0, days = 365): number {
  return Math.max(floor, now - purgeHorizonDays(days) * dayMs)
}

export interface RetentionStore {
  /** Deletes some of the expired tool calls and model requests; true when there may be more. */
  purgeExpiredBatch(now: number, floor?: number, days?: number): boolean
  /** Deletes what has expired in the other tables. */
  applyRetention(now: number, floor?: number, days?: number): void
  /** Gives some of the free pages back to the disk; true when there are more. */
  releaseFreePages(): boolean
}

/** How many rows are deleted at once, which keeps the event loop busy for a few milliseconds. */
const batchRows = 2000

/** The time of the row with the alias `row`, or the next best one that is known. */
const fallbackTime = `coalesce(row.at, (SELECT started_at FROM turns WHERE id = row.turn_id),
  (SELECT started_at FROM sessions WHERE session_id = row.session_id),
  (SELECT collected_at FROM collect_state WHERE session_id = row.session_id))`
const turnTime = `coalesce(turns.started_at, (SELECT started_at FROM sessions WHERE session_id = turns.session_id),
  (SELECT collected_at FROM collect_state WHERE session_id = turns.session_id))`

const expiredSelections = [
  'row.at < ?1',
  `row.at IS NULL AND ${fallbackTime} < ?1`,
  `row.turn_id IN (SELECT id FROM turns WHERE ${turnTime} < ?1)`,
]

/** Tables whose rows have a time of their own and belong to no turn. */
const datedTables = {
  events: 'at',
  blocks: 'asked_at',
  session_facts: 'at',
  subagent_runs: 'started_at',
  tasks: 'closed_at',
  pr_events: 'coalesce(occurred_at, observed_at)',
  actions_fired: 'at',
  limit_observations: 'last_seen_at',
  limit_events: 'at',
  deleted_names: 'deleted_at',
  pauses: 'to_at',
}

export function createRetentionStore(database: InsightsDatabase, onChange: InsightsChangeListener): RetentionStore {
  return {
    purgeExpiredBatch(now, floor, days) {
      const cutoff = retentionCutoff(now, floor, days)
      for (const table of ['tool_calls', 'model_requests']) {
        for (const condition of expiredSelections) {
          const deleted = database.transaction(() =>
            database.all<{ at: number | null }>(
              `DELETE FROM ${table} WHERE id IN (
                 SELECT id FROM ${table} AS row WHERE ${condition} LIMIT ${batchRows}
               ) RETURNING at`,
              [cutoff],
            ),
          )
          if (deleted.length === 0) continue
          onChange({ kind: 'rows', to: cutoff })
          if (table === 'tool_calls') {
            changeAround(deleted.map(({ at }) => at).filter((at) => at !== null)).forEach(onChange)
          }
          return true
        }
      }
      return false
    },

    applyRetention(now, floor, days) {
      const cutoff = retentionCutoff(now, floor, days)
      const changes = database.transaction(() => {
        let deleted = 0
        const forget = (rows: string) => (deleted += database.run(`DELETE FROM ${rows}`, [cutoff]).changes)
        for (const [table, time] of Object.entries(datedTables)) forget(`${table} WHERE ${time} < ?`)
        forget(`turns WHERE ${turnTime} < ?`)
        // How far a session was read stays known, or the next start would read it all again.
        forget(`sessions WHERE coalesce(started_at, 0) < ? AND NOT EXISTS (
          SELECT 1 FROM turns WHERE turns.session_id = sessions.session_id
          UNION ALL SELECT 1 FROM subagent_runs WHERE subagent_runs.session_id = sessions.session_id)`)
        return deleted
      })
      if (changes > 0) onChange({ kind: 'rows', to: cutoff })
    },

    releaseFreePages: () => database.releaseFreePages(),
  }
}
