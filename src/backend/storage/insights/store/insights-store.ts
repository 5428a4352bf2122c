import { parseJson } from '#common/json/read.ts'
import type { ActionFired } from '#common/insights/insights.ts'
import type { InsightsDatabase } from '../database/insights-database.ts'
import type { InsightsChangeListener } from './changes.ts'
import { findCopiedTurns, type CopiedTurn } from './copied-turns.ts'
import { createPauseStore, type PauseStore } from './pauses.ts'
import { createRetentionStore, type RetentionStore } from './retention.ts'
import { insertion, type SessionSummary } from './rows.ts'
import { createSessionRowStore, type SessionRowStore } from './session-rows.ts'
import { createTaskRowStore, type TaskRowStore } from './task-rows.ts'
import { createVocabularyStore, type VocabularyStore } from './vocabulary.ts'

/**
 * Names of single values about the insights. `backfill_pending`: `1` until all sessions from before were read.
 * `counted_until`: how far the last start has counted all sessions, so that the next one needn't look at them again.
 * `cleared_at`: nothing older may be counted again. `awake_at`: when a back end ran last. `pauses_noted_since`: since
 * when pauses of the machine are noted.
 */
export type InsightsMetaKey =
  | 'awake_at'
  | 'backfill_done_at'
  | 'backfill_pending'
  | 'cleared_at'
  | 'counted_until'
  | 'pauses_noted_since'

/**
 * `hook`: what the hooks of an agent's program reported. `status`: a reading of its status line. `turn_start` and
 * `turn_end`: what the system knew of a prompt when it sent it and when its answer was complete.
 */
export type SessionFactKind = 'hook' | 'status' | 'turn_start' | 'turn_end'

export interface StoredSessionFact {
  kind: SessionFactKind
  /** When it was noted, in milliseconds. */
  at: number
  value: unknown
}

/** How far a session was read. */
export interface CollectState {
  source: string
  fingerprint: string
  /** When it was read, in milliseconds. */
  collectedAt: number
  /** Where the source can read the last turn again, in the source's own form. */
  tail: unknown
}

/**
 * Writes the insights. All operations are synchronous, throw what the database throws, and report what they changed
 * once it is committed.
 */
export interface InsightsStore extends SessionRowStore, TaskRowStore, VocabularyStore, RetentionStore, PauseStore {
  /** Runs a write in one transaction. */
  transaction(write: () => void): void

  getMeta(key: InsightsMetaKey): string | null
  setMeta(key: InsightsMetaKey, value: string): void

  /**
   * The facts of a session, in the order in which they happened. `since` leaves out earlier ones, but for those with
   * which later ones are compared.
   */
  readFacts(sessionId: string, since?: number): StoredSessionFact[]
  addFact(sessionId: string, fact: StoredSessionFact): void

  /** The turns of a session that count in another one, because that existed before. */
  findCopiedTurns(summary: SessionSummary): CopiedTurn[]
  /** Sessions that must be read anew, because another one turned out to have existed before them. */
  listOutdated(): string[]

  getCollectState(sessionId: string): CollectState | undefined
  setCollectState(sessionId: string, state: CollectState): void

  addActionFired(action: ActionFired, now: number): void
  /** Deletes everything that was collected. */
  clear(now: number): void
}

const collectedTables = [
  'sessions',
  'turns',
  'tool_calls',
  'blocks',
  'model_requests',
  'events',
  'subagent_runs',
  'session_facts',
  'tasks',
  'task_relations',
  'command_vocab_counts',
  'command_vocab',
  'deleted_names',
  'pr_events',
  'actions_fired',
  'limit_observations',
  'limit_events',
]

const lastPriced = (kind: SessionFactKind, cost: string) => `SELECT id FROM (SELECT id FROM session_facts
  WHERE session_id = ?1 AND kind = '${kind}' AND at < ?2 AND value ->> '${cost}' IS NOT NULL ORDER BY at DESC LIMIT 1)`

/** Selects the facts since a time, with two kinds of earlier ones: the first noted prompt, and the last costs. */
const factsSince = `SELECT id FROM session_facts WHERE session_id = ?1 AND at >= ?2
  UNION SELECT id FROM (SELECT id FROM session_facts WHERE session_id = ?1 AND kind = 'turn_start' ORDER BY at LIMIT 1)
  UNION ${lastPriced('status', '$.cost.amount')} UNION ${lastPriced('turn_end', '$.cost')}`

export function createInsightsStore(database: InsightsDatabase, onChange: InsightsChangeListener): InsightsStore {
  const setMeta = (key: InsightsMetaKey, value: string) =>
    void database.run('INSERT INTO meta (key, value) VALUES (?, ?) ON CONFLICT DO UPDATE SET value = excluded.value', [
      key,
      value,
    ])

  return {
    ...createSessionRowStore(database, onChange),
    ...createTaskRowStore(database, onChange),
    ...createVocabularyStore(database),
    ...createRetentionStore(database, onChange),
    ...createPauseStore(database),

    transaction: (write) => database.transaction(write),

    getMeta: (key) => database.get<{ value: string }>('SELECT value FROM meta WHERE key = ?', [key])?.value ?? null,
    setMeta,

    readFacts: (sessionId, since = -Infinity) =>
      database
        .all<{ kind: SessionFactKind; at: number; value: string }>(
          `SELECT kind, at, value FROM session_facts WHERE id IN (${factsSince}) ORDER BY at, id`,
          [sessionId, since],
        )
        .map(({ kind, at, value }) => ({ kind, at, value: parseJson(value) })),
    addFact: (sessionId, { kind, at, value }) =>
      void database.run(
        ...insertion('session_facts', { session_id: sessionId, kind, at, value: JSON.stringify(value) }),
      ),

    findCopiedTurns: (summary) => findCopiedTurns(database, summary),
    listOutdated: () =>
      database
        .all<{ id: string }>(
          `SELECT session_id AS id FROM collect_state LEFT JOIN sessions USING (session_id)
           WHERE fingerprint = '' ORDER BY created_at`,
        )
        .map(({ id }) => id),

    getCollectState(sessionId) {
      const row = database.get<Omit<CollectState, 'tail'> & { tail: string | null }>(
        'SELECT source, fingerprint, collected_at AS collectedAt, tail FROM collect_state WHERE session_id = ?',
        [sessionId],
      )
      return row && { ...row, tail: row.tail === null ? null : parseJson(row.tail) }
    },
    setCollectState: (sessionId, { source, fingerprint, collectedAt, tail }) =>
      void database.run(
        ...insertion(
          'collect_state',
          {
            session_id: sessionId,
            collected_at: collectedAt,
            source,
            fingerprint,
            tail: tail === null ? null : JSON.stringify(tail),
          },
          'INSERT OR REPLACE',
        ),
      ),

    addActionFired(action, now) {
      const { taskId, itemKind, surface, agentOrigin, adapterId = null, modelId = null, modeId = null } = action
      database.run(
        ...insertion('actions_fired', {
          at: now,
          task_id: taskId,
          item_kind: itemKind,
          action: action.action,
          surface,
          agent_origin: agentOrigin,
          adapter_id: adapterId,
          model_id: modelId,
          mode_id: modeId,
        }),
      )
      onChange({ kind: 'rows', from: now, to: now + 1, metrics: ['actions_fired'] })
    },
    clear(now) {
      database.transaction(() => {
        for (const table of collectedTables) database.run(`DELETE FROM ${table}`)
        setMeta('cleared_at', String(now))
      })
      onChange({ kind: 'rows' })
    },
  }
}
