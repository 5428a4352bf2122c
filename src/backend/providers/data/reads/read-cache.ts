import { AuthSupersededError } from '#backend/account/auth-service.ts'
import {
  createCredentialScopedCache,
  type CredentialScopedCache,
} from '#backend/foundation/flags/credential-scoped-cache.ts'
import type { ListAnswer } from '#common/providers/read-answers.ts'

/** How long a whole answer and one with a gap are served before the hosts are asked again. */
export const lifetimes = {
  openPullRequests: { wholeMs: 60_000, partialMs: 20_000 },
  closedPullRequests: { wholeMs: 600_000, partialMs: 60_000 },
  repositoryLists: { wholeMs: 120_000, partialMs: 30_000 },
  listings: { wholeMs: 900_000, partialMs: 20_000 },
  /** Calls at the same time share one read, and nothing is kept. */
  none: { wholeMs: 0, partialMs: 0 },
}

type Lifetime = typeof lifetimes.none

const mostAttempts = 3

/** The provider service's answers, each valid for the account that it was read with. */
export function createReadCache(tenure: () => number) {
  const cache = createCredentialScopedCache<string, unknown>(tenure)
  let isClosed = false
  const typed = <Answer>() => cache as CredentialScopedCache<string, Answer>

  /** Reads again when a change overtook the read. Under another account it would be somebody else's answer, so then it fails. */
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
    /** At the shutdown: nothing that is still under way is stored, or read again. */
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
