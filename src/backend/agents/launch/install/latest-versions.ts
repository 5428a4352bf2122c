/*
 * Remembers the latest version of each agent program together with the time of the last look, and
 * fetches it again when that is too old. `refresh` picks the adapters that are due, shares a fetch
 * that is already running for the same one, and tells whether a version changed; `peek` reads the
 * memory without fetching.
 */
import type { AgentAdapter, AgentAdapterId } from '#backend/agents/adapters/agent-adapter.ts'
import type { VersionLookup } from '#backend/agents/adapters/members/install.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'

/** The newest version of each agent program, as far as it is known. */
export interface LatestVersions {
  peek: (adapterId: AgentAdapterId) => string | null
  /** Reads the versions again. True when one has changed. */
  refresh: (adapters: readonly AgentAdapter[], options?: { force?: boolean }) => Promise<boolean>
  dispose: () => void
}

/**
 * A known version is kept for six hours. An unknown one is looked for again after fifteen minutes.
 */
const freshForMs = 6 * 3_600_000
const unknownFreshForMs = 15 * 60_000

export function createLatestVersions({
  lookupFor,
  logger,
  now = Date.now,
}: {
  lookupFor: (adapterId: AgentAdapterId, signal: AbortSignal) => VersionLookup
  logger: ScopedLogger
  now?: () => number
}): LatestVersions {
  const entries = new Map<AgentAdapterId, { version: string | null; at: number }>()
  const running = new Map<AgentAdapterId, Promise<boolean>>()
  const disposed = new AbortController()
  const peek = (adapterId: AgentAdapterId) => entries.get(adapterId)?.version ?? null

  function isFresh({ id }: AgentAdapter): boolean {
    const entry = entries.get(id)
    return entry !== undefined && now() - entry.at < (entry.version === null ? unknownFreshForMs : freshForMs)
  }

  async function fetchOne({ id, fetchLatestVersion }: AgentAdapter): Promise<boolean> {
    const before = peek(id)
    let version = before
    try {
      // An answer of null keeps the earlier version, just as an error does.
      version = (await fetchLatestVersion!(lookupFor(id, disposed.signal))) ?? before
    } catch (err) {
      logger.debug('latest version not fetched', { adapterId: id, err })
    }
    // Also stored after a failure, so that the next refresh doesn't ask again at once.
    entries.set(id, { version, at: now() })
    return version !== before && !disposed.signal.aborted
  }

  return {
    peek,
    async refresh(adapters, { force = false } = {}) {
      // `force` overrides the age only; a fetch that is still running is joined and not started
      // twice.
      const due = adapters.filter((adapter) => adapter.fetchLatestVersion && (force || !isFresh(adapter)))
      const fetches = due.map((adapter) =>
        running.getOrInsertComputed(adapter.id, (id) => fetchOne(adapter).finally(() => running.delete(id))),
      )
      return (await Promise.all(fetches)).includes(true)
    },
    dispose: () => disposed.abort(),
  }
}
