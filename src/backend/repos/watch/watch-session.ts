/*
 * Gathers the changes of one worktree into two pending batches and hands each to its subscribers
 * when a debounce clock says so. A push adds to the batch and notes the change on the clock; the
 * flush takes the batch, begins a new one, and tells the owner before the subscribers. Repository
 * events can be narrowed for each subscriber to the refs it cares for. Without subscribers, pushes
 * are dropped.
 */
import { Emitter, type Subscribe } from '#backend/foundation/events/emitter.ts'
import type { RepositoryChange } from '#backend/git/cache/changes.ts'
import { DebounceClock } from './debounce-clock.ts'
import {
  narrowToRelevantRefs,
  RepositoryChangeBatch,
  type ChangeDetails,
  type RepositoryChangeEvent,
  type WorkingTreeChangeEvent,
} from './watch-events.ts'

export interface StreamTiming {
  delayMs: number
  maxWaitMs: number
}

export interface RepositorySubscription {
  onDidChange: Subscribe<RepositoryChangeEvent>
  dispose(): void
}

export interface WorkingTreeSubscription {
  onDidChangeWorkingTree: Subscribe<WorkingTreeChangeEvent>
  dispose(): void
}

interface StreamOptions<Event> {
  defaults: StreamTiming
  onFirstSubscriber(): void
  onLastSubscriber(): void
  /** Before the subscribers hear. */
  onDidFire(event: Event): void
}

/** Beyond it a burst is reported as incomplete: nobody does anything with so many paths one by one. */
const maxPendingPaths = 10_000

/** The subscribers of one debounced stream. The fastest of them sets the pace. */
class Stream<Event> {
  readonly clock: DebounceClock
  readonly #options: StreamOptions<Event>
  readonly #take: () => Event | undefined
  readonly #subscribers = new Set<StreamTiming & { emitter: Emitter<Event>; narrow(event: Event): Event | undefined }>()

  /** `take` hands the pending batch over, and begins a new one. */
  constructor(options: StreamOptions<Event>, take: () => Event | undefined) {
    this.#options = options
    this.#take = take
    // Worked out anew at each call, so it follows whoever is subscribed: with delays of 250 and
    // Infinity it gives 250, and with nobody left Infinity.
    const least = (name: keyof StreamTiming) => () => Math.min(...this.#subscribers.values().map((each) => each[name]))
    this.clock = new DebounceClock(least('delayMs'), least('maxWaitMs'), () => this.#flush())
  }

  get hasSubscribers(): boolean {
    return this.#subscribers.size > 0
  }

  subscribe(timing: Partial<StreamTiming>, narrow = (event: Event): Event | undefined => event) {
    const { defaults } = this.#options
    const { delayMs = defaults.delayMs, maxWaitMs = defaults.maxWaitMs } = timing
    const subscriber = { delayMs, maxWaitMs, narrow, emitter: new Emitter<Event>() }
    this.#subscribers.add(subscriber)
    // The subscriber is already in the set here, so changes that the callback causes at once are
    // not dropped.
    if (this.#subscribers.size === 1) this.#options.onFirstSubscriber()
    // Changes may be pending at the pace of slower subscribers; a faster one must not have to wait
    // for that.
    this.clock.rearmIfEarlier()
    const dispose = () => {
      // `delete` is false on a second call, so the stream is not stopped twice.
      if (this.#subscribers.delete(subscriber) && !this.hasSubscribers) this.#stop()
    }
    return { event: subscriber.emitter.event, dispose }
  }

  dispose(): void {
    if (!this.hasSubscribers) return
    this.#subscribers.clear()
    this.#stop()
  }

  #stop() {
    this.clock.cancel()
    // The result is thrown away on purpose: a later first subscriber must not get changes from
    // before its time.
    this.#take()
    this.#options.onLastSubscriber()
  }

  #flush() {
    // Taken before anybody is told, so that what a listener pushes in response lands in the next
    // batch.
    const event = this.#take()
    if (!event) return
    this.#options.onDidFire(event)
    // A copy, so that subscribers who join during the delivery are not told of this event. The
    // check below skips those whom an earlier listener has disposed.
    for (const subscriber of Array.from(this.#subscribers)) {
      const seen = this.#subscribers.has(subscriber) && subscriber.narrow(event)
      if (seen) subscriber.emitter.fire(seen)
    }
  }
}

/**
 * What a disposed session gives out: subscribing still works, but starts no watcher and never
 * fires.
 */
const inert = { event: () => () => {}, dispose() {} }

/** The two debounced streams of one watched worktree: its git state, and its working tree. */
export class RepositoryWatchSession {
  readonly repoPath: string
  readonly #repository: Stream<RepositoryChangeEvent>
  readonly #workingTree: Stream<WorkingTreeChangeEvent>
  #batch = new RepositoryChangeBatch()
  #paths = new Set<string>()
  #incomplete = false
  #disposed = false

  constructor(
    repoPath: string,
    repository: StreamOptions<RepositoryChangeEvent>,
    workingTree: StreamOptions<WorkingTreeChangeEvent>,
  ) {
    this.repoPath = repoPath
    this.#repository = new Stream(repository, () => {
      const batch = this.#batch
      this.#batch = new RepositoryChangeBatch()
      return batch.changes.size > 0 ? batch.toEvent(repoPath) : undefined
    })
    this.#workingTree = new Stream(workingTree, () => {
      const event = { repoPath, paths: this.#paths, incomplete: this.#incomplete }
      this.#paths = new Set()
      this.#incomplete = false
      return event.paths.size > 0 || event.incomplete ? event : undefined
    })
  }

  /** With an infinite delay and maximum wait, a subscriber keeps the stream alive without setting its pace. */
  subscribe(
    options: Partial<StreamTiming> & { relevantRefs?: () => Iterable<string> | undefined } = {},
  ): RepositorySubscription {
    const narrow = (event: RepositoryChangeEvent) => {
      // Asked again for every event, since the relevant refs may change during a subscription.
      // Without an answer the event is passed on whole.
      const refs = options.relevantRefs?.()
      return refs ? narrowToRelevantRefs(event, refs) : event
    }
    const { event, dispose } = this.#disposed ? inert : this.#repository.subscribe(options, narrow)
    return { onDidChange: event, dispose }
  }

  subscribeToWorkingTree(options: Partial<StreamTiming> = {}): WorkingTreeSubscription {
    const { event, dispose } = this.#disposed ? inert : this.#workingTree.subscribe(options)
    return { onDidChangeWorkingTree: event, dispose }
  }

  /** Without details, anything of these kinds may have changed. */
  pushRepoChanges(kinds: readonly RepositoryChange[], details: ChangeDetails = {}): void {
    if (!this.#repository.hasSubscribers) return
    this.#batch.add(kinds, details)
    this.#repository.clock.note()
  }

  pushWorkingTreeChanges(paths: Iterable<string>, incomplete = false): void {
    if (!this.#workingTree.hasSubscribers) return
    // Stays set until the batch is taken: later exact paths do not make up for an unknown one.
    this.#incomplete ||= incomplete
    for (const path of paths) {
      // With 10,000 paths held, the next one is not added but marks the batch incomplete, even if
      // it is a repeat.
      if (this.#paths.size < maxPendingPaths) this.#paths.add(path)
      else this.#incomplete = true
    }
    this.#workingTree.clock.note()
  }

  /** Changes gather, and nothing is delivered until `resume`. */
  suspend(): void {
    for (const { clock } of [this.#repository, this.#workingTree]) clock.suspend()
  }

  resume(delayMs?: number): void {
    for (const { clock } of [this.#repository, this.#workingTree]) clock.resume(delayMs)
  }

  dispose(): void {
    // Set first, so that a callback run by the disposal cannot subscribe anew.
    this.#disposed = true
    this.#repository.dispose()
    this.#workingTree.dispose()
  }
}
