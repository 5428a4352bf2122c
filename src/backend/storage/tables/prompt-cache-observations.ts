import type { TableContext } from '../table-context.ts'

/** Names an agent and its account. Null is the agent's default account, not any account. */
export interface PromptCacheKey {
  adapterId: string
  accountId: string | null
}

export interface PromptCacheObservation {
  requestId: string
  /** Milliseconds since the previous request. */
  gapMs: number
  /** Whether the agent's service still had the prompt cached. */
  hit: boolean
  /** Milliseconds. */
  at: number
}

/** Observations of how long agents' services keep a prompt cached. */
export interface PromptCacheObservationStore {
  /** Stores observations and answers how many are new. */
  recordPromptCacheObservations(key: PromptCacheKey, observations: PromptCacheObservation[]): number
  /** The observations, the newest first. */
  listPromptCacheSamples(key: PromptCacheKey): Pick<PromptCacheObservation, 'gapMs' | 'hit'>[]
  deletePromptCacheObservationsForAccount(accountId: string): number
}

const observationsPerKey = 500

export function createPromptCacheObservationStore({ db, transaction }: TableContext): PromptCacheObservationStore {
  const insert = db.prepare(`
    INSERT INTO prompt_cache_observations (adapter_id, account_id, request_id, gap_ms, hit, observed_at)
    VALUES (?, ?, ?, ?, ?, ?) ON CONFLICT DO NOTHING`)
  const keepNewest = db.prepare(`
    DELETE FROM prompt_cache_observations WHERE id IN (
      SELECT id FROM prompt_cache_observations WHERE adapter_id = ? AND account_id IS ?
      ORDER BY observed_at DESC, id DESC LIMIT -1 OFFSET ${observationsPerKey})`)
  const select = db.prepare<{ gapMs: number; hit: number }>(`
    SELECT gap_ms AS gapMs, hit FROM prompt_cache_observations WHERE adapter_id = ? AND account_id IS ?
    ORDER BY observed_at DESC, id DESC`)
  const deleteForAccount = db.prepare('DELETE FROM prompt_cache_observations WHERE account_id = ?')

  return {
    recordPromptCacheObservations({ adapterId, accountId }, observations) {
      if (observations.length === 0) return 0
      return transaction(() => {
        const inserted = observations.reduce(
          (count, { requestId, gapMs, hit, at }) =>
            count + insert.run(adapterId, accountId, requestId, gapMs, hit ? 1 : 0, at).changes,
          0,
        )
        keepNewest.run(adapterId, accountId)
        return inserted
      })
    },
    listPromptCacheSamples: ({ adapterId, accountId }) =>
      select.all(adapterId, accountId).map(({ gapMs, hit }) => ({ gapMs, hit: hit === 1 })),
    deletePromptCacheObservationsForAccount: (accountId) => deleteForAccount.run(accountId).changes,
  }
}
