import { AuthSupersededError } from '#backend/account/auth-service.ts'
import {
  createCredentialScopedCache,
  type CredentialScopedCache,
} from '#backend/foundation/flags/credential-scoped-cache.ts'
import type { ListAnswer } from '#common/providers/read-answers.ts'

/** How long complete answers and answers with a gap are cached. */
export const lifetimes = {
  openPullRequests: { wholeMs: 60_000, partialMs: 20_000 },
  closedPullRequests: { wholeMs: 600_000, partialMs: 60_000 },
  repositoryLists: { wholeMs: 120_000, partialMs: 30_000 },
  listings: { wholeMs: 900_000, partialMs: 20_000 },
  /** Nothing is cached, but calls at the same time share one read. */
  none: { wholeMs: 0, partialMs: 0 },
}

type Lifetime = typeof lifetimes.none

const mostAttempts = 3

/** Caches the answers of the provider service. Each is valid only for the account with which it was read. */
export function createReadCache(tenure: () => number) {
  const cache = createCredentialScopedCache<string, unknown>(tenure)
  let isClosed = false
  const typed = <Answer>() => cache as CredentialScopedCache<string, Answer>

  /**
   * Runs a read, and repeats it when a change has overtaken it. When the account has changed it fails, because the
   * answer would be somebody else's.
   */
  async function current<Answer extends ListAnswer>(operation: string, read: () => Promise<Answer>): Promise<Answer> {
    const startedIn = tenure()
    for (let attempt = 1; ; attempt++) {
      const answer = await read()
      if (tenure() !== startedIn) throw new AuthSupersededError(operation)
      if (!answer.stale || attempt === mostAttempts || isClosed) return answer
    }
  }

  return {
    current,
    typed,
    invalidate: cache.invalidate,
    invalidatePrefix: cache.invalidatePrefix,
    invalidateAll: cache.invalidateAll,
    /** Ends the cache at the shutdown: no running read is stored or repeated. */
    close(): void {
      isClosed = true
      cache.invalidateAll()
    },
    read<Answer extends ListAnswer>(
      {
        key,
        operation,
        lifetime,
        forceRefresh,
      }: { key: string; operation: string; lifetime: Lifetime; forceRefresh?: boolean },
      load: () => Promise<Answer>,
      onFresh?: (answer: Answer) => void,
    ): Promise<Answer> {
      const shouldStore = ({ stale }: Answer) => !stale && !isClosed && lifetime.wholeMs > 0
      const partial = { test: ({ fetchFailed }: Answer) => fetchFailed === true, lifetimeMs: lifetime.partialMs }
      return current(operation, () =>
        typed<Answer>().get(key, lifetime.wholeMs, load, onFresh, { forceRefresh, shouldStore, partial }),
      )
    },
  }
}

export type ReadCache = ReturnType<typeof createReadCache>
