/*
 * Keeps the list of closed pull requests behind the read cache and announces when it changes. A
 * read hands the cache a sweep, which asks the backend, and an accept step, which stores the
 * snapshot and compares its signatures with the previous ones. The last snapshot is shared: sweeps
 * carry rows over from it, and outdating or resetting the list trims or drops it.
 */
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { CodedError } from '#common/server/coded-error.ts'
import type { ProviderBackend } from '../backend/provider-backend.ts'
import { rowsOf, withRows, type PullRequestSnapshot } from '../backend/pull-request-snapshot.ts'
import type { ReadTiming } from '../backend/timing.ts'
import { asCarried } from '../records/row-kinds.ts'
import { lifetimes, type ReadCache } from './read-cache.ts'
import { carryUnread, toEarlierList } from './snapshot-merges.ts'
import { signSnapshot, type SnapshotSignatures } from './snapshot-signatures.ts'

class StaleRevalidationError extends CodedError {
  override name = 'StaleRevalidationError'

  constructor(message: string) {
    super('stale_revalidation', message, { kind: 'unavailable' })
  }
}

const key = 'pull-requests:complete:closed'
const holdOffMs = 300_000

/** Keeps the person's closed and merged pull requests. */
export function createClosedSnapshot({
  backend,
  cache,
  events,
  timing,
}: {
  backend: Pick<ProviderBackend, 'sweepClosedPullRequests'>
  cache: ReadCache
  events: BackendEventEmitter
  timing: ReadTiming
}) {
  /** The last accepted snapshot. Once an open row has disappeared, only its merged rows are left. */
  let last: PullRequestSnapshot | undefined
  let signatures: SnapshotSignatures | undefined
  let refusedAt = -Infinity
  // Goes up with each reset. A sweep that began before the reset may not set or clear the hold-off
  // of the state that follows it.
  let generation = 0

  async function sweep(force: boolean): Promise<PullRequestSnapshot> {
    // After a failed sweep, unforced ones fail for five minutes without asking the backend. Only
    // `forceSync` gets past this; `forceRefresh` doesn't. The throw lies outside the try block, so
    // it doesn't prolong the hold-off.
    if (!force && Date.now() - refusedAt < holdOffMs) {
      throw new StaleRevalidationError('complete closed PR fetch refused recently; holding off the next sweep')
    }
    const startedIn = generation
    try {
      const swept = await backend.sweepClosedPullRequests(force)
      if (startedIn === generation) refusedAt = -Infinity
      return carryUnread(swept, last && toEarlierList(last))
    } catch (err) {
      if (startedIn === generation) refusedAt = Date.now()
      throw err
    }
  }

  // After a reset there are no previous signatures, so the next snapshot is announced even when
  // its rows are the same. A change in the evidence alone emits just the correlations event.
  function accept(snapshot: PullRequestSnapshot): void {
    const previous = signatures
    last = snapshot
    signatures = signSnapshot(snapshot, previous)
    if (signatures.signature !== previous?.signature)
      events.emit('closed-pull-requests-changed', { warnings: snapshot.warnings })
    else if (signatures.evidenceSignature !== previous.evidenceSignature)
      events.emit('provider-correlations-changed', {})
  }

  return {
    read: ({ forceSync = false, forceRefresh = false } = {}) =>
      timing.timed('listAllClosedPullRequestsComplete', { path: forceSync ? 'force-sync' : 'default' }, () =>
        cache.read(
          { key, operation: 'pull request snapshot', lifetime: lifetimes.closedPullRequests, forceRefresh },
          () => sweep(forceSync),
          accept,
        ),
      ),
    peek: () => last,
    /**
     * To be called when a pull request was closed or merged. Those that had been merged before stay, whatever the next
     * sweep finds.
     */
    outdate: (): void => {
      // Rows that were closed without a merge are dropped, since such a pull request can be opened
      // again. With no merged rows left, nothing is carried into the next sweep.
      const merged = last ? rowsOf(last).filter(({ pullRequest }) => pullRequest.merged) : []
      last = last && merged.length > 0 ? withRows(last, [], merged.map(asCarried)) : undefined
      cache.invalidate(key)
    },
    reset: ({ keepsList }: { keepsList: boolean }): void => {
      generation++
      refusedAt = -Infinity
      signatures = undefined
      if (!keepsList) last = undefined
    },
  }
}
