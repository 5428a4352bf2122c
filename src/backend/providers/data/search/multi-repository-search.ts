/*
 * Reads the open items of a connection's repositories and remembers them for times when the host
 * can't be asked. Where the host can search, repositories are first counted, then divided by how
 * busy they are, and then searched page by page; if the search is refused, the read falls back to
 * the cadence, which goes through them one by one. Either way the answer is finally cut to the
 * wanted time window. Counts and the items last listed are shared between reads, per connection.
 * An answer keeps fresh items in `items` and remembered ones in `carried`.
 */
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { ProviderWarning } from '#common/providers/coverage/provider-warnings.ts'
import type { RepositoryListOutcome } from '#common/providers/read-answers.ts'
import { busyRepositoryCap, type RecentListOptions } from '#common/providers/recent-list-options.ts'
import type { IntegrationService } from '#backend/providers/integrations/frame/integration-service.ts'
import type { RequestQuota } from '../backend/quota.ts'
import { scopeOf, targetKey } from '../backend/read-targets.ts'
import {
  repositoryKey,
  repositoryName,
  toRepositoryInput,
  type ConnectionGroup,
  type TrackedRepository,
} from '../backend/repo-connections.ts'
import { createRepositoryReadCadence, type CadenceResult, type DatedItem } from '../cadence/repository-cadence.ts'
import { errorWarning, toProviderWarnings } from '../records/warnings.ts'
import type { RepositoryKind } from './repository-kinds.ts'

export type ConnectionAnswer<Item> = CadenceResult<Item> & Pick<RepositoryListOutcome, 'skippedRepos' | 'cappedRepos'>

/**
 * `clean` and `truncated` are searches that came to an end, the latter with something left out.
 * `stopped` means that the quota interrupted it, `failed` that the host or the read did, and
 * `unsupported` that the search can't be used at all. Items found before an interruption are still
 * included.
 */
interface SearchStep<Item> {
  status: 'clean' | 'truncated' | 'stopped' | 'unsupported' | 'failed'
  items: Item[]
  warnings: ProviderWarning[]
}

interface Memory<Item> {
  /**
   * A count of null records that the host answered without a number. It is kept like a number, so
   * the repository isn't counted anew on each read.
   */
  counts: Map<string, { count: number | null; readAt: number }>
  /** The items of the shared search under the empty key, and those of each capped repository under its own key. */
  kept: Map<string, Item[]>
}

interface Reading {
  manager: IntegrationService
  group: ConnectionGroup
  params: RecentListOptions
  force: boolean
}

const searchRowCap = 1000
/**
 * Serves only to limit the number of pages: with 1000 rows, 1000 / 25 + 1 allows 41.
 */
const searchMinPageSize = 25
const countLifetimeMs = 6 * 3_600_000

export const toListed = ({ providerId }: ConnectionGroup, repository: TrackedRepository) => ({
  providerId,
  key: repositoryKey(repository),
  repo: repositoryName(repository),
})

/**
 * The start moves with the clock, so each call gives a slightly later one.
 */
const windowStartOf = ({ updatedWithinDays }: RecentListOptions) => Date.now() - updatedWithinDays * 86_400_000

/**
 * Lists the open items of all repositories of one connection: with one search where the host has such, otherwise one
 * repository after the other.
 */
export function createMultiRepositorySearch<Item extends DatedItem>(
  kind: RepositoryKind<Item>,
  { quota, log }: { quota: RequestQuota; log: ScopedLogger },
) {
  const { lane } = kind
  const cadence = createRepositoryReadCadence<Item>({ kind: kind.kind, lane, log })
  /**
   * What is known of each connection. A read that outlives a reset writes into an old record, which nobody reads any
   * more.
   */
  const memories = new Map<string, Memory<Item>>()
  const memoryOf = (group: ConnectionGroup) =>
    memories.getOrInsertComputed(targetKey(group), () => ({ counts: new Map(), kept: new Map() }))
  // The quota is asked anew each time, because requests made in the meantime can use it up.
  const mustWait = ({ group, force }: Reading) => quota.deferral(targetKey(group), force) !== undefined

  async function countRepositories(reading: Reading, { counts }: Memory<Item>): Promise<void> {
    const { manager, group } = reading
    // A repository that was never counted has the time -Infinity and is therefore due. Others are
    // due again after six hours.
    const uncounted = group.repos.filter(
      (repository) => Date.now() - (counts.get(repositoryKey(repository))?.readAt ?? -Infinity) >= countLifetimeMs,
    )
    if (uncounted.length === 0 || mustWait(reading)) return
    try {
      const scopes = uncounted.map((repository) => ({
        key: repositoryKey(repository),
        repos: [toRepositoryInput(repository)],
      }))
      const { items, fetchFailed } = await kind.countOpen(manager, scopeOf(group), scopes)
      // After a partly failed fetch a missing count isn't recorded, so the next read asks again.
      // Without a failure it is stored as null.
      for (const { key, count = null } of items)
        if (count !== null || !fetchFailed) counts.set(key, { count, readAt: Date.now() })
    } catch (err) {
      log.warn(`repo ${kind.kind} count failed`, { providerId: group.providerId, err })
    }
  }

  /**
   * Separates busy repositories from the others. They are left out, unless the person asked for them by name: then
   * their newest items are listed.
   */
  function divide(group: ConnectionGroup, { includeRepos }: RecentListOptions, { counts }: Memory<Item>) {
    // An unknown count is taken as 0, which puts the repository into the shared search. A failed
    // or deferred count thus never hides a repository.
    const openCountOf = (repository: TrackedRepository) => counts.get(repositoryKey(repository))?.count ?? 0
    const {
      shared = [],
      capped = [],
      skipped = [],
    } = Object.groupBy(group.repos, (repository) =>
      openCountOf(repository) <= kind.expensiveCount
        ? 'shared'
        : includeRepos.includes(repositoryKey(repository))
          ? 'capped'
          : 'skipped',
    )
    const describe = (repository: TrackedRepository) => ({
      ...toListed(group, repository),
      openCount: openCountOf(repository),
    })
    // The empty key stands for the shared search. `readBySearch` recognizes a capped search by its
    // key not being empty, and the items are remembered under the same keys.
    const searches = [
      { key: '', repos: shared },
      ...capped.map((repository) => ({ key: repositoryKey(repository), repos: [repository] })),
    ]
    // Groups without repositories are removed, so that no search is sent without a repository to
    // limit it.
    return {
      searches: searches.filter(({ repos }) => repos.length > 0),
      skippedRepos: skipped.map(describe),
      cappedRepos: capped.map((repository) => ({ ...describe(repository), listed: busyRepositoryCap })),
    }
  }

  // Reads pages until the list ends, a cap is reached or something interrupts it. Errors don't
  // leave this method; they become the status `failed` with a warning.
  async function search(
    reading: Reading,
    repositories: TrackedRepository[],
    isCapped: boolean,
  ): Promise<SearchStep<Item>> {
    const { manager, group, params } = reading
    const { providerId } = group
    const cap = isCapped ? busyRepositoryCap : searchRowCap
    // Only the day is kept, so the search reaches back to midnight UTC. A window that starts at
    // 15:00 brings up to 15 hours too much, which `withinWindow` removes where the provider tells
    // changes.
    const updatedAfter = new Date(windowStartOf(params)).toISOString().slice(0, 10)
    const found: Omit<SearchStep<Item>, 'status'> = { items: [], warnings: [] }
    const end = (status: SearchStep<Item>['status']) => ({ ...found, status })
    let cursor: string | undefined
    let isTruncated = false
    try {
      for (let page = 1; ; page++) {
        // Reaching the cap is the aim for a capped repository, so that counts as `clean` unless
        // something was omitted. For the shared search it means that rows may be missing.
        if (found.items.length >= cap) return end(isCapped && !isTruncated ? 'clean' : 'truncated')
        // Ends a search whose pages are nearly empty, since the row cap alone might not be reached
        // for a long time. At 1000 rows, page 42 is no longer read.
        if (page > Math.ceil(cap / searchMinPageSize) + 1) return end('truncated')
        if (mustWait(reading)) {
          log.info(`repo ${kind.kind} read deferred to quota`, { lane, providerId, unread: repositories.length })
          return end('stopped')
        }
        const read = await kind.searchPage(
          manager,
          { ...scopeOf(group), repos: repositories.map(toRepositoryInput), page, cursor },
          updatedAfter,
        )
        // Takes only what still fits: with 980 found and a cap of 1000, a page of 50 adds 20.
        found.items.push(...read.items.slice(0, cap - found.items.length))
        found.warnings.push(...toProviderWarnings(read.warnings))
        // Comes before the test for failures, which would otherwise report this warning as
        // `failed` and prevent the change to the other way of reading.
        if (read.warnings.some((warning) => warning.kind === 'unsupported')) return end('unsupported')
        // A warning with an omission says what was left out of a page that is otherwise usable.
        // One without it means that the page failed, and so does `fetchFailed` when no omission
        // explains it.
        const omissions = read.warnings.filter(({ omission }) => omission).length
        if (
          read.requestFailed ||
          read.unexpectedGap ||
          omissions < read.warnings.length ||
          (read.fetchFailed && omissions === 0)
        )
          return end('failed')
        // Once set it stays set, so an omission on page 1 still marks the result when the last
        // page is complete.
        isTruncated ||= omissions > 0 || read.page.truncated === true
        if (!read.hasMore) return end(isTruncated ? 'truncated' : 'clean')
        cursor = read.cursor
      }
    } catch (err) {
      log.warn(`repo ${kind.kind} search failed`, { providerId, err })
      found.warnings.push(errorWarning(group, err))
      return end('failed')
    }
  }

  function stoppedPartway({ providerId, connectionId: tokenId }: ConnectionGroup, searched: number): ProviderWarning {
    const items = kind.kind === 'pr' ? 'pull requests' : 'issues'
    const message = `The search of ${searched} repositories stopped partway; the open ${items} on its later pages were left unread.`
    return {
      providerId,
      tokenId,
      message,
      kind: 'other',
      isAuth: false,
      omission: { kind: 'pagination-incomplete', recovery: 'none' },
    }
  }

  /** Reads with the host's search; undefined when the provider refuses it. */
  async function readBySearch(reading: Reading): Promise<ConnectionAnswer<Item> | undefined> {
    const memory = memoryOf(reading.group)
    await countRepositories(reading, memory)
    // Has to follow the counting, because the division uses the counts just stored.
    const { searches, ...left } = divide(reading.group, reading.params, memory)
    const answer: ConnectionAnswer<Item> = { items: [], carried: [], warnings: [], outcome: 'ok', pending: 0, ...left }
    let failures = 0
    for (const { key, repos } of searches) {
      const { status, items, warnings } = await search(reading, repos, key !== '')
      // Gives up the whole answer, including what earlier searches found, so that the fallback
      // doesn't list items twice.
      if (status === 'unsupported') return undefined
      const hasEnded = status === 'clean' || status === 'truncated'
      // Read before the new items are stored, as it decides whether a partial result is worth
      // taking.
      const before = memory.kept.get(key)
      answer.warnings.push(...warnings)
      if (status !== 'clean') answer.outcome = 'incomplete'
      // An interrupted search doesn't replace a remembered list. With 100 items remembered and 40
      // found before the stop, the 100 are carried and the 40 dropped; with nothing remembered,
      // the 40 are listed and stored, with a warning about the rest. An empty remembered list
      // counts as remembered.
      if (hasEnded || (!before && items.length > 0)) {
        if (!hasEnded) answer.warnings.push(stoppedPartway(reading.group, repos.length))
        answer.items.push(...items)
        memory.kept.set(key, items)
      } else {
        answer.carried.push(...(before ?? []))
        // A search stopped by the quota isn't a failure, nor is one whose partial items were taken
        // above.
        if (status === 'failed') failures++
      }
    }
    // The read has failed only if all searches did. The test for more than 0 matters when there
    // were no searches, where 0 would equal 0.
    return failures > 0 && failures === searches.length ? { ...answer, outcome: 'failed' } : answer
  }

  async function readByCadence(reading: Reading): Promise<ConnectionAnswer<Item>> {
    const { manager, group, force } = reading
    const result = await cadence.read(group, {
      force,
      listRepos: async () => group.repos,
      readRepository: (repository) => kind.readChunk(manager, group, [toRepositoryInput(repository)]),
      mustWait: () => mustWait(reading),
    })
    // As long as older items can be shown, a failed read is only incomplete.
    const outcome = result.outcome === 'failed' && result.carried.length > 0 ? 'incomplete' : result.outcome
    return { ...result, outcome, skippedRepos: [], cappedRepos: [] }
  }

  function withinWindow(
    { group, params }: Pick<Reading, 'group' | 'params'>,
    answer: ConnectionAnswer<Item>,
  ): ConnectionAnswer<Item> {
    if (!kind.tellsChanges(group.providerId)) return answer
    const start = windowStartOf(params)
    // Items without a date stay. The negated comparison also keeps those with an invalid date,
    // whose time is NaN and for which `<` is false.
    const isRecent = ({ updatedDate }: Item) => !updatedDate || !(updatedDate.getTime() < start)
    return { ...answer, items: answer.items.filter(isRecent), carried: answer.carried.filter(isRecent) }
  }

  return {
    async read(reading: Reading): Promise<ConnectionAnswer<Item>> {
      // Undefined stands both for a provider without a search and for a search that was refused;
      // either leads to the cadence.
      const searched = kind.searches(reading.group.providerId) ? await readBySearch(reading) : undefined
      return withinWindow(reading, searched ?? (await readByCadence(reading)))
    },
    /** The items of the last read, for a connection that is held back. */
    kept(group: ConnectionGroup, params: RecentListOptions): ConnectionAnswer<Item> {
      const memory = memoryOf(group)
      const { searches, ...left } = divide(group, params, memory)
      // Nothing is requested here. What both ways of reading remember is joined, since either may
      // have served this connection.
      const carried = [...searches.flatMap(({ key }) => memory.kept.get(key) ?? []), ...cadence.kept(group)]
      return withinWindow(
        { group, params },
        { items: [], carried, warnings: [], outcome: 'incomplete', pending: 0, ...left },
      )
    },
    reset: (): void => {
      // The cadence has its own memory, so both have to be emptied together, or `kept` would still
      // return old items.
      memories.clear()
      cadence.reset()
    },
  }
}
