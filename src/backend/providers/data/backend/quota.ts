import { AsyncLocalStorage } from 'node:async_hooks'

/** What an answer said about the host's rate limit. */
export interface QuotaObservation {
  /** The kind of requests that the limit is for, since a host may count several kinds separately. */
  resource: string
  remaining?: number
  limit?: number
  /** When the limit ends, in seconds since the epoch. */
  resetAt: number
}

/**
 * Why a read must wait. `spent`: no requests are left. `reserve`: the remaining ones are kept for what the person asks
 * for.
 */
export type QuotaDeferral = 'spent' | 'reserve'

/** Knows how many requests each connection has left. */
export interface RequestQuota {
  /** Counts the requests of `run` for this connection. */
  withScope<T>(connectionKey: string, run: () => T): T
  /** Takes an observation. Outside of a scope it is unknown whose request it was, and the observation is dropped. */
  observe: (observation: QuotaObservation) => void
  /** Whether and why the lists of issues and pull requests must wait. */
  deferral(connectionKey: string, force: boolean): QuotaDeferral | undefined
  /**
   * Whether the limit that ends at this time, in milliseconds since the epoch, is one that doesn't affect the lists.
   */
  sparesLists(connectionKey: string, endsAt: number): boolean
  clear(): void
}

/**
 * GitHub's limits for its REST API, which other programs may spend. Lists are read by GraphQL, which has a limit of its
 * own.
 */
const apartFromLists = new Set(['core', 'search'])
const reservedShare = 0.1
/**
 * The longest time for which a limit is believed. A connection that waits sends nothing by which a reset time from a
 * wrong clock could be corrected.
 */
const longestWindowSeconds = 3600
const sameEndMs = 60_000

export function createRequestQuota(): RequestQuota {
  const scope = new AsyncLocalStorage<string>()
  const observed = new Map<string, Map<string, QuotaObservation>>()

  function runningOf(connectionKey: string, isOfLists: boolean): QuotaObservation[] {
    const all = [...(observed.get(connectionKey)?.values() ?? [])]
    return all.filter(
      ({ resource, resetAt }) => resetAt * 1000 > Date.now() && apartFromLists.has(resource) !== isOfLists,
    )
  }
  const isSpent = ({ remaining }: QuotaObservation) => remaining === 0

  return {
    withScope: (connectionKey, run) => scope.run(connectionKey, run),
    observe: (observation) => {
      const connectionKey = scope.getStore()
      if (!connectionKey) return
      const resetAt = Math.min(observation.resetAt, Date.now() / 1000 + longestWindowSeconds)
      observed
        .getOrInsertComputed(connectionKey, () => new Map())
        .set(observation.resource, { ...observation, resetAt })
    },
    deferral(connectionKey, force) {
      const running = runningOf(connectionKey, true)
      if (running.some(isSpent)) return 'spent'
      const isLow = ({ remaining = Infinity, limit = 0 }: QuotaObservation) => remaining < limit * reservedShare
      return !force && running.some(isLow) ? 'reserve' : undefined
    },
    sparesLists: (connectionKey, endsAt) =>
      runningOf(connectionKey, false).some(
        (limit) => isSpent(limit) && Math.abs(limit.resetAt * 1000 - endsAt) < sameEndMs,
      ),
    clear: () => observed.clear(),
  }
}
