import type { QuotaHold } from '#common/session/pending-prompts.ts'
import type { TableContext } from '../table-context.ts'

export interface QuotaHeldSession extends QuotaHold {
  sessionId: string
}

/** Sessions that hold prompts back until a usage limit resets. */
export interface QuotaHoldReads {
  /** One entry for each session, with the earliest reset that is known. */
  getQuotaHeldSessions(): QuotaHeldSession[]
  /** Sessions that hold back nothing but the prompt by which Orvane makes them continue. */
  listSessionsHeldOnlyByLimitContinue(): Set<string>
  /** The held prompt by which Orvane makes a session continue, by session id. */
  listHeldLimitContinues(): Map<string, Pick<QuotaHold, 'releaseAt'>>
}

export function createQuotaHoldReads({ db }: TableContext): QuotaHoldReads {
  // Beside an aggregate `min`, SQLite takes the other columns from the row that has the minimum.
  const selectHeld = db.prepare<{ sessionId: string; releaseAt: number | null; fromUsage: number | null }>(`
    SELECT session_id AS sessionId, min(quota_release_at) AS releaseAt, quota_from_usage AS fromUsage
    FROM session_pending_prompts WHERE quota_held = 1 GROUP BY session_id`)
  const selectHeldByContinue = db.prepare<{ sessionId: string }>(`
    SELECT session_id AS sessionId FROM session_pending_prompts WHERE quota_held = 1
    GROUP BY session_id HAVING min(coalesce(limit_continue, 0)) = 1`)
  const selectContinues = db.prepare<{ sessionId: string; releaseAt: number | null }>(`
    SELECT session_id AS sessionId, min(quota_release_at) AS releaseAt
    FROM session_pending_prompts WHERE quota_held = 1 AND limit_continue = 1 GROUP BY session_id`)

  return {
    getQuotaHeldSessions: () =>
      selectHeld.all().map(({ sessionId, releaseAt, fromUsage }) => ({
        sessionId,
        releaseAt,
        ...(fromUsage && { fromUsage: true }),
      })),
    listSessionsHeldOnlyByLimitContinue: () => new Set(selectHeldByContinue.all().map(({ sessionId }) => sessionId)),
    listHeldLimitContinues: () =>
      new Map(selectContinues.all().map(({ sessionId, releaseAt }) => [sessionId, { releaseAt }])),
  }
}
