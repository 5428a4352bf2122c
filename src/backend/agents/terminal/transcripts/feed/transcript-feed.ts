import { stat } from 'node:fs/promises'
import { parseJson } from '#common/json/read.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { timeOfRecord } from '#backend/agents/adapters/shared/turn-boundaries.ts'
import type { TranscriptFeed } from '#backend/agents/sessions/manager/ports/transcript-feeds.ts'
import { isMissing } from '#backend/foundation/files/error-codes.ts'
import { openOutsideFile } from '#backend/foundation/files/outside-files.ts'
import { isFileOfLines } from '../transcript-files.ts'
import { beginReading, createCheckpointSaver, restoreCheckpoint, type Reading } from './checkpoints.ts'
import { feedLimits, type FeedOptions, type FeedPhase, type FeedSetting } from './feed-options.ts'
import { FeedReporter } from './feed-reporter.ts'
import { backfill, HeldHistory, translate } from './held-history.ts'

type History = Awaited<ReturnType<TranscriptFeed['history']>>

/**
 * Follows the transcript that an agent program writes for one conversation. A file of lines is read on from where the
 * last read stopped; a database or a document is replayed whole, and only while its history is held.
 *
 * All reads run one after the other, so only disposal and the phase can change during one.
 */
export class ExternalTranscriptFeed implements TranscriptFeed {
  readonly #feed: FeedSetting
  readonly #reporter: FeedReporter
  readonly #saveCheckpoint: ReturnType<typeof createCheckpointSaver>
  transcriptPath: string | undefined
  #phase: FeedPhase
  #phaseRevision = 0
  #status: 'ok' | 'not-found' | 'unreadable' = 'not-found'
  /** The file was read to its end once: what comes now is news. */
  #attached = false
  #reading: Reading
  #history: HeldHistory | undefined
  #pendingClosure: 'hook' | 'history' | undefined
  /** Pages may show another history than the file has: at once after a refusal, or with the next change after a drop. */
  #resetOwed: 'when-readable' | 'when-changed' | undefined
  #restoreTried = false
  #locatedAt = -Infinity
  #replayedAt = -Infinity
  /** The phase revision at which a transcript that is replayed, and its title, were last looked at. */
  #replayedRevision = -1
  #titleRevision = -1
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

  /** Continuations from this offset on are the running program's. */
  get continuationBaseline(): number | undefined {
    return this.#reading.folds.continuation.baseline
  }

  pollOnce(force = false): Promise<void> {
    return this.#chain(() => this.#poll(force ? 0 : this.#feed.limits.locateGapMs))
  }

  schedule(delayMs: number): void {
    const { limits, now, onUnwatched } = this.#feed
    const dueAt = now() + delayMs
    if (this.#disposing || (this.#timer && this.#timer.dueAt <= dueAt)) return
    clearTimeout(this.#timer?.handle)
    const fire = async () => {
      this.#timer = undefined
      await this.pollOnce()
      if (this.#phase === 'terminated' && !this.#history && !onUnwatched) return
      this.schedule(this.#phase === 'running' ? limits.runningPollMs : limits.idlePollMs)
    }
    this.#timer = { dueAt, handle: setTimeout(() => void fire(), delayMs).unref() }
  }

  poke(transcriptPath?: string): void {
    this.transcriptPath ??= transcriptPath
    this.schedule(0)
  }

  setPhase(phase: FeedPhase): void {
    if (phase === this.#phase) return
    this.#pendingClosure = this.#phase === 'running' && phase === 'idle' ? 'hook' : undefined
    this.#phase = phase
    this.#phaseRevision++
    // Many programs create the file with the first turn.
    this.#locatedAt = -Infinity
    this.schedule(0)
  }

  endProcess(): Promise<void> {
    this.setPhase('terminated')
    return this.#chain(async () => {
      await this.#poll(0)
      if (!this.#disposing) this.#history?.close('process')
    }, 'external transcript process closure failed')
  }

  async history(): Promise<History> {
    let answer = this.#emptyHistory('empty')
    if (this.#feed.statsOnly) return answer
    await this.#chain(async () => void (answer = await this.#readHistory()), 'external transcript history read failed')
    return answer
  }

  readTitle(): Promise<{ title: string | null; available: boolean }> {
    if (this.#disposing) return Promise.resolve({ title: null, available: false })
    this.#titleRead ??= this.pollOnce(true).then(() => {
      this.#titleRead = undefined
      return { title: this.#reporter.title, available: this.#status === 'ok' && this.#attached }
    })
    return this.#titleRead
  }

  /** Completes when the reads that were asked for until now have ended. */
  settled(): Promise<unknown> {
    return this.#reads
  }

  /** Reads in flight end without reporting. */
  dispose(): void {
    this.#disposing = true
    clearTimeout(this.#timer?.handle)
    this.#history?.log.flush()
    this.#dropHistory()
  }

  #chain(read: () => Promise<void>, failure = 'external transcript poll failed'): Promise<void> {
    const { logger, sessionId } = this.#feed
    const done = this.#reads
      .then(() => (this.#disposing ? undefined : read()))
      .catch((err: unknown) => logger.warn(failure, { sessionId, err }))
    this.#reads = done
    return done
  }

  readonly #shouldStop = () => this.#disposing

  get #followsLines(): boolean {
    return this.transcriptPath !== undefined && isFileOfLines(this.#feed.transcripts, this.transcriptPath)
  }

  async #poll(locateGapMs: number): Promise<void> {
    const revision = this.#phaseRevision
    await this.#follow(locateGapMs)
    if (revision === this.#phaseRevision) this.#flushPendingClosure()
    const [path, reading, isRunning] = [this.transcriptPath, this.#reading, this.#phase === 'running']
    const isRead = path !== undefined && this.#status === 'ok'
    if (isRead && !this.#disposing) await this.#lookUpTitle()
    if (this.#disposing) return
    if (isRead && this.#followsLines) {
      this.#reporter.reportFolds(reading, isRunning)
      const pass = { path, size: reading.follower.cursor.position }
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
      else if (this.#followsLines) await this.#followLines(path)
      else await this.#replay(path)
    } catch (err) {
      if (isMissing(err)) this.#noteMissing()
      else this.#status = 'unreadable'
    }
  }

  /** All that a file holds which appears later is news. */
  #noteMissing(): void {
    this.#status = 'not-found'
    this.#reading.folds.continuation.baseline ??= 0
  }

  async #restore(): Promise<void> {
    const known = this.transcriptPath
    this.#restoreTried = true
    const isSuperseded = () => this.#disposing || this.transcriptPath !== known
    const { path, reading } = await restoreCheckpoint(this.#feed, known, isSuperseded)
    if (!reading) return
    this.transcriptPath = path
    this.#reading = reading
  }

  async #resolvePath(gapMs: number): Promise<string | undefined> {
    const { locate, now } = this.#feed
    if (this.transcriptPath === undefined && now() - this.#locatedAt >= gapMs) {
      this.#locatedAt = now()
      const found = await locate()
      this.transcriptPath ??= found
    }
    return this.transcriptPath
  }

  async #followLines(path: string): Promise<void> {
    if (!this.#reading.follower.isUpToDate(await stat(path))) {
      await using file = await openOutsideFile(path)
      const status = await file.stat()
      if (await this.#reading.follower.isRewritten(file, status, this.#shouldStop)) this.#rewindFollower()
      const { follower, folds } = this.#reading
      const baseline = (folds.continuation.baseline ??= status.size)
      const ends = [folds.titlePrefixEnd, baseline].filter((end) => end > follower.cursor.position && end < status.size)
      for (const end of [...ends.toSorted((a, b) => a - b), status.size]) {
        const offset = follower.cursor.position
        await follower.readTo(file, end, status, (line) => this.#handleLine(line, offset), this.#shouldStop)
        if (this.#attached && follower.cursor.position > offset) this.#noteChange()
      }
    }
    const { follower, folds, toolUseCache } = this.#reading
    folds.continuation.baseline ??= follower.cursor.position
    if (this.#phase !== 'running') this.#take(this.#feed.transcripts.flush?.(toolUseCache) ?? [], null)
    this.#status = 'ok'
    this.#attached = true
  }

  #rewindFollower(): void {
    this.#reading = beginReading(this.#feed)
    this.#reporter.rewind()
    this.#attached = false
    if (this.#history || this.#resetOwed) this.#resetOwed = 'when-readable'
    this.#dropHistory()
  }

  #handleLine(line: string, offset: number): void {
    const { transcripts, onLiveUpdate } = this.#feed
    const { folds, toolUseCache } = this.#reading
    // What was there before the feed is translated only when a page asks for it.
    const translates = this.#history !== undefined || (this.#attached && onLiveUpdate !== undefined)
    const record = translates || !folds.isEmpty ? parseJson(line) : undefined
    if (record === undefined) return
    try {
      folds.accept(record, offset)
      if (!translates) return
      const updates = translate(this.#feed, record, toolUseCache)
      this.#take(updates, timeOfRecord(transcripts, record), transcripts.stopReasonOf?.(record))
    } catch (err) {
      this.#feed.logger.debug('transcript line skipped', { sessionId: this.#feed.sessionId, err })
    }
  }

  #take(updates: SessionUpdate[], at: string | null, stopReason?: string): void {
    const { onLiveUpdate, now } = this.#feed
    this.#history?.turns.pass(updates, at, stopReason)
    for (const update of onLiveUpdate ? updates : []) {
      this.#reporter.guard('external transcript update report failed', () => {
        onLiveUpdate?.(update, at ?? new Date(now()).toISOString())
      })
    }
  }

  async #replay(path: string, into = this.#history): Promise<void> {
    const { transcripts, platformSessionId, logger, limits, now } = this.#feed
    const hasMoved = this.#replayedRevision !== this.#phaseRevision
    const isDue =
      hasMoved ||
      into !== this.#history ||
      (this.#phase === 'running' && now() - this.#replayedAt >= limits.replayGapMs)
    this.#replayedRevision = this.#phaseRevision
    this.#attached = true
    if (!into) {
      this.#status = 'ok'
      if (hasMoved) this.#noteChange()
    }
    if (!into || !isDue) return
    const updates: SessionUpdate[] = []
    const read = await transcripts.replay?.(path, platformSessionId, logger, (update) => void updates.push(update))
    this.#replayedAt = now()
    this.#status = read?.status ?? 'unreadable'
    if (read?.status !== 'ok') return
    into.truncated = read.truncated
    if (into.extend(updates)) return
    this.#dropHistory()
    this.#resetOwed = 'when-readable'
  }

  /** Where no fold tells the title, the agent's store is asked whenever a turn begins or ends. */
  async #lookUpTitle(): Promise<void> {
    const { transcripts, onTitle, lookUpTitle } = this.#feed
    if (!onTitle || (transcripts.title && this.#followsLines) || this.#titleRevision === this.#phaseRevision) return
    this.#titleRevision = this.#phaseRevision
    const title = await lookUpTitle().catch(() => null)
    if (title && !this.#disposing) this.#reporter.reportTitle(title)
  }

  async #readHistory(): Promise<History> {
    if (!this.#history) {
      await this.#follow(this.#feed.limits.historyLocateGapMs)
      const path = this.transcriptPath
      const history = path !== undefined && this.#status === 'ok' ? await this.#backfill(path) : undefined
      if (this.#disposing) return this.#emptyHistory('empty')
      if (!history) {
        this.#resetOwed = 'when-readable'
        return this.#status === 'ok' ? this.#emptyHistory('unavailable', 'unreadable') : this.#emptyHistory('empty')
      }
      this.#history = history
      this.#resetOwed = undefined
      if (this.#phase !== 'running') {
        // A turn that its hook has ended is complete, and closing it as failed afterwards changes nothing.
        this.#flushPendingClosure()
        this.#pendingClosure = 'history'
        this.#flushPendingClosure()
      }
      history.goLive()
      this.schedule(this.#feed.limits.idlePollMs)
    }
    const { log, truncated } = this.#history
    this.#history.wantedAt = this.#feed.now()
    const { epoch, log: updates } = log.snapshot()
    return { epoch, log: updates, transcriptStatus: 'ok', transcriptTruncated: truncated }
  }

  async #backfill(path: string): Promise<HeldHistory | undefined> {
    if (!this.#followsLines) {
      const history = new HeldHistory(this.#feed)
      await this.#replay(path, history)
      return this.#status === 'ok' ? history : undefined
    }
    const read = await backfill(this.#feed, path, this.#reading.follower.cursor.lineEnd, this.#shouldStop)
    if (!read) return undefined
    // The translator goes on from the state in which the history ends.
    this.#reading.toolUseCache = read.toolUseCache
    const { turns } = read.history
    if (this.#phase !== 'running') turns.pass(this.#feed.transcripts.flush?.(read.toolUseCache) ?? [], turns.lastAt)
    return read.history
  }

  #emptyHistory(epoch: 'empty' | 'unavailable', transcriptStatus: string = this.#status): History {
    return { epoch: `transcript:${epoch}`, log: [], transcriptStatus, transcriptTruncated: false }
  }

  #flushPendingClosure(): void {
    const [history, closure, isOver] = [this.#history, this.#pendingClosure, this.#phase === 'terminated']
    const { position, lineEnd } = this.#reading.follower.cursor
    if (!closure || !history?.turns.emittedAny) return
    if (!isOver && (this.#status !== 'ok' || position !== lineEnd)) return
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
      this.#resetOwed = 'when-changed'
    }
    if (this.#resetOwed === 'when-readable' && this.#status === 'ok') {
      this.#resetOwed = undefined
      stream.reset()
    }
    if (kind !== 'unwatched') this.#unwatchedSince = undefined
    else if (now() - (this.#unwatchedSince ??= now()) >= graceMs) {
      this.#unwatchedSince = Infinity
      this.#reporter.guard('external transcript unwatched report failed', () => onUnwatched?.())
    }
  }
}
