/*
 * Writes readings of usage limits and events about them to the insights database. Equal readings
 * in a row share one row whose last-seen time moves on, while events are always added. Without a
 * database nothing is written, and errors end as warnings in the log.
 */
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { InsightsDatabase } from '#backend/storage/insights/database/insights-database.ts'

interface OfAccount {
  agent: string
  accountId: string | null
  /** Milliseconds. */
  at: number
}

/** The history of usage limits, for the insights. Never fails. */
export interface LimitObservationStore {
  /**
   * `usedPct` is stored as a whole number, and a null `resetAt` means that no reset time is known.
   */
  observe(observation: OfAccount & { window: string; usedPct: number; resetAt: number | null; source: string }): void
  event(
    event: OfAccount & {
      kind: string
      toAccountId?: string | null
      sessionId?: string
      promptId?: string
      reason?: string
    },
  ): void
}

/** Reset times are rounded to this: services tell the same reset a few seconds apart. */
const resetStepMs = 60_000

export function createLimitObservationStore(
  openDatabase: () => InsightsDatabase | undefined,
  logger: ScopedLogger,
): LimitObservationStore {
  return {
    observe({ agent, accountId, window, usedPct, resetAt, source, at }) {
      const used = Math.round(usedPct)
      // For example, 119,000 and 123,000 both become 120,000, so they count as the same reset.
      const reset = resetAt === null ? null : Math.round(resetAt / resetStepMs) * resetStepMs
      // Opening the database is inside the `try` as well, so a failure there can't reach the
      // caller either.
      try {
        const database = openDatabase()
        // `IS` also matches a null account, which `=` never does in SQL.
        const newest = database?.get<{ id: number; used_pct: number; reset_at: number | null }>(
          `SELECT id, used_pct, reset_at FROM limit_observations WHERE agent = ? AND account_id IS ? AND window_kind = ?
           ORDER BY last_seen_at DESC, id DESC LIMIT 1`,
          [agent, accountId, window],
        )
        // Only the newest row is compared: readings of 40, 40, 41 and 40 percent make three rows.
        // With no row yet, the comparison fails and the first one is inserted.
        if (newest?.used_pct === used && newest.reset_at === reset) {
          // `max` keeps a report that arrives late from moving the time back.
          database?.run('UPDATE limit_observations SET last_seen_at = max(last_seen_at, ?) WHERE id = ?', [
            Math.round(at),
            newest.id,
          ])
        } else {
          database?.run(
            `INSERT INTO limit_observations (agent, account_id, window_kind, used_pct, reset_at, source, first_seen_at, last_seen_at)
             VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
            [agent, accountId, window, used, reset, source, Math.round(at), Math.round(at)],
          )
        }
      } catch (err) {
        logger.warn('insights limit observation not recorded', { agent, err })
      }
    },
    // The optional fields default to null, so that each placeholder has a value to bind.
    event({ kind, agent, accountId, toAccountId = null, sessionId = null, promptId = null, reason = null, at }) {
      try {
        openDatabase()?.run(
          `INSERT INTO limit_events (kind, agent, account_id, to_account_id, session_id, prompt_id, reason, at)
           VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
          [kind, agent, accountId, toAccountId, sessionId, promptId, reason, at],
        )
      } catch (err) {
        logger.warn('insights limit event not recorded', { kind, err })
      }
    },
  }
}
