/*
 * Settles which version of an inbox page the query shows when answers and pushed events arrive out
 * of order. Pages from `read` and `event` pass through `#admit`, which compares sequence numbers
 * with what the page's record has already taken in, provider by provider. These numbers compare
 * only within one identity, the pair of back-end instance and generation, which `observeHealth`
 * and `read` can move on. `commit` then runs as the query's structural sharing and admits the
 * pages again, so a push that came between an answer and its storing isn't lost. A credential
 * change sets the loaded pages aside until an identity is known again.
 */
import { CancelledError, hashKey, replaceEqualDeep, type QueryClient } from '@tanstack/react-query'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { IssuePage } from '#common/providers/read-answers.ts'
import type { IssuePagePublication, TodoReadHealth } from '#common/providers/read-health.ts'
import { credentialOf, onCredentialChange } from '#ui/foundation/cache/credential.ts'
import { onQuerySuccess } from '#ui/foundation/cache/on-query-success.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import {
  cutPages,
  isPagedList,
  nextPageRequest,
  pageKeyOf,
  type PagedList,
  type PageRequest,
} from '../lists/paged-list.ts'
import { mergeIssuePage, type PublishedIssuePage } from './merge-issue-page.ts'

/**
 * The generation may be missing: `observeHealth` then keeps the known one for the same instance,
 * and takes -1, not yet known, for another.
 */
type HealthSnapshot = Pick<TodoReadHealth, 'instanceId'> & Partial<Pick<TodoReadHealth, 'generation'>>
type IssueList = PagedList<IssuePage>

interface PageRecord {
  request: PageRequest
  /** How many reads of the page are under way. */
  pending: number
  /** A read has answered, and the query has not stored it yet. */
  awaitingCommit: boolean
  value: IssuePage | undefined
  /** The newest publication of the whole page; -1 before the first. */
  envelopeSeq: number
  /** The newest publication that told of each provider. */
  floors: Map<ProviderId, number>
  /** What was pushed before it was known which back end counts. */
  provisional: PublishedIssuePage[]
}

/**
 * What `reset` sets aside. It is used at most once: the next established identity either takes the
 * pages back or lets them go.
 */
interface DetachedIdentity {
  instanceId: string
  generation: number
  pages: Map<string, PageRecord>
}

/**
 * Silent, so that an overtaken read doesn't surface as an error in the list.
 */
const silentCancellation = () => new CancelledError({ silent: true })
const isPublished = (page: IssuePage): page is PublishedIssuePage => page.publication !== undefined

/**
 * Decides which version of each page of the person's issues is the newest. They come as answers and as events, in any
 * order, some of them for single providers, and from a back end that may have started anew meanwhile.
 */
export class IssueInboxPageCache {
  readonly #client: QueryClient
  /**
   * Undefined instance or generation -1 means that the identity isn't known yet, and pushes are
   * held back in `provisional` meanwhile.
   */
  #instanceId: string | undefined
  #generation = -1
  /**
   * Compared by reference: each `reset` puts a new object here, which tells a read that it began
   * before the reset.
   */
  #epoch = {}
  #pages = new Map<string, PageRecord>()
  /**
   * Instances that were replaced. Ids are added and never taken out, so a late answer or health
   * snapshot of such a run can't bring it back.
   */
  readonly #retiredInstances = new Set<string>()
  #detachedIdentity: DetachedIdentity | undefined
  #disposed = false

  constructor(client: QueryClient, onDisposed: () => void) {
    this.#client = client
    // Health may be in the cache already, and the subscription below tells only of later reads.
    this.observeHealth(client.getQueryData(queryKeys.todoReadHealth()))
    const offOwner = onCredentialChange(client, () => this.reset())
    const offHealth = onQuerySuccess(client, queryKeys.todoReadHealth(), () =>
      this.observeHealth(client.getQueryData(queryKeys.todoReadHealth())),
    )
    const listHash = hashKey(queryKeys.allIssues())
    // Once the list leaves the query cache, this object is finished: it unsubscribes and has
    // itself taken out of `caches`, so that the next caller gets a new one.
    const offRemoval = client.getQueryCache().subscribe(({ type, query }) => {
      if (type !== 'removed' || query.queryHash !== listHash) return
      this.reset()
      this.#disposed = true
      for (const off of [offOwner, offHealth, offRemoval]) off()
      onDisposed()
    })
  }

  /** Answers the newest version of the page, which may be another than `fetch` has brought. */
  async read(request: PageRequest, fetch: () => Promise<IssuePage>): Promise<IssuePage> {
    // Taken before the wait, to be compared afterwards. If the epoch, the credential or the record
    // has changed by then, the answer belongs to a state that is gone.
    const [epoch, credential, list] = [this.#epoch, credentialOf(this.#client), this.#list()]
    const record = this.#page(request, pageOf(list, request))
    record.pending++
    try {
      const page = await fetch()
      const isOutdated =
        this.#disposed ||
        epoch !== this.#epoch ||
        credential !== credentialOf(this.#client) ||
        this.#pages.get(pageKeyOf(request)) !== record
      if (isOutdated) throw silentCancellation()
      // The order matters. The answer may be the first to tell the identity, without which
      // `#replay` does nothing. The pushes held back then go in before the answer, which `#admit`
      // weighs against them.
      if (page.publication) this.#identity(page.publication, true)
      this.#replay(record)
      const value = this.#admit(record, page, true)
      // Nothing was admitted and nothing was known, as when the answer comes from a retired
      // instance.
      if (!value) throw silentCancellation()
      // Protects the record from `#prune` and lets `event` still update it, until `commit` has
      // seen the page.
      record.awaitingCommit = true
      return value
    } finally {
      record.pending--
      // While the query is still fetching, clearing up is left to `commit`.
      const isFetching = this.#client.getQueryState(queryKeys.allIssues())?.fetchStatus === 'fetching'
      if (record.pending === 0 && !isFetching) this.#prune(list)
    }
  }

  /** What the query stores of its next data. */
  commit(previous: unknown, next: unknown): unknown {
    if (!isPagedList(next)) return replaceEqualDeep(previous, next)
    const list = next as IssueList
    // One page of another identity spoils the whole list, since pages of different runs mustn't
    // stand side by side. The previous list stays, if there is one.
    if (list.pages.some(({ publication }) => publication && !this.#identity(publication, false))) {
      return previous ?? next
    }
    const known = isPagedList(previous) ? (previous as IssueList) : undefined
    const pages = list.pages.map((page, index) => {
      const request = list.pageParams[index]
      if (!request) return page
      // If a push has overtaken the page since `read` returned it, `#admit` gives back the
      // record's newer value instead.
      const record = this.#page(request, pageOf(known, request))
      record.awaitingCommit = false
      return this.#admit(record, page, false) ?? page
    })
    // A new version of one page can lead elsewhere than before, so the pages after the break are
    // cut off.
    const cut = cutPages({ ...list, pages }, this.#consistentCount(pages, list.pageParams))
    this.#prune(cut)
    return replaceEqualDeep(previous, cut)
  }

  /** A page that some window has read, as the back end pushes it. */
  event(payload: IssuePage): void {
    if (!isPublished(payload) || payload.publication.superseded) return
    const { publication } = payload
    const list = this.#list()
    const key = pageKeyOf(publication.request)
    const index = list?.pageParams.findIndex((request) => pageKeyOf(request) === key) ?? -1
    const known = this.#pages.get(key)
    // A page that is neither in the list nor being read concerns nobody here. It will be read when
    // it is needed.
    if (index < 0 && !known?.pending && !known?.awaitingCommit) return
    const record = this.#page(publication.request, list?.pages[index])
    // Whether this push counts can't be told yet. `#replay` takes it up once the identity is
    // known.
    if (this.#instanceId === undefined || this.#generation < 0) {
      record.provisional.push(payload)
      return
    }
    if (!this.#identity(publication, false)) return
    const before = record.value
    const value = this.#admit(record, payload, false)
    // `#admit` returns the same object when the push brought nothing new, and then the query isn't
    // written to.
    if (value === before || !value) return
    if (!list && publication.request.page === 1 && value.issues.length > 0) {
      // The first read is still under way, held up by another host.
      this.#client.setQueryData<IssueList>(queryKeys.allIssues(), { pages: [value], pageParams: [publication.request] })
      return
    }
    if (!list || index < 0) return
    const pages = list.pages.with(index, value)
    const count = publication.coverage === 'provider' ? 1 : this.#consistentCount(pages, list.pageParams)
    this.#client.setQueryData<IssueList>(queryKeys.allIssues(), cutPages({ ...list, pages }, count))
  }

  /** Only this can tell that another run of the back end counts now. */
  observeHealth(snapshot: HealthSnapshot | undefined): void {
    if (!snapshot || this.#disposed || this.#retiredInstances.has(snapshot.instanceId)) return
    const { instanceId } = snapshot
    const generation = snapshot.generation ?? (instanceId === this.#instanceId ? this.#generation : -1)
    const detached = this.#detachedIdentity
    // A snapshot older than the identity set aside is a late one and must not replace it.
    if (detached?.instanceId === instanceId && detached.generation > generation) return
    // A lower generation of the same instance changes nothing. Another instance is accepted here
    // whatever its generation, unless it is retired.
    if (instanceId !== this.#instanceId || generation > this.#generation)
      this.#establishIdentity(instanceId, generation)
    // Also without a change of identity, as pushes may have been held back since.
    for (const record of this.#pages.values()) this.#replay(record)
  }

  /** Somebody else may have signed in. If nobody has, the same identity comes back, and its pages with it. */
  reset(): void {
    // A second reset before any identity is known leaves the earlier detached pages in place. Only
    // pages in the list are kept, because a record without one has nothing to show again.
    if (this.#instanceId !== undefined) {
      const loaded = new Set(this.#list()?.pageParams.map(pageKeyOf))
      const pages = new Map([...this.#pages].filter(([key]) => loaded.has(key)))
      this.#detachedIdentity = { instanceId: this.#instanceId, generation: this.#generation, pages }
    }
    this.#pages = new Map()
    this.#instanceId = undefined
    this.#generation = -1
    this.#epoch = {}
  }

  #list = (): IssueList | undefined => this.#client.getQueryData(queryKeys.allIssues())

  /**
   * Tells whether a stamp belongs to the current identity. With `mayEstablish` it can first fill
   * an unknown identity or raise the generation. From instance a, generation 2, a stamp a/3 moves
   * it on, while b/1 is refused until health names b.
   */
  #identity({ instanceId, generation }: IssuePagePublication, mayEstablish: boolean): boolean {
    const detached = this.#detachedIdentity
    if (this.#disposed || this.#retiredInstances.has(instanceId)) return false
    if (detached?.instanceId === instanceId && detached.generation > generation) return false
    const isNext = this.#instanceId === undefined || (this.#instanceId === instanceId && generation > this.#generation)
    if (mayEstablish && isNext) this.#establishIdentity(instanceId, generation)
    return this.#instanceId === instanceId && this.#generation === generation
  }

  /**
   * Moves to another identity: retires the instance that is left, empties the records, and
   * restores the detached pages if instance and generation are both the same as before.
   */
  #establishIdentity(instanceId: string, generation: number): void {
    if (this.#instanceId !== undefined) {
      if (this.#instanceId !== instanceId) this.#retiredInstances.add(this.#instanceId)
      this.#clearIdentityPages(instanceId, generation)
    }
    const detached = this.#detachedIdentity
    this.#detachedIdentity = undefined
    if (detached && detached.instanceId !== instanceId) this.#retiredInstances.add(detached.instanceId)
    if (detached?.instanceId === instanceId && detached.generation === generation) {
      for (const [key, { request, value, envelopeSeq, floors }] of detached.pages) {
        // A record made since the reset stays the same object, with its pending count and held
        // pushes. A read under way compares records by reference and would otherwise be discarded.
        const record = this.#pages.getOrInsertComputed(key, () => emptyRecord(request))
        Object.assign(record, { value, envelopeSeq, floors: new Map(floors) })
      }
    }
    this.#instanceId = instanceId
    this.#generation = generation
  }

  /**
   * Empties the records rather than removing them, since reads may be holding on to them. Pushes
   * of the new identity stay: going from a/-1 to a/1 keeps those stamped a/1 for `#replay`.
   */
  #clearIdentityPages(instanceId: string, generation: number): void {
    for (const record of this.#pages.values()) {
      record.value = undefined
      record.envelopeSeq = -1
      record.floors.clear()
      record.provisional = record.provisional.filter(
        ({ publication }) => publication.instanceId === instanceId && publication.generation === generation,
      )
    }
  }

  /**
   * The seed matters only for a new record. It makes the version in the list count as known, so an
   * older push can't replace it. A seed stamped with another identity is ignored.
   */
  #page(request: PageRequest, seed: IssuePage | undefined): PageRecord {
    const key = pageKeyOf(request)
    const known = this.#pages.get(key)
    if (known) return known
    const record = emptyRecord(request)
    const stamp = seed?.publication
    if (seed && (!stamp || this.#identity(stamp, false))) {
      record.value = seed
      if (stamp?.coverage === 'page') record.envelopeSeq = stamp.seq
      for (const id of stamp?.providerIds ?? []) record.floors.set(id, stamp!.seq)
    }
    this.#pages.set(key, record)
    return record
  }

  /**
   * Takes in what is newer and returns the record's value, changed or not.
   */
  #admit(record: PageRecord, page: IssuePage, mayEstablish: boolean): IssuePage | undefined {
    if (!isPublished(page)) {
      if (record.envelopeSeq < 0) record.value = page
      return record.value
    }
    const { publication } = page
    const { coverage, providerIds, seq, superseded } = publication
    if (superseded || !this.#identity(publication, mayEstablish)) return record.value
    // Each provider has its own floor. With github at 7 and gitlab at 4, a page numbered 6 is news
    // for gitlab but not for github. An equal number isn't news either, so admitting a page twice
    // does no harm.
    const fresh = new Set(providerIds.filter((id) => (record.floors.get(id) ?? -1) < seq))
    const isWhole = coverage === 'page' && seq > record.envelopeSeq
    if (!isWhole && fresh.size === 0) return record.value
    for (const id of fresh) record.floors.set(id, seq)
    record.value = mergeIssuePage(record.value, page, fresh, isWhole)
    record.envelopeSeq = Math.max(record.envelopeSeq, seq)
    return record.value
  }

  /**
   * Applies the held pushes by sequence number, whatever order they came in. Those of another
   * identity fall away in `#admit`.
   */
  #replay(record: PageRecord): void {
    if (this.#instanceId === undefined || this.#generation < 0) return
    const held = record.provisional.toSorted((a, b) => a.publication.seq - b.publication.seq)
    record.provisional = []
    for (const page of held) this.#admit(record, page, false)
  }

  /**
   * Drops records that are neither in the list, nor being read, nor waiting to be stored.
   */
  #prune(list: IssueList | undefined): void {
    const loaded = new Set(list?.pageParams.map(pageKeyOf))
    for (const [key, { pending, awaitingCommit }] of this.#pages) {
      if (!loaded.has(key) && pending === 0 && !awaitingCommit) this.#pages.delete(key)
    }
  }

  /** A page belongs to the run as long as the one before it leads there. */
  #consistentCount(pages: readonly IssuePage[], requests: readonly PageRequest[]): number {
    // With requests for pages 1, 2 and 3, if page 2 now says that nothing follows, index 2 is the
    // break and two pages remain. The first page has none before it to check.
    const broken = pages.findIndex((_, index) => {
      if (index === 0) return false
      const next = nextPageRequest(pages[index - 1]!)
      return !next || pageKeyOf(next) !== pageKeyOf(requests[index]!)
    })
    return broken < 0 ? pages.length : broken
  }
}

const emptyRecord = (request: PageRequest): PageRecord => ({
  request,
  pending: 0,
  awaitingCommit: false,
  value: undefined,
  envelopeSeq: -1,
  floors: new Map(),
  provisional: [],
})

/**
 * Without a match the index is -1, which reads as undefined.
 */
function pageOf(list: IssueList | undefined, request: PageRequest): IssuePage | undefined {
  const key = pageKeyOf(request)
  return list?.pages[list.pageParams.findIndex((each) => pageKeyOf(each) === key)]
}

/**
 * One for each query client, because `read`, `commit` and `event` must work on the same records.
 */
const caches = new WeakMap<QueryClient, IssueInboxPageCache>()

export const issueInboxPageCache = (queryClient: QueryClient): IssueInboxPageCache =>
  caches.getOrInsertComputed(queryClient, () => new IssueInboxPageCache(queryClient, () => caches.delete(queryClient)))
