/*
 * Answers for worktrees in two ways: a subscriber gets a live entry that stays up to date, and a
 * snapshot gets a single read, shared with others who ask at the same time. Finished reads of
 * unwatched worktrees are kept, so that the next read can skip work. When a watch begins it takes
 * that kept read as its seed, and from then on the entry holds the state for that path. Paths are
 * normalized first, since they are the key to all three maps.
 */
import { isCancellation, rejectOnAbort, throwIfCancelled } from '#common/async/cancellation.ts'
import { LruMap } from '#common/collections/lru-map.ts'
import type { WorktreeSummary } from '#common/git/worktree-summary.ts'
import type { MergeTargetsChange } from '#backend/git/cache/qm-config-state.ts'
import { normalizePath } from '#backend/git/paths.ts'
import { ReadSlots } from './read-slots.ts'
import { readSummary, type SummaryRead } from './summary-reader.ts'
import {
  WatchedSummary,
  type SummaryPacing,
  type SummarySubscription,
  type WatchedSummaryParts,
} from './watched-summary.ts'

export interface SummarySnapshot {
  summary: WorktreeSummary
  /**
   * When the status run behind `dirty` began. It can be much older than the snapshot, as an
   * unchanged index and head let the flag be carried over.
   */
  dirtyReadAt: number
}

/** One read of a worktree that nobody watches, shared by all who ask meanwhile. */
interface Flight {
  probeDirty: boolean
  /**
   * The read is aborted when this falls back to 0, so one caller who leaves does not cancel it for
   * the others.
   */
  callers: number
  abort: AbortController
  read: Promise<SummaryRead>
}

const unwatchedCacheSize = 256

/** Keeps one live summary for each worktree that somebody watches, and answers snapshots of the others. */
export class WorktreeSummaryService {
  readonly #parts: WatchedSummaryParts
  readonly #entries = new Map<string, WatchedSummary>()
  readonly #flights = new Map<string, Flight>()
  readonly #unwatched = new LruMap<string, SummaryRead>(unwatchedCacheSize)
  readonly #stopListening: () => void
  #disposed = false

  constructor(parts: Omit<WatchedSummaryParts, 'slots'>) {
    this.#parts = { ...parts, slots: new ReadSlots() }
    this.#stopListening = parts.provider.cache.onDidChangeMergeTargets((change) => this.onMergeTargetsChanged(change))
  }

  subscribe(worktreePath: string, pacing: SummaryPacing = {}): SummarySubscription {
    const key = normalizePath(worktreePath)
    const entry = this.#entries.getOrInsertComputed(key, () => {
      const seed = this.#unwatched.get(key)
      this.#unwatched.delete(key)
      // It goes on for its callers, but no longer fills the cache.
      this.#flights.delete(key)
      // By the time this entry ends, a newer one may stand under the same key, and that one must
      // stay.
      const made: WatchedSummary = new WatchedSummary(key, seed, this.#parts, () => {
        if (this.#entries.get(key) === made) this.#entries.delete(key)
      })
      return made
    })
    const subscription = entry.subscribe(pacing)
    if (this.#disposed) entry.dispose()
    return subscription
  }

  /** Without `probeDirty` the dirty flag is read again only when the index or the head changed. */
  async getUnwatchedSnapshot(
    worktreePath: string,
    probeDirty: boolean,
    signal?: AbortSignal,
  ): Promise<SummarySnapshot> {
    throwIfCancelled(signal)
    const key = normalizePath(worktreePath)
    if (probeDirty) {
      // A plain read may carry over an old dirty flag, so it is waited out, not joined.
      // `allSettled` keeps its failure from this caller, and the loop looks again because another
      // plain read may have started meanwhile.
      for (let flight = this.#flights.get(key); flight && !flight.probeDirty; flight = this.#flights.get(key)) {
        await rejectOnAbort(Promise.allSettled([flight.read]), signal)
      }
      const entry = this.#entries.get(key)
      if (entry) {
        entry.queue(['dirty'])
        return { summary: await entry.settled(signal), dirtyReadAt: entry.dirtyReadAt ?? Date.now() }
      }
    }

    const flight = this.#flights.getOrInsertComputed(key, () => this.#startFlight(key, probeDirty))
    flight.callers++
    try {
      const { summary, dirtyReadAt } = await rejectOnAbort(flight.read, signal)
      return { summary, dirtyReadAt }
    } finally {
      // The flight leaves the map before it is aborted, so that no newcomer joins a cancelled
      // read. After a finished read the abort changes nothing.
      if (--flight.callers === 0) {
        if (this.#flights.get(key) === flight) this.#flights.delete(key)
        flight.abort.abort()
      }
    }
  }

  /** An unwatched read needs no notice: its probe reads the stored targets. */
  onMergeTargetsChanged({ repoPath, refs }: MergeTargetsChange): void {
    const { cache } = this.#parts.provider
    for (const entry of this.#entries.values()) {
      // An entry without a value may be on any branch, so it counts as named.
      const isNamed = !refs || !entry.value || refs.has(entry.value.branch ?? '')
      // Worktrees of one repository share its merge targets, so the common path is compared and
      // not the worktree's own.
      if (isNamed && cache.getCommonPath(entry.key) === cache.getCommonPath(repoPath)) entry.queue(['verify'])
    }
  }

  dispose(): void {
    this.#disposed = true
    this.#stopListening()
    for (const { abort } of this.#flights.values()) abort.abort()
    for (const entry of this.#entries.values()) entry.dispose()
    this.#flights.clear()
    this.#unwatched.clear()
  }

  #startFlight(key: string, probeDirty: boolean): Flight {
    const abort = new AbortController()
    const fields = new Set([probeDirty ? 'dirty' : 'verify'] as const)
    // False once the flight was dropped or replaced, so a late result cannot overwrite newer
    // state. `flight` is assigned further down, but this runs only after the read settles.
    const land = () => this.#flights.get(key) === flight && this.#flights.delete(key)
    const read = readSummary(this.#parts.provider, key, this.#unwatched.get(key), fields, abort.signal).then(
      (result) => {
        if (land() && !this.#entries.has(key) && !this.#disposed) this.#unwatched.set(key, result)
        return result
      },
      (err: unknown) => {
        // After a real failure the next read starts from nothing. A cancelled one says nothing
        // about the kept values, so they stay.
        if (land() && !isCancellation(err)) this.#unwatched.delete(key)
        throw err
      },
    )
    const flight: Flight = { probeDirty, callers: 0, abort, read }
    return flight
  }
}
