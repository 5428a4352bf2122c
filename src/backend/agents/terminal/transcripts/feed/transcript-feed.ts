/*
 * Follows an agent's transcript from the last known place and turns its records into fold reports,
 * live updates and, once a page asks, a held history. Timer polls, title requests, history
 * requests and the end of the process queue on one promise chain. A poll tries the checkpoint
 * once, finds the path, reads batches up to the end of the file, then flushes a pending closure,
 * reports, settles the stream and saves a checkpoint. The place and the folds travel together in
 * one reading, which a rewritten file replaces as a whole. Nothing is read until a caller polls,
 * schedules, pokes or asks, because construction starts no timer.
 */
import type { ToldRecord } from '#backend/agents/conversations/told-record.ts'
import type { TranscriptFeed } from '#backend/agents/sessions/manager/ports/transcript-feeds.ts'
import type { ReadRecords } from '#backend/storage/conversations/conversation-reader.ts'
import { beginReading, createCheckpointSaver, refOf, restoreCheckpoint, type Reading } from './checkpoints.ts'
import { feedLimits, type FeedOptions, type FeedPhase, type FeedSetting } from './feed-options.ts'
import { FeedReporter } from './feed-reporter.ts'
import { backfill, HeldHistory } from './held-history.ts'
import { OpenRecords } from './open-records.ts'

type History = Awaited<ReturnType<TranscriptFeed['history']>>

/**
 * Follows the conversation that an agent program writes, from where it last stopped.
 *
 * All reads run one after the other, so only disposal and the phase can change during one.
 */
export class ExternalTranscriptFeed implements TranscriptFeed {
  readonly #feed: FeedSetting
  readonly #reporter: FeedReporter
  readonly #saveCheckpoint: ReturnType<typeof createCheckpointSaver>
  transcriptPath: string | undefined
  #phase: FeedPhase
  /**
   * Grows with each phase change, so a poll can tell that the phase moved while it was reading,
   * and the title lookup runs once per phase.
   */
  #phaseRevision = 0
  #status: 'ok' | 'not-found' | 'unreadable' = 'not-found'
  /** The file was read to its end once, so what comes now is news. */
  #attached = false
  #reading: Reading
  #history: HeldHistory | undefined
  /** What `onLiveUpdate` was told of records that may still change. */
  readonly #told = new OpenRecords()
  /**
   * A closure that waits until the records before it were read: 'hook' ends the turn, 'history'
   * closes a history that was loaded while no turn runs.
   */
  #pendingClosure: 'hook' | 'history' | undefined
  /**
   * Pages may show another history than the file has, and must read it again: as soon as it can be read, or with its
   * next change.
   */
  #resetOwed: 'when-readable' | 'when-changed' | undefined
  #restoreTried = false
  /**
   * `-Infinity` makes any gap count as elapsed, so the next poll may search for the file at once.
   */
  #locatedAt = -Infinity
  /** The phase revision at which the title was last looked up. */
  #titleRevision = -1
  /**
   * When the stream was first found unwatched. `Infinity` once that was reported, which keeps the
   * difference to now below any grace period until somebody watches again.
   */
  #unwatchedSince: number | undefined
  #reads: Promise<unknown> = Promise.resolve()
  #titleRead: Promise<{ title: string | null; available: boolean }> | undefined
  #timer: { handle: NodeJS.Timeout; dueAt: number } | undefined
  #disposing = false

  constructor({ phase, now = Date.now, limits, ...options }: FeedOptions) {
    this.#feed = { ...options, now, limits: { ...feedLimits, ...limits } }
    this.#reporter = new FeedReporter(this.#feed)
    this.#saveCheckpoint = createCheckpointSaver(this.#feed)
    this.#reading = beginReading(this.#feed)
    this.#phase = phase
    this.transcriptPath = options.transcriptPath
  }

  /** The place from which on continuations are the running program's, and not history. */
  get continuationBaseline(): number | undefined {
    return this.#reading.folds.continuation.baseline
  }

  pollOnce(force = false): Promise<void> {
    return this.#chain(() => this.#poll(force ? 0 : this.#feed.limits.locateGapMs))
  }

  schedule(delayMs: number): void {
    const { limits, now, onUnwatched } = this.#feed
    const dueAt = now() + delayMs
    // Only the earliest timer survives: with one due in 5 s, `schedule(0)` replaces it, while a
    // request for 10 s is dropped.
    if (this.#disposing || (this.#timer && this.#timer.dueAt <= dueAt)) return
    clearTimeout(this.#timer?.handle)
    const fire = async () => {
      this.#timer = undefined
      await this.pollOnce()
      // A terminated feed without a history and without an `onUnwatched` listener has nothing to
      // wait for, so its timer isn't set again. A poke or a history request sets it anew.
      if (this.#phase === 'terminated' && !this.#history && !onUnwatched) return
      this.schedule(this.#phase === 'running' ? limits.runningPollMs : limits.idlePollMs)
    }
    this.#timer = { dueAt, handle: setTimeout(() => void fire(), delayMs).unref() }
  }

  poke(transcriptPath?: string): void {
    // A path that is already known wins over the one that is passed.
    this.transcriptPath ??= transcriptPath
    this.schedule(0)
  }

  setPhase(phase: FeedPhase): void {
    if (phase === this.#phase) return
    // Only the step from running to idle leaves a closure behind. Any other change discards one
    // that still waits, so it can't end a turn that has begun since.
    this.#pendingClosure = this.#phase === 'running' && phase === 'idle' ? 'hook' : undefined
    this.#phase = phase
    this.#phaseRevision++
    // Many programs create the file with the first turn.
    this.#locatedAt = -Infinity
    this.schedule(0)
  }

  endProcess(): Promise<void> {
    // The phase must change first: the queued poll then reads with `isTurnOver` set, and the
    // history is closed only after the last records were taken.
    this.setPhase('terminated')
    return this.#chain(async () => {
      await this.#poll(0)
      if (!this.#disposing) this.#history?.close('process')
    }, 'external transcript process closure failed')
  }

  async history(): Promise<History> {
    // Stays the answer when the read fails or the feed is disposed before its turn comes, since
    // `#chain` swallows both.
    let answer = this.#emptyHistory('empty')
    if (this.#feed.statsOnly) return answer
    await this.#chain(async () => void (answer = await this.#readHistory()), 'external transcript history read failed')
    return answer
  }

  readTitle(): Promise<{ title: string | null; available: boolean }> {
    if (this.#disposing) return Promise.resolve({ title: null, available: false })
    // Callers that ask while a title read is under way share its poll. The field is cleared before
    // the answer is given, so a later question polls again.
    this.#titleRead ??= this.pollOnce(true).then(() => {
      this.#titleRead = undefined
      return { title: this.#reporter.title, available: this.#status === 'ok' && this.#attached }
    })
    return this.#titleRead
  }

  /** Resolves when the reads have ended that were asked for until now. */
  settled(): Promise<unknown> {
    return this.#reads
  }

  /** Ends the feed. Reads in flight end without reporting. */
  dispose(): void {
    this.#disposing = true
    clearTimeout(this.#timer?.handle)
    this.#history?.log.flush()
    this.#dropHistory()
  }

  #chain(read: () => Promise<void>, failure = 'external transcript poll failed'): Promise<void> {
    const { logger, sessionId } = this.#feed
    // Disposal is checked when the read's turn comes, not when it is queued. The catch keeps the
    // chain resolved, so one failed read doesn't stop those behind it.
    const done = this.#reads
      .then(() => (this.#disposing ? undefined : read()))
      .catch((err: unknown) => logger.warn(failure, { sessionId, err }))
    this.#reads = done
    return done
  }

  readonly #shouldStop = () => this.#disposing

  async #poll(locateGapMs: number): Promise<void> {
    const revision = this.#phaseRevision
    await this.#follow(locateGapMs)
    // If the phase changed during the read, the batch was read under the old phase and the closure
    // belongs to the new one. It then waits for the next poll.
    if (revision === this.#phaseRevision) this.#flushPendingClosure()
    // Taken before the title lookup awaits, so the reports and the checkpoint speak of the same
    // path, reading and phase even if the phase changes meanwhile.
    const [path, reading, isRunning] = [this.transcriptPath, this.#reading, this.#phase === 'running']
    const isRead = path !== undefined && this.#status === 'ok'
    if (isRead && !this.#disposing) await this.#lookUpTitle()
    if (this.#disposing) return
    if (isRead) {
      this.#reporter.reportFolds(reading, isRunning)
      const pass = { path, size: reading.size }
      this.#reporter.guard('external transcript pass report failed', () => this.#feed.onPass?.(pass))
    }
    if (!this.#disposing) this.#settleConversation()
    if (isRead) await this.#saveCheckpoint(path, reading, isRunning, () => !this.#disposing)
  }

  async #follow(locateGapMs: number): Promise<void> {
    try {
      if (!this.#restoreTried) await this.#restore()
      const path = await this.#resolvePath(locateGapMs)
      if (path === undefined) this.#noteMissing()
      else await this.#readOn(path)
    } catch {
      // The thread that reads has ended, and begins anew with the next question.
      this.#status = 'unreadable'
    }
  }

  /** Notes that there is no conversation yet: whatever one holds that appears later is news. */
  #noteMissing(): void {
    this.#status = 'not-found'
    this.#reading.folds.continuation.baseline ??= 0
  }

  async #restore(): Promise<void> {
    const known = this.transcriptPath
    // Set before the await, so a restore that fails isn't tried again and the feed reads from the
    // start instead.
    this.#restoreTried = true
    // A path that is learned during the restore makes the checkpoint of the old one useless.
    const isSuperseded = () => this.#disposing || this.transcriptPath !== known
    const { path, reading } = await restoreCheckpoint(this.#feed, known, isSuperseded)
    if (!reading) return
    this.transcriptPath = path
    this.#reading = reading
  }

  async #resolvePath(gapMs: number): Promise<string | undefined> {
    const { locate, now } = this.#feed
    if (this.transcriptPath === undefined && now() - this.#locatedAt >= gapMs) {
      // Noted before the search, so a search that fails or finds nothing also uses up the gap.
      this.#locatedAt = now()
      const found = await locate()
      // A poke may have told the path while the search ran, and then that one stays.
      this.transcriptPath ??= found
    }
    return this.transcriptPath
  }

  async #readOn(path: string): Promise<void> {
    const { reader, onLiveUpdate } = this.#feed
    for (;;) {
      // Fetched anew in each round, because a rewind replaces the reading and the next batch must
      // then start at place 0.
      const reading = this.#reading
      // What was there before the feed is translated only when a page asks for it.
      const translates = this.#history !== undefined || (this.#attached && onLiveUpdate !== undefined)
      const batch = await reader.read(refOf(this.#feed, path), {
        after: reading.position ?? { place: 0 },
        isTurnOver: this.#phase !== 'running',
        ...(!translates && { only: 'notes' }),
      })
      if (this.#disposing) return
      if (batch.status === 'rewritten') this.#rewind()
      else if (batch.status === 'ok') this.#take(reading, batch)
      else {
        if (batch.status === 'not-found') this.#noteMissing()
        else this.#status = 'unreadable'
        return
      }
      // A rewritten file or a batch that isn't the latest goes round again. Only the batch that
      // reaches the end leaves the loop and marks the feed as attached.
      if (batch.status === 'ok' && batch.isLatest) break
    }
    this.#status = 'ok'
    this.#attached = true
  }

  #rewind(): void {
    this.#reading = beginReading(this.#feed)
    this.#attached = false
    // Has to look at the history before it is dropped below, or no reset would be owed to the
    // pages that show it.
    if (this.#history || this.#resetOwed) this.#resetOwed = 'when-readable'
    this.#dropHistory()
  }

  #take(reading: Reading, { records, open, position, size, settled }: ReadRecords<ToldRecord>): void {
    // The first batch fixes the baseline at the file's size: with 900, a continuation at place 400
    // is history and one at 950 counts. After a missing file the baseline is already 0, so all
    // count.
    reading.folds.continuation.baseline ??= size
    // Must compare before the new position is assigned below, or the two would always be equal.
    if (this.#attached && position.place !== reading.position?.place) this.#noteChange()
    for (const { notes, start } of records) if (notes) reading.folds.accept(notes, start)
    Object.assign(reading, { position, open, size, settled })
    // False means that the held history can't take this batch, so pages have to read it anew.
    // Without a history the result is undefined and nothing is owed.
    if (this.#history?.take(records, open) === false) {
      this.#dropHistory()
      this.#resetOwed = 'when-readable'
    }
    const { onLiveUpdate, now } = this.#feed
    if (!this.#attached || !onLiveUpdate) return
    for (const { record, updates } of this.#told.take(records, open) ?? []) {
      for (const update of updates) {
        this.#reporter.guard('external transcript update report failed', () =>
          onLiveUpdate(update, record.at ?? new Date(now()).toISOString()),
        )
      }
    }
  }

  /** Looks up the title where no fold tells it: the agent's store is asked whenever a turn begins or ends. */
  async #lookUpTitle(): Promise<void> {
    const { transcripts, onTitle, lookUpTitle } = this.#feed
    if (!onTitle || transcripts.title || this.#titleRevision === this.#phaseRevision) return
    // Noted before the lookup, so a failed one isn't repeated until the phase changes, and a
    // change during the lookup leads to another.
    this.#titleRevision = this.#phaseRevision
    const title = await lookUpTitle().catch(() => null)
    if (title && !this.#disposing) this.#reporter.reportTitle(title)
  }

  async #readHistory(): Promise<History> {
    if (!this.#history) {
      // Brings the reading to the end of the file first, because the backfill needs the place up
      // to which it translates.
      await this.#follow(this.#feed.limits.historyLocateGapMs)
      const path = this.transcriptPath
      const history = path !== undefined && this.#status === 'ok' ? await this.#backfill(path) : undefined
      if (this.#disposing) return this.#emptyHistory('empty')
      if (!history) {
        this.#resetOwed = 'when-readable'
        return this.#status === 'ok' ? this.#emptyHistory('unavailable', 'unreadable') : this.#emptyHistory('empty')
      }
      // Must be set before reading on: `#readOn` translates whole records, and `#take` hands them
      // over, only while a history is held.
      this.#history = history
      this.#resetOwed = undefined
      // The translator goes on from the state in which the history ends.
      await this.#readOn(path!)
      // Reading on may have found a rewritten file or a batch that the history refused, and either
      // drops it.
      if (this.#disposing || this.#history !== history) return this.#emptyHistory('unavailable', 'unreadable')
      if (this.#phase !== 'running') {
        // A turn that its hook has ended is complete, and closing it as failed afterwards changes nothing.
        this.#flushPendingClosure()
        // Replaces a hook closure that couldn't be flushed yet, so at most one closure waits.
        this.#pendingClosure = 'history'
        this.#flushPendingClosure()
      }
      history.goLive()
      this.schedule(this.#feed.limits.idlePollMs)
    }
    const { log, truncated } = this.#history
    // Each request starts the grace period again, even if the stream doesn't count as watched.
    this.#history.wantedAt = this.#feed.now()
    const { epoch, log: updates } = log.snapshot()
    return { epoch, log: updates, transcriptStatus: 'ok', transcriptTruncated: truncated }
  }

  async #backfill(path: string): Promise<HeldHistory | undefined> {
    return backfill(this.#feed, refOf(this.#feed, path), this.#reading.position?.place ?? 0, this.#shouldStop)
  }

  #emptyHistory(epoch: 'empty' | 'unavailable', transcriptStatus: string = this.#status): History {
    return { epoch: `transcript:${epoch}`, log: [], transcriptStatus, transcriptTruncated: false }
  }

  #flushPendingClosure(): void {
    const [history, closure, isOver] = [this.#history, this.#pendingClosure, this.#phase === 'terminated']
    const { position, settled } = this.#reading
    // The closure stays pending without a history or before its first update, and can still be
    // flushed later.
    if (!closure || !history?.turns.emittedAny) return
    // A line without its end is still to come.
    if (!isOver && (this.#status !== 'ok' || (position?.place ?? 0) < settled)) return
    this.#pendingClosure = undefined
    if (closure === 'hook') history.turns.endTurn()
    else history.close(isOver ? 'process' : 'turn')
  }

  #noteChange(): void {
    if (this.#resetOwed === 'when-changed') this.#resetOwed = 'when-readable'
  }

  #dropHistory(): void {
    this.#history?.log.reset()
    this.#history = undefined
  }

  #settleConversation(): void {
    const { limits, now, onUnwatched, stream, statsOnly } = this.#feed
    if (statsOnly) return
    const kind = stream.watchKind()
    const isWanted = kind === 'watched' || kind === 'unknown'
    const graceMs = kind === 'legacy' ? limits.legacyGraceMs : limits.unwatchedGraceMs
    if (this.#history && isWanted) this.#history.wantedAt = now()
    else if (this.#history && now() - this.#history.wantedAt >= graceMs) {
      this.#dropHistory()
      // The pages are still right about what they show, so they need a reset only once the file
      // moves on.
      this.#resetOwed = 'when-changed'
    }
    if (this.#resetOwed === 'when-readable' && this.#status === 'ok') {
      this.#resetOwed = undefined
      stream.reset()
    }
    if (kind !== 'unwatched') this.#unwatchedSince = undefined
    else if (now() - (this.#unwatchedSince ??= now()) >= graceMs) {
      // Reports once per unwatched stretch, since any other kind of watching clears the mark.
      this.#unwatchedSince = Infinity
      this.#reporter.guard('external transcript unwatched report failed', () => onUnwatched?.())
    }
  }
}
