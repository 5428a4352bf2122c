import { AsyncLocalStorage } from 'node:async_hooks'

/** What a host's answer said of its rate limit. */
export interface QuotaObservation {
  /** A host counts several kinds of requests apart. */
  resource: string
  remaining?: number
  limit?: number
  /** Seconds since the epoch. */
  resetAt: number
}

/** `reserve`: what is left is kept for what the person asks for. */
export type QuotaDeferral = 'spent' | 'reserve'

/** How many requests each connection has left. */
export interface RequestQuota {
  /** The requests of `run` count for this connection. */
  withScope<T>(connectionKey: string, run: () => T): T
  /** Outside a scope nobody knows whose request it was, and the observation is dropped. */
  observe: (observation: QuotaObservation) => void
  /** Whether the lists of issues and pull requests have to wait. */
  deferral(connectionKey: string, force: boolean): QuotaDeferral | undefined
  /** Whether a limit that ends then, in milliseconds since the epoch, is one that the lists don't count for. */
  sparesLists(connectionKey: string, endsAt: number): boolean
  clear(): void
}

/** GitHub's REST API, which other programs use up. Its lists are read by GraphQL, with a limit of their own. */
const apartFromLists = new Set(['core', 'search'])
const reservedShare = 0.1
/** A spent connection sends nothing that could correct a reset time from a wrong clock. */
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
