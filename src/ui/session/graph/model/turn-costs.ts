/** What a session had used up when it was last looked at. */
export interface UsageSample {
  /** Tokens. */
  used: number
  cost: number
  /** The turn that was running then. */
  turnId: string | null
}

export interface TurnCostEntry {
  tokens: number
  cost: number
  currency: string | null
}

export interface SessionUsage {
  id: string
  usage?: { size: number; used: number; cost?: { amount: number; currency: string } }
}

const mostTurns = 2000
const keptTurns = 1500

/**
 * Adds what was used since the last sample to the costs of the turn that ran then. A session's first sample only sets
 * the starting point.
 */
export function accumulateTurnCosts(
  sessions: readonly SessionUsage[],
  currentTurns: ReadonlyMap<string, string>,
  samples: Map<string, UsageSample>,
  costs: Map<string, TurnCostEntry>,
): void {
  for (const { id, usage } of sessions) {
    if (!usage || usage.size <= 0) continue
    const amount = usage.cost?.amount ?? 0
    const before = samples.get(id)
    if (before?.turnId) {
      const tokens = Math.max(0, usage.used - before.used)
      const cost = Math.max(0, amount - before.cost)
      if (tokens > 0 || cost > 0) {
        const entry = costs.get(before.turnId) ?? { tokens: 0, cost: 0, currency: null }
        costs.set(before.turnId, {
          tokens: entry.tokens + tokens,
          cost: entry.cost + cost,
          currency: entry.currency ?? usage.cost?.currency ?? null,
        })
      }
    }
    samples.set(id, { used: usage.used, cost: amount, turnId: currentTurns.get(id) ?? before?.turnId ?? null })
  }
  const present = new Set(sessions.map(({ id }) => id))
  for (const id of samples.keys()) if (!present.has(id)) samples.delete(id)
  if (costs.size <= mostTurns) return
  for (const turnId of [...costs.keys()].slice(0, costs.size - keptTurns)) costs.delete(turnId)
}
