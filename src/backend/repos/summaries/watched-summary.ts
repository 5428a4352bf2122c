import { CancellationError, isCancellation, rejectOnAbort, toError } from '#common/async/cancellation.ts'
import type { WorktreeSummary } from '#common/git/worktree-summary.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { Emitter, type Subscribe } from '#backend/foundation/events/emitter.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { sleep } from '#backend/foundation/processes/sleep.ts'
import { failureLevel } from '#backend/git/process/failure-level.ts'
import { commonGitDirOf } from '#backend/git/process/git-dir-files.ts'
import type { CliGitProvider } from '#backend/git/providers/cli-git-provider.ts'
import type { RepositoryWatchService, WatchHandle } from '../watch/watch-service.ts'
import type { ReadSlots } from './read-slots.ts'
import { everything, fieldsChangedBy } from './summary-notices.ts'
import { readSummary, type SummaryField, type SummaryRead } from './summary-reader.ts'

/** How soon a subscriber wants to hear of changes to the git directory, and to the working tree. */
export interface SummaryPacing {
  delayMs?: number
  maxWaitMs?: number
  workingTreeDelayMs?: number
  workingTreeMaxWaitMs?: number
}

export interface SummarySubscription {
  /** Nothing before the first read, and after `dispose`. */
  readonly current: WorktreeSummary | undefined
  readonly dirtyReadAt: number | undefined
  onDidChange: Subscribe<WorktreeSummary>
  /** Waits for the first summary, and raises the failure to read it. @uncalled */
  getSubscribedSummary(signal?: AbortSignal): Promise<WorktreeSummary>
  dispose(): void
}

export interface WatchedSummaryParts {
  provider: CliGitProvider
  watchService: RepositoryWatchService
  slots: ReadSlots
  logger: ScopedLogger
}

/** A watcher that is starting reports everything once it runs. Until then, for this long, a seed's dirty flag serves. */
const postponedDirtyReadMs = 3000
/** An untracked file is often a tool's scratch file, which may be gone again without the watcher having told. */
const untrackedRecheckMs = 5000

/** A worktree that changes all the time is read for a fifth of the time at most, and not later than this. */
const restShare = 4
const longestRestMs = 5000

const unpaced = { delayMs: Infinity, maxWaitMs: Infinity }

type TimerName = 'dirtyRead' | 'untrackedRecheck' | 'baseRetry'

interface Subscriber {
  pacing: SummaryPacing
  changed: Emitter<WorktreeSummary>
  paces: { dispose(): void }[]
}

/** The live summary of one worktree, from its first subscriber to its last. One read runs at a time. */
export class WatchedSummary {
  readonly key: string
  readonly #parts: WatchedSummaryParts
  readonly #onReleased: () => void
  readonly #abort = new AbortController()
  readonly #subscribers = new Set<Subscriber>()
  readonly #pending = new Set<SummaryField>(['verify'])
  readonly #timers = new Map<TimerName, NodeJS.Timeout>()
  #watch: { handle: WatchHandle; slotsKey: string; listeners: { dispose(): void }[] } | undefined
  /** The last read; at first the seed, an unwatched read that is not published before it is confirmed. */
  #read: SummaryRead | undefined
  #value: WorktreeSummary | undefined
  #error: Error | undefined
  #running: Promise<void> | undefined
  #readEnded = Promise.withResolvers<void>()
  #untrackedRecheckDue = false
  #restEndsAt = 0
  #rest = new AbortController()

  constructor(key: string, seed: SummaryRead | undefined, parts: WatchedSummaryParts, onReleased: () => void) {
    this.key = key
    this.#read = seed
    this.#parts = parts
    this.#onReleased = onReleased
  }

  get value(): WorktreeSummary | undefined {
    return this.#value
  }

  get dirtyReadAt(): number | undefined {
    return this.#value && this.#read?.dirtyReadAt
  }

  subscribe(pacing: SummaryPacing): SummarySubscription {
    const subscriber: Subscriber = { pacing, changed: new Emitter(), paces: [] }
    this.#subscribers.add(subscriber)
    this.#attach(subscriber)
    if (!this.#value && !this.#running) this.queue(['verify'])
    const live = () => (this.#subscribers.has(subscriber) ? this : undefined)
    return {
      get current() {
        return live()?.value
      },
      get dirtyReadAt() {
        return live()?.dirtyReadAt
      },
      onDidChange: subscriber.changed.event,
      getSubscribedSummary: async (signal) => this.#value ?? this.settled(signal),
      dispose: () => {
        for (const pace of subscriber.paces.splice(0)) pace.dispose()
        if (this.#subscribers.delete(subscriber) && this.#subscribers.size === 0) this.dispose()
      },
    }
  }

  queue(fields: Iterable<SummaryField>): void {
    for (const field of fields) this.#pending.add(field)
    if (this.#pending.size > 0 && !this.#abort.signal.aborted) this.#running ??= this.#drain()
  }

  /** The summary once what is queued now has been read. */
  async settled(signal?: AbortSignal): Promise<WorktreeSummary> {
    if (!this.#value && (!this.#watch || isCancellation(this.#error))) this.queue(['verify'])
    this.#endRest()
    // The read that runs, and the one that takes what is pending. Later ones must not keep the caller waiting.
    for (let reads = 0; reads < 2 && this.#running; reads++) {
      await rejectOnAbort(Promise.race([this.#running, this.#readEnded.promise]), signal)
    }
    if (this.#value) return this.#value
    throw this.#abort.signal.aborted
      ? new CancellationError()
      : (this.#error ?? new Error(`No summary available for '${this.key}'`))
  }

  dispose(): void {
    this.#abort.abort()
    this.#endRest()
    for (const timer of this.#timers.values()) clearTimeout(timer)
    const paces = [...this.#subscribers].flatMap((subscriber) => subscriber.paces.splice(0))
    for (const held of [...paces, ...(this.#watch?.listeners ?? [])]) held.dispose()
    this.#watch?.handle.dispose()
    this.#subscribers.clear()
    this.#watch = this.#read = this.#value = undefined
    this.#onReleased()
  }

  /** A subscriber's subscriptions only set the pace at which the session delivers to the entry's own listeners. */
  #attach({ pacing, paces }: Subscriber): void {
    const session = this.#watch?.handle.session
    if (!session) return
    const { delayMs, maxWaitMs, workingTreeDelayMs, workingTreeMaxWaitMs } = pacing
    paces.push(
      session.subscribe({ delayMs, maxWaitMs }),
      session.subscribeToWorkingTree({ delayMs: workingTreeDelayMs, maxWaitMs: workingTreeMaxWaitMs }),
    )
  }

  async #start(): Promise<string> {
    const { provider, watchService } = this.#parts
    provider.git.assertPathTrusted(this.key)
    const gitDir = await provider.config.getGitDir(this.key)
    this.#abort.signal.throwIfAborted()
    const handle = watchService.watch(this.key, gitDir)
    if (!handle) throw new Error(`Unable to watch '${this.key}': no repository or git directory`)
    const repository = handle.session.subscribe(unpaced)
    const workingTree = handle.session.subscribeToWorkingTree(unpaced)
    repository.onDidChange((event) => this.queue(fieldsChangedBy(event, this.#read?.summary)))
    workingTree.onDidChangeWorkingTree(() => this.queue(['dirty']))
    this.#watch = { handle, slotsKey: commonGitDirOf(gitDir), listeners: [repository, workingTree] }
    for (const subscriber of this.#subscribers) this.#attach(subscriber)

    if (this.#read && watchService.isWorkingTreeStarting(this.key))
      this.#arm('dirtyRead', postponedDirtyReadMs, () => this.queue(['dirty']))
    else this.#pending.add('dirty')
    return this.#watch.slotsKey
  }

  async #drain(): Promise<void> {
    const { signal } = this.#abort
    // `queue` stores this promise before the end below can clear it.
    await Promise.resolve()
    while (this.#pending.size > 0 && !signal.aborted) {
      await sleep(this.#restEndsAt - performance.now(), { signal: this.#rest.signal })
      if (signal.aborted) break
      try {
        await this.#parts.slots.run(this.#watch?.slotsKey ?? (await this.#start()), signal, () => this.#run())
      } catch (err) {
        if (!this.#watch) this.#pending.clear()
        if (!signal.aborted) this.#fail(toError(err))
      }
      this.#readEnded.resolve()
      this.#readEnded = Promise.withResolvers()
    }
    this.#running = undefined
  }

  /** For somebody who waits for an answer. */
  #endRest(): void {
    this.#restEndsAt = 0
    this.#rest.abort()
    this.#rest = new AbortController()
  }

  async #run(): Promise<void> {
    const { provider, logger } = this.#parts
    const startedAt = performance.now()
    // After a failure nothing that was read before can be built on.
    const fields = new Set(this.#error ? everything : this.#pending)
    this.#pending.clear()
    const previous = this.#read
    const read = await readSummary(provider, this.key, previous, fields, this.#abort.signal)
    if (this.#abort.signal.aborted) return
    const endedAt = performance.now()
    this.#restEndsAt = endedAt + Math.min(longestRestMs, restShare * (endedAt - startedAt))
    this.#read = read
    this.#error = undefined

    const { summary, baseRetry } = read
    if (baseRetry && !this.#value?.stale) {
      logger.warn(`WorktreeSummaryService: reading the base of '${this.key}' failed: ${errorMessage(baseRetry.error)}`)
    }
    if (baseRetry) this.#arm('baseRetry', baseRetry.dueAt - Date.now() + 1, () => this.queue(['verify']))
    const wasDirtyRead = fields.has('dirty') || read.dirtyReadAt !== previous?.dirtyReadAt
    const confirmsDirty = wasDirtyRead && this.#disarm('dirtyRead')
    if (wasDirtyRead) this.#recheckUntracked(read.dirtyUntrackedOnly)
    if (summary !== this.#value || confirmsDirty) this.#publish(summary)
  }

  /** Each time that only untracked files make the worktree dirty, it is looked at once more. */
  #recheckUntracked(dirtyUntrackedOnly: boolean): void {
    const wasDue = this.#untrackedRecheckDue
    this.#untrackedRecheckDue = false
    this.#disarm('untrackedRecheck')
    if (!dirtyUntrackedOnly || wasDue) return
    this.#arm('untrackedRecheck', untrackedRecheckMs, () => {
      this.#untrackedRecheckDue = true
      this.queue(['dirty'])
    })
  }

  /** A value that was published is never taken away: it becomes stale. */
  #fail(error: Error): void {
    const isFirst = !this.#error
    this.#error = error
    this.#untrackedRecheckDue = false
    if (!this.#value) this.#read = undefined
    if (isCancellation(error) || this.#value?.stale || (!this.#value && !isFirst)) return
    const doing = this.#value ? 'refreshing' : 'reading'
    this.#parts.logger[failureLevel(error, 'warn')](
      `WorktreeSummaryService: ${doing} '${this.key}' failed: ${error.message}`,
    )
    if (this.#value) this.#publish({ ...this.#value, stale: true })
  }

  #publish(summary: WorktreeSummary): void {
    this.#value = summary
    for (const { changed } of this.#subscribers) changed.fire(summary)
  }

  #arm(name: TimerName, delayMs: number, onDue: () => void): void {
    this.#disarm(name)
    this.#timers.set(name, setTimeout(onDue, delayMs).unref())
  }

  /** Answers whether it had been armed. */
  #disarm(name: TimerName): boolean {
    clearTimeout(this.#timers.get(name))
    return this.#timers.delete(name)
  }
}
