/*
 * Keeps the list of open pull requests current and serves it in pages. A sweep asks the hosts,
 * rows it couldn't read are carried over from the earlier list, and accepting the result updates
 * the shared state, tells the neighbours, emits events and writes the store. While no sweep has
 * been accepted, a page can come from the sweep's progress or from the stored list. Merges of
 * partial answers and tracked changes go through the same accept step, so they have the same
 * effects as a sweep.
 */
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { waitWithTimeout } from '#common/async/cancellation.ts'
import type { ProviderWarning } from '#common/providers/coverage/provider-warnings.ts'
import {
  isUnattributedFailure,
  namedProvidersOf,
  normalizeReadCoverage,
} from '#common/providers/coverage/read-coverage.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { PullRequestPage } from '#common/providers/read-answers.ts'
import type { ProviderBackend } from '../backend/provider-backend.ts'
import { emptySnapshot, rowsOf, withRows, type PullRequestSnapshot } from '../backend/pull-request-snapshot.ts'
import type { TrackedUpdate } from '../backend/pull-request-sweeps.ts'
import type { ConnectionTarget } from '../backend/read-targets.ts'
import type { ReadTiming } from '../backend/timing.ts'
import { completeWithDeferredProviders, createPullRequestListPacer } from '../cadence/list-pacer.ts'
import { createObservedPullRequestWarnings } from '../cadence/observed-warnings.ts'
import type { CredentialScopedStore } from '../records/credential-store.ts'
import { parseOpenSnapshot, writeOpenSnapshot } from '../records/stored-snapshots.ts'
import { lifetimes, type ReadCache } from './read-cache.ts'
import {
  carryUnread,
  mergeRows,
  rowsStillServed,
  toEarlierList,
  withoutProviders,
  type EarlierList,
} from './snapshot-merges.ts'
import { findLostRow, signSnapshot, type SnapshotSignatures } from './snapshot-signatures.ts'

export interface OpenSnapshotOptions {
  backend: Pick<ProviderBackend, 'sweepPullRequests' | 'listPullRequestsForProviders'>
  cache: ReadCache
  store: CredentialScopedStore
  events: BackendEventEmitter
  timing: ReadTiming
  log: ScopedLogger
  listTargets: () => Promise<ConnectionTarget[]>
  onLostRow: () => void
  onAccepted: (snapshot: PullRequestSnapshot) => void
  onWarnings: (warnings: ProviderWarning[]) => void
}

const key = 'pull-requests:complete:open'
const storedKey = 'open-pull-requests'
const rowsPerPage = 30
const retryPageBound = 10
const settleIntervalMs = 30_000

/** How long the first list after a start waits for the hosts. Afterwards the stored list of the last run is shown. */
const seedWaitMs = 1500

/** Keeps every open pull request that concerns the person. */
export function createOpenSnapshot({ backend, cache, store, events, timing, log, ...neighbours }: OpenSnapshotOptions) {
  const entries = cache.typed<PullRequestSnapshot>()
  const pacer = createPullRequestListPacer()
  const warnings = createObservedPullRequestWarnings(neighbours.onWarnings)
  /**
   * The last accepted snapshot. It outlives the cache's entry, because the next one may have to take over some of its
   * rows.
   */
  let last: PullRequestSnapshot | undefined
  let signatures: SnapshotSignatures | undefined
  // The display signature of the list that was last written, so that an unchanged list isn't
  // written again.
  let storedForm: string | undefined
  // Undefined means that the store hasn't been read yet. An object without a list means that there
  // is nothing to take from it, or that an accepted snapshot has replaced it.
  let seed: { list: EarlierList | undefined } | undefined
  let settledAt = -Infinity
  /** What the running sweep has found so far, while a slow host delays it. */
  let progress = Promise.withResolvers<PullRequestSnapshot>()
  let hasProgress = false

  // Only a promise that was already resolved is replaced. A pending one must stay, because readers
  // may be waiting for it.
  function dropProgress(): void {
    if (hasProgress) progress = Promise.withResolvers()
    hasProgress = false
  }

  function showProgress(soFar: PullRequestSnapshot): void {
    const snapshot = carryUnread(last ? completeWithDeferredProviders(soFar, last) : soFar, earlierList())
    // No rows would read as "you have no pull requests".
    if (rowsOf(snapshot).length === 0) return
    // A promise resolves once, so later progress needs a new one. On the first progress this does
    // nothing, and the readers already waiting get the snapshot.
    dropProgress()
    hasProgress = true
    progress.resolve(snapshot)
    announce()
  }

  function earlierList(): EarlierList | undefined {
    if (last) return toEarlierList(last)
    const stored = seed ? undefined : parseOpenSnapshot(store.read(storedKey), Date.now())
    seed ??= { list: stored && { rows: stored.pullRequests, connectionIds: stored.connectionIds } }
    return seed.list
  }

  async function sweep(force: boolean, readsPaced: boolean): Promise<PullRequestSnapshot> {
    // `readsPaced` lifts the pacing only; the backend is still told `force` alone. So a caller can
    // have paced providers read without forcing the sweep itself.
    const pacing = pacer.beginOpenRead(last, force || readsPaced)
    try {
      const swept = await backend.sweepPullRequests(force, pacing.isDue, showProgress)
      // A stale sweep is returned untouched, without completing the pacing or carrying rows over.
      return swept.stale ? swept : carryUnread(pacing.complete(swept), earlierList())
    } finally {
      pacing.finish()
    }
  }

  const announce = () => void events.emit('pull-requests-changed', { warnings: last?.warnings ?? [] })

  function accept(snapshot: PullRequestSnapshot): void {
    const previous = signatures
    const next = (signatures = signSnapshot(snapshot, previous))
    // Must be read before the progress is dropped, which clears the flag.
    const isAwaited = hasProgress
    dropProgress()
    last = snapshot
    seed = { list: undefined }
    neighbours.onAccepted(snapshot)
    // Without previous signatures, as after a start or a reset, no row can count as lost.
    const identity = previous && findLostRow(previous, next)
    if (identity) {
      log.debug('open PR list lost a row; dropping the closed snapshot', {
        identity,
        providers: next.identitiesByProvider.size,
      })
      neighbours.onLostRow()
    }
    const looksOther =
      next.displaySignature !== previous?.displaySignature || next.warningsSignature !== previous.warningsSignature
    // After progress was shown, the final list is announced even if it looks like the previous
    // one, because pages may still show the interim rows.
    if (looksOther || isAwaited) announce()
    if (next.signature !== previous?.signature || next.evidenceSignature !== previous.evidenceSignature)
      events.emit('provider-correlations-changed', {})
    if (next.displaySignature === storedForm) return
    const { rows, connectionIds } = toEarlierList(snapshot)
    store.capture().write(storedKey, writeOpenSnapshot(rows, { ...snapshot, connectionIds }, Date.now()))
    storedForm = next.displaySignature
  }

  function read({
    forceSync = false,
    forceRefresh = false,
    readPacedProviders = false,
  } = {}): Promise<PullRequestSnapshot> {
    // Taken again in `load`, so that the warnings are recorded against the start of the sweep and
    // not against the earlier call.
    let warningRead = warnings.beginRead()
    const load = () => {
      warningRead = warnings.beginRead()
      return sweep(forceSync, readPacedProviders)
    }
    return timing.timed('listAllPullRequestsComplete', { path: forceSync ? 'force-sync' : 'default' }, () =>
      cache.read(
        { key, operation: 'pull request snapshot', lifetime: lifetimes.openPullRequests, forceRefresh },
        load,
        (snapshot) => {
          warnings.recordFull(warningRead, snapshot.warnings)
          accept(snapshot)
        },
      ),
    )
  }

  /** Answers the stored list until a sweep is accepted. That sweep is announced, so that pages are updated. */
  async function readOrSeed(): Promise<PullRequestSnapshot> {
    // Progress may win over the full read, so a slow host doesn't hold back the rows that others
    // have given.
    const reading = Promise.race([read(), progress.promise])
    const stored = last ? undefined : earlierList()
    if (!stored) return reading
    const captured = store.capture()
    const swept = await waitWithTimeout(reading, seedWaitMs)
    if (swept) return swept
    const targets = await neighbours.listTargets()
    // Two waits have passed since the stored list was taken. A sweep may have been accepted, the
    // credentials may have changed or a reset may have dropped the list; then the stored rows must
    // not be shown.
    if (last || !captured.isCurrent() || seed?.list !== stored) return reading
    const rows = rowsStillServed(stored, targets).map(({ row }) => row)
    // No stored rows, as after the first connection, would read as "you have no pull requests".
    return rows.length === 0 ? reading : withRows({ ...emptySnapshot, targets }, [], rows)
  }

  function replace(merge: (snapshot: PullRequestSnapshot) => PullRequestSnapshot): boolean {
    const entry = entries.peek(key)
    if (!entry) return false
    const merged = merge(entry.data)
    // The entry keeps its old fetch time, so a merge doesn't make the rows that weren't read again
    // count as fresh.
    entries.seed(key, merged, entry.fetchedAt)
    accept(merged)
    return true
  }

  /**
   * Adds the answers for single providers to the cached snapshot. Answers whether the caller should read the whole list
   * again.
   */
  function mergePartialPrPositivesIntoCompleteCache(
    partials: ReadonlyMap<ProviderId, PullRequestSnapshot | undefined>,
    { settle = false } = {},
  ): boolean {
    const isWhole = (answer: PullRequestSnapshot | undefined) =>
      answer !== undefined && !answer.fetchFailed && !answer.hasMore
    // A whole answer replaces its provider's rows, while an incomplete one only adds to them. If
    // `github` is whole and `bitbucket` has failed, the old rows of `github` go and those of
    // `bitbucket` stay.
    const { whole = [], unsettled = [] } = Object.groupBy(partials.keys(), (id) =>
      isWhole(partials.get(id)) ? 'whole' : 'unsettled',
    )
    pacer.expire(unsettled)
    const rows = [...partials.values()].flatMap((answer) => (answer ? rowsOf(answer) : []))
    const hasMerged = replace((snapshot) => mergeRows(withoutProviders(snapshot, new Set(whole)), rows, []))
    // Unsettled providers ask for a whole read at most once in 30 seconds, unless `settle` is set.
    // The first time passes, because `settledAt` starts at -Infinity.
    if (!hasMerged || unsettled.length === 0 || !(settle || Date.now() - settledAt >= settleIntervalMs)) return false
    settledAt = Date.now()
    return true
  }

  return {
    read,
    announce,
    warnings,
    expire: pacer.expire,

    async readPage(page: number): Promise<PullRequestPage> {
      const snapshot = await readOrSeed()
      const { pullRequests: open, carriedPullRequests: carried, stale } = snapshot
      // Carried rows follow the open ones as if both were one list. With 40 open rows, page 2
      // covers 30 to 60: the last 10 open rows, then carried rows 0 to 20.
      const [from, to] = [(page - 1) * rowsPerPage, page * rowsPerPage]
      return {
        pullRequests: [
          ...open.slice(from, to),
          ...carried.slice(Math.max(from - open.length, 0), Math.max(to - open.length, 0)),
        ],
        warnings: snapshot.warnings,
        page: { currentPage: page, itemsPerPage: rowsPerPage },
        hasMore: to < open.length + carried.length,
        fetchFailed: false,
        ...normalizeReadCoverage(snapshot),
        ...(stale && { stale }),
      }
    },

    /** Answers the cached snapshot without asking any host. */
    peek: (): { fresh: boolean; result: PullRequestSnapshot } | undefined => {
      const entry = entries.peek(key)
      const { wholeMs, partialMs } = lifetimes.openPullRequests
      return (
        entry && {
          fresh: Date.now() - entry.fetchedAt < (entry.data.fetchFailed ? partialMs : wholeMs),
          result: entry.data,
        }
      )
    },

    mergeTrackedPullRequests({ changed, pullRequests, removedUrls }: TrackedUpdate): void {
      // A cached snapshot with a failed read is left as it is. With nothing cached, `replace` does
      // nothing.
      if (changed && !entries.peek(key)?.data.fetchFailed)
        replace((snapshot) => mergeRows(snapshot, pullRequests, removedUrls))
    },

    /** Reads again only those providers that the last sweep could not read completely. */
    async retryFailed(): Promise<void> {
      const snapshot = entries.peek(key)?.data
      // Without a snapshot, or with a failure that can't be put down to a provider, there is no
      // telling whom to ask again, so the whole list is read.
      if (!snapshot || isUnattributedFailure(snapshot)) {
        await read({ forceRefresh: true })
        return
      }
      const warningRead = warnings.beginRead()
      const readOne = async (id: ProviderId) => {
        const answer = await backend.listPullRequestsForProviders({
          providerIds: [id],
          page: retryPageBound,
          forceSync: true,
          forceRepoReads: true,
        })
        // A stale answer counts as none: it adds no rows, and its provider stays unsettled.
        return [id, answer.stale ? undefined : answer] as const
      }
      const partials = new Map(await Promise.all(namedProvidersOf(snapshot).map(readOne)))
      // A sweep, a write or a reset has overtaken the retry.
      if (partials.size === 0 || entries.peek(key)?.data !== snapshot) return
      const mustSettle = mergePartialPrPositivesIntoCompleteCache(partials)
      // The merge has already updated `last`, so these are the warnings of the merged snapshot.
      // They are recorded under the read begun before the hosts were asked, and the partial ones
      // under a newer read.
      warnings.recordFull(warningRead, last?.warnings ?? [])
      warnings.recordPartial(warnings.beginRead(), partials)
      // A provider that failed again doesn't cause a whole read by itself; one of the answers must
      // have more rows than the retry fetched.
      if (mustSettle && [...partials.values()].some((answer) => answer?.hasMore)) await read({ forceRefresh: true })
    },

    invalidate(): void {
      // Otherwise the next page read could be answered at once with progress from before the
      // invalidation.
      dropProgress()
      cache.invalidate(key)
    },

    /**
     * Begins anew. The next snapshot is announced even if nothing has changed. Rows of a removed connection are never
     * taken over.
     */
    reset: ({ isSameAccount }: { isSameAccount: boolean }): void => {
      signatures = undefined
      dropProgress()
      // For the same account the last snapshot stays, so its rows can still be carried over. For
      // another one the seed is cleared too, which makes the next use read the store again.
      if (isSameAccount) return
      last = seed = storedForm = undefined
      pacer.resetPacing()
      warnings.clear()
    },
  }
}
