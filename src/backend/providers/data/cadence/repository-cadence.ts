import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { ChunkIterator } from '#common/collections/iterators.ts'
import type { ProviderWarning } from '#common/providers/coverage/provider-warnings.ts'
import { failureKindOf } from '#common/providers/coverage/read-failures.ts'
import { targetKey, type ConnectionTarget, type TargetOutcome } from '../backend/read-targets.ts'
import { repositoryKey, type TrackedRepository } from '../backend/repo-connections.ts'
import { distinctWarnings, errorWarning } from '../records/warnings.ts'

export interface DatedItem {
  url: string
  updatedDate?: Date
}

export interface RepositoryRead<Item> {
  items: Item[]
  warnings: ProviderWarning[]
  outcome: TargetOutcome
}

export interface CadenceResult<Item> extends RepositoryRead<Item> {
  /** Rows from repositories that were not read this time. They are not among `items`. */
  carried: Item[]
  /** How many repositories are due and wait for their turn. */
  pending: number
}

export interface CadenceRequest<Item> {
  force: boolean
  listRepos(): Promise<readonly TrackedRepository[]>
  readRepository(repository: TrackedRepository): Promise<RepositoryRead<Item>>
  /** Whether reads must wait because of the connection's rate limit. */
  mustWait(): boolean
}

interface RepositoryState<Item> {
  readAt: number
  hasChanged: boolean
  items: Item[]
  /** How many reads in a row were incomplete. */
  gaps: number
  /** The warnings of the last read, which are shown until the next one. */
  warnings: ProviderWarning[]
}

const activityWindowMs = 7 * 86_400_000
const activeIntervalMs = 5 * 60_000
const quietIntervalMs = 30 * 60_000
const largestBackOff = 8
const repositoriesPerRead = 24
const repositoriesAtOnce = 4

const signatureOf = (items: readonly DatedItem[]) =>
  items
    .map(({ url, updatedDate }) => `${url} ${updatedDate?.getTime() ?? ''}`)
    .sort()
    .join('\n')

/** How overdue a repository is: the time since its last read, divided by its interval; 0 when it isn't due. */
function overdueRatio(state: RepositoryState<DatedItem> | undefined, now: number): number {
  if (!state || now < state.readAt) return Number.MAX_VALUE
  const isActive =
    state.hasChanged || state.items.some(({ updatedDate }) => now - (updatedDate?.getTime() ?? 0) <= activityWindowMs)
  const interval =
    (isActive ? activeIntervalMs : quietIntervalMs) * Math.min(2 ** Math.max(state.gaps - 1, 0), largestBackOff)
  const elapsed = now - state.readAt
  // Callers come on a timer of the same period, and would otherwise miss every other turn by a moment.
  return elapsed + Math.min(30_000, interval / 10) >= interval ? elapsed / interval : 0
}

/** Reads the open items of many repositories one after the other, each only when it is due. */
export function createRepositoryReadCadence<Item extends DatedItem>({
  kind,
  lane,
  log,
}: {
  kind: 'pr' | 'issue'
  lane: string
  log: ScopedLogger
}) {
  type States = Map<string, RepositoryState<Item>>
  type Finished = { signature: string; force: boolean; result: CadenceResult<Item> }
  /**
   * What is known of each connection's repositories. A read that outlives a reset writes into an old record, which
   * nobody reads any more.
   */
  const connections = new Map<string, { states: States; inFlight?: Promise<Finished> }>()

  async function readDue(
    states: States,
    repos: readonly TrackedRepository[],
    request: CadenceRequest<Item>,
  ): Promise<CadenceResult<Item>> {
    const keys = new Set(repos.map(repositoryKey))
    for (const key of states.keys()) if (!keys.has(key)) states.delete(key)
    const due = repos
      .map((repository) => ({ repository, ratio: overdueRatio(states.get(repositoryKey(repository)), Date.now()) }))
      .filter(({ ratio }) => request.force || ratio > 0)
      .sort((a, b) => b.ratio - a.ratio)
    const items: Item[] = []
    const outcomes: TargetOutcome[] = []
    let isRefused = false
    for (const some of new ChunkIterator(due.slice(0, repositoriesPerRead), repositoriesAtOnce)) {
      if (isRefused || request.mustWait()) break
      await Promise.all(
        some.map(async ({ repository }) => {
          const { items: found, warnings, outcome } = await request.readRepository(repository)
          const before = states.get(repositoryKey(repository))
          const unseen =
            outcome === 'ok' ? [] : (before?.items ?? []).filter((old) => !found.some(({ url }) => url === old.url))
          const all = [...found, ...unseen]
          const hasChanged = before !== undefined && signatureOf(before.items) !== signatureOf(all)
          const gaps = outcome === 'ok' ? 0 : (before?.gaps ?? 0) + 1
          states.set(repositoryKey(repository), { readAt: Date.now(), hasChanged, items: all, gaps, warnings })
          items.push(...found)
          outcomes.push(outcome)
          isRefused ||= failureKindOf(warnings) === 'auth' || failureKindOf(warnings) === 'rate-limit'
        }),
      )
    }
    const fresh = new Set(items)
    const known = [...states.values()]
    const hasFailed =
      outcomes.length > 0 && outcomes.every((outcome) => outcome === 'failed') && known.every(({ gaps }) => gaps > 0)
    return {
      items,
      carried: known.flatMap((state) => state.items).filter((item) => !fresh.has(item)),
      warnings: distinctWarnings(...known.map(({ warnings }) => warnings)),
      outcome: hasFailed ? 'failed' : known.some(({ gaps }) => gaps > 0) ? 'incomplete' : 'ok',
      pending: due.length - outcomes.length,
    }
  }

  const kept = (target: ConnectionTarget): Item[] =>
    [...(connections.get(targetKey(target))?.states.values() ?? [])].flatMap(({ items }) => items)

  return {
    kept,
    /** Whether the last read of at least one of its repositories was complete. */
    hasWholeRead: (target: ConnectionTarget): boolean =>
      [...(connections.get(targetKey(target))?.states.values() ?? [])].some(({ gaps }) => gaps === 0),
    async read(target: ConnectionTarget, request: CadenceRequest<Item>): Promise<CadenceResult<Item>> {
      const key = targetKey(target)
      const connection = connections.getOrInsertComputed(key, () => ({ states: new Map() }))
      const replaced = connection.inFlight
      const run = async (): Promise<Finished> => {
        const [repos, before] = await Promise.all([request.listRepos(), replaced?.catch(() => undefined)])
        const signature = repos.map(repositoryKey).sort().join('\n')
        if (before?.signature === signature && (before.force || !request.force)) return before
        return { signature, force: request.force, result: await readDue(connection.states, repos, request) }
      }
      const reading = (connection.inFlight = run())
      const incomplete = { items: [], carried: [], warnings: [], outcome: 'incomplete' as const, pending: 0 }
      try {
        const { result } = await reading
        return connections.get(key) === connection ? result : incomplete
      } catch (err) {
        log.warn(`repo ${kind} cadence failed`, { lane, providerId: target.providerId, err })
        return { ...incomplete, carried: kept(target), warnings: [errorWarning(target, err)] }
      } finally {
        if (connection.inFlight === reading) connection.inFlight = undefined
      }
    },
    reset: (): void => connections.clear(),
  }
}
