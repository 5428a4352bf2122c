/*
 * Tracks runs in memory, in the settings and in files, and turns their sealed requests into
 * signals and activity reports. A run begins in `prepareRun`, or is loaded from the settings and
 * stays inactive until `restoreOriginalRun`. Its events count once its root process is known. An
 * event is opened, numbered and stored before it goes to `onEvent`; its receiver can pass it to
 * `admitBoundary`, which confirms the activity up to that number. `seal` ends a run, while
 * `shutdown` leaves it stored for the next back end.
 */
import { randomBytes, randomUUID } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import { isRecord, parseJson, recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import type { TerminalHookSignal } from '#backend/agents/adapters/hooks/hook-event.ts'
import type { PreparedNativeHookRun } from '#backend/agents/adapters/members/hooks.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { probeProcessIdentity, type ProcessIdentity } from '#backend/foundation/processes/identity.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { nativeHookRunPrefix } from '#backend/storage/settings.ts'
import { nativeHooksPath } from '../hook-router.ts'
import type {
  LiveReceiptRun,
  NativeHookActivity,
  NativeHookOwner,
  NativeHookRunInput,
  OriginalRun,
  OwnedNativeHooks,
  RootOptions,
} from '../terminal-hooks.ts'
import { digestOf, type EnvelopeCodec, type RunDescriptor } from './envelope-codec.ts'
import {
  isActivityUnconfirmed,
  parseLossReport,
  parseNativeHookRun,
  parseSealedEvent,
  receiveEvent,
  type NativeHookRun,
  type SealedEvent,
} from './native-hook-run.ts'
import { createRunFiles } from './run-files.ts'

export interface NativeHookRunStoreOptions {
  db: AppDatabase
  logger: ScopedLogger
  directory: string
  codec: EnvelopeCodec
  /** The hook server's port; undefined while it is stopped. */
  port: () => number | undefined
  /** Makes sure that the module is there by which programs send events, and answers its address. */
  relayModuleUrl: () => string
  /**
   * Without a signal nothing is handed on, though the event's number is used up.
   */
  parseEvent: (adapterId: string, sealed: SealedEvent) => TerminalHookSignal | null | undefined
  onEvent: (adapterId: string, event: TerminalHookSignal) => void
  onActivity: (report: NativeHookActivity) => void
}

/** A run with what this back end knows of it. */
interface KeptRun {
  run: NativeHookRun
  /** This back end has prepared or restored the run. */
  active: boolean
  /**
   * The run must not take effect yet: it has no live pid, but requests wait for it instead of
   * being refused at once.
   */
  deferred: boolean
  /** Identifies the latest look at the root process: when two overlap, only the later one counts. */
  observation?: object
  /**
   * Keeps the file watcher and a request from reading the same loss file at once.
   */
  readingLoss?: boolean
}

/**
 * A request waits through at most 80 steps of 25 ms.
 */
const rootWaitMs = 2000
const rootWaitStepMs = 25

/** Keeps the launches whose programs send sealed, numbered events, across restarts of the back end. */
export class NativeHookRunStore implements OwnedNativeHooks {
  readonly #options: NativeHookRunStoreOptions
  readonly #files: ReturnType<typeof createRunFiles>
  readonly #runs = new Map<string, KeptRun>()
  /** By the `delivery` of an event, which copies of the event share and nobody outside can make. */
  readonly #receipts = new WeakMap<object, { kept: KeptRun; seq: number; handle: string }>()
  readonly #dropListeners = new Set<(runId: string) => void>()
  /**
   * Set when a new run cannot be stored. It is not reset, so this store then prepares, restores
   * and accepts nothing more.
   */
  #failed = false
  #shutDown = false

  constructor(options: NativeHookRunStoreOptions) {
    const { db, directory, logger } = options
    this.#options = options
    this.#files = createRunFiles(directory, {
      logger,
      onLossFile: (isOf) => {
        // The promise can be left alone, because `#readLossFile` logs its own failures.
        for (const [runId, kept] of this.#runs) if (isOf(runId)) void this.#readLossFile(kept)
      },
    })
    for (const { key, value } of db.getSettingsByPrefix(nativeHookRunPrefix)) {
      const run = parseNativeHookRun(parseJson(value))
      // Loaded runs start inactive, as nobody has shown yet that their processes still run.
      // Entries that are unreadable, sealed or without a session are deleted.
      if (run && !run.sealed && db.getSessionMetadata(run.sessionId)) {
        this.#runs.set(run.runId, { run, active: false, deferred: false })
      } else {
        db.deleteSetting(key)
        if (run) this.#files.remove(run.runId)
      }
    }
  }

  /**
   * Writes the descriptor, stores the run and then enters it in memory. It throws for a run id in
   * use, an empty launch proof, or a stopped server.
   */
  prepareRun(input: NativeHookRunInput): PreparedNativeHookRun {
    const { runId } = input
    if (!this.#works || this.#runs.has(runId) || !input.originalLaunchProof) {
      throw new Error('Native hook run cannot be prepared')
    }
    const relayModuleUrl = this.#options.relayModuleUrl()
    // The token leaves here once, in the answer; the run keeps its digest. The epoch has to be
    // named again to restore the run.
    const [token, epoch] = [randomBytes(32).toString('hex'), randomUUID()]
    const run = { ...input, epoch, tokenDigest: digestOf(token), sealed: false, lastSeq: 0, receipts: [], gaps: [] }
    const url = this.#writeDescriptor(run)
    try {
      this.#store(run)
    } catch (err) {
      this.#failed = true
      this.#files.remove(runId)
      throw err
    }
    const kept = { run, active: true, deferred: false }
    this.#runs.set(runId, kept)
    // The caller may be inside a transaction that still fails. Transactions are synchronous, so by
    // the time the microtask runs, the stored entry is either there for good or gone.
    if (!input.ephemeral) queueMicrotask(() => this.#dropIfRolledBack(kept))
    return { url, token, runId, epoch, endpointFile: this.#files.descriptorPath(runId), relayModuleUrl }
  }

  /** Calls the listener when a prepared run is dropped, because its launch was rolled back. @uncalled */
  onRunDropped(listener: (runId: string) => void): () => void {
    this.#dropListeners.add(listener)
    return () => void this.#dropListeners.delete(listener)
  }

  /**
   * Ties an active run to its process, or checks it again. With `deferActivation` the run takes no
   * effect until a later call without it.
   */
  async observeRoot(runId: string, pid: number, options: RootOptions = {}): Promise<void> {
    const kept = this.#runs.get(runId)
    if (!kept?.active || !isOpen(kept.run) || !isPid(pid)) throw new Error('Native hook run is inactive')
    const { run } = kept
    const { deferActivation, rootIdentity, orbiterIncarnation } = options
    // Set before the probe, so that no event is taken while it is under way.
    if (deferActivation) kept.deferred = true
    const root = await this.#readRoot(kept, pid)
    const isOurs =
      root &&
      isProcess(rootIdentity, root) &&
      isProcess(run.root, root) &&
      fits(run.orbiterIncarnation, orbiterIncarnation)
    // The run may have been sealed or suspended during the probe, so it is checked again.
    if (!isOurs || !isOpen(run)) throw new Error('Native hook root could not be observed')
    this.#change(run, { root, orbiterIncarnation })
    if (!deferActivation) kept.deferred = false
  }

  /**
   * Makes a loaded or suspended run active again, if the caller can describe it exactly and its
   * process is still the same one.
   */
  async restoreOriginalRun(runId: string, original: OriginalRun): Promise<void> {
    const kept = this.#runs.get(runId)
    if (!this.#works || !kept || !describes(original, kept.run)) {
      throw new Error('Original native hook run could not be restored')
    }
    const { run } = kept
    const { rootIdentity, orbiterIncarnation } = original
    // A loaded run is not active, so without this its requests would be refused during the probe
    // instead of waiting.
    kept.deferred = true
    const reading = this.#readRoot(kept, rootIdentity.pid)
    // `#readRoot` sets the observation before its first await, so this is the one that belongs to
    // this call.
    const { observation } = kept
    const root = await reading
    if (!root || !isProcess(rootIdentity, root) || !describes(original, run)) {
      // If a later look has begun, the deferral is now its own and must stay.
      if (kept.observation === observation) kept.deferred = false
      throw new Error('Original native hook root is unavailable')
    }
    // Clearing `suspended` opens the run again; nothing else here does that.
    this.#change(run, { root, orbiterIncarnation, suspended: undefined })
    // The port may have changed since the descriptor was written, and the program finds the server
    // by it.
    this.#writeDescriptor(run)
    kept.active = true
    if (original.deferActivation) return
    kept.deferred = false
    // The first report rests on the stored numbers; the loss file may then add what was lost while
    // no back end listened.
    this.#settle(kept)
    await this.#readLossFile(kept)
  }

  /**
   * Marks the run object itself before dropping it, because waits in flight still hold that object
   * and check it.
   */
  seal(runId: string): void {
    const kept = this.#runs.get(runId)
    if (!kept || this.#shutDown) return
    // Nothing is ever asked of a sealed run again, so its key need not stay on the disk.
    Object.assign(kept.run, { sealed: true, retiredAt: Date.now() })
    this.#forget(runId)
    this.#options.db.deleteSetting(keyOf(runId))
  }

  /**
   * Replaces the incarnation without comparing it. `observeRoot` and `restoreOriginalRun` compare
   * with the new one from then on.
   */
  handoff(runId: string, incarnationId: string): void {
    const run = this.#runs.get(runId)?.run
    if (run && !this.#shutDown) this.#change(run, { orbiterIncarnation: incarnationId })
  }

  /**
   * The run stays stored but accepts no events until `restoreOriginalRun` lifts this.
   */
  suspend(runId: string): void {
    const run = this.#runs.get(runId)?.run
    if (run && !this.#shutDown) this.#change(run, { suspended: true })
  }

  /** Answers a sealed request with a sealed answer. Undefined refuses it. */
  async handleRequest(body: unknown): Promise<JsonRecord | undefined> {
    const { codec, port } = this.#options
    // Accepting a request can take a while. If the server has stopped or changed its port by then,
    // no answer is sealed.
    const portBefore = port()
    // The run id is read before the seal is checked, but it merely picks the key to check with.
    const kept = this.#runs.get(textOf(recordOf(body)?.runId) ?? '')
    if (!this.#works || !isRecord(body) || !kept || portBefore === undefined) return undefined
    const descriptor = this.#descriptorOf(kept.run)
    let request: JsonRecord
    try {
      request = codec.openRequest(descriptor, body)
    } catch {
      return undefined
    }
    // Losses noted in the file must be known before an event is taken, or the event could be
    // reported as confirmed despite them.
    if (request.kind !== 'loss') await this.#readLossFile(kept)
    const isAccepted = await (request.kind === 'loss'
      ? this.#recordLoss(kept, request)
      : this.#takeEvent(kept, request))
    return isAccepted && port() === portBefore ? codec.sealAck(descriptor, body) : undefined
  }

  /**
   * Answers the run even after it has ended; `liveReceiptRun` is the one that asks for a live
   * process.
   */
  receiptRun(event: object): Readonly<NativeHookRun> | undefined {
    return this.#receiptOf(event)?.kept.run
  }

  liveReceiptRun(event: object): LiveReceiptRun | undefined {
    const receipt = this.#receiptOf(event)
    const hostPid = receipt && this.#livePid(receipt.kept)
    return receipt && hostPid ? { ...ownerOf(receipt.kept.run), handle: receipt.handle, hostPid } : undefined
  }

  /**
   * Confirms the activity up to a turn's beginning or end. The event must carry a delivery of this
   * store, and its run must be live and belong to the session.
   */
  admitBoundary(event: TerminalHookSignal, sessionId: string, isCurrent: () => boolean): boolean {
    const receipt = this.#receiptOf(event)
    if (!receipt || this.liveReceiptRun(event)?.sessionId !== sessionId || !isCurrent()) return false
    const { kept, seq } = receipt
    const { run } = kept
    // With a loss up to 4, boundary 4 is refused and 5 is admitted. If event 8 has already left a
    // gap of 6 to 7, admitting 5 succeeds but the activity stays unconfirmed, as 7 is above 5.
    if (run.mode === 'suppress' || seq <= Math.max(run.loss?.to ?? 0, run.confirmedSeq ?? 0)) return false
    try {
      this.#change(run, { confirmedSeq: seq })
    } catch (err) {
      this.#options.logger.warn('native hook lifecycle confirmation could not be persisted', {
        runId: run.runId,
        seq,
        err,
      })
      return false
    }
    // An admitted boundary stays admitted, but is not reported if it has ceased to be current.
    if (isCurrent()) this.#settle(kept)
    return true
  }

  /**
   * Seals nothing, so that the stored runs can be restored later. Waits in flight end, since they
   * check the flag.
   */
  shutdown(): void {
    this.#shutDown = true
    this.#files.stopWatching()
  }

  get #works(): boolean {
    return !this.#failed && !this.#shutDown
  }

  #receiptOf(event: object) {
    const delivery = recordOf(recordOf(event)?.delivery)
    return delivery && this.#receipts.get(delivery)
  }

  /**
   * The one test of whether a run takes effect; requests, receipts and reports all go through it.
   */
  #livePid({ run, active, deferred }: KeptRun): number | undefined {
    return active && !deferred && isOpen(run) && !this.#shutDown ? run.root?.pid : undefined
  }

  /** Waits for the run's root process: a program may post before its launch has told which process it is. */
  async #awaitRoot(kept: KeptRun): Promise<number | undefined> {
    const isEligible = () => (kept.active || kept.deferred) && isOpen(kept.run) && !this.#shutDown
    for (let waited = 0; waited < rootWaitMs && isEligible() && !this.#livePid(kept); waited += rootWaitStepMs) {
      // The unreferenced timer does not keep the back end from exiting.
      await sleep(rootWaitStepMs, undefined, { ref: false })
    }
    return this.#livePid(kept)
  }

  /** Looks at the root process. Undefined when it isn't found, and when a later look has overtaken this one. */
  async #readRoot(kept: KeptRun, pid: number): Promise<ProcessIdentity | undefined> {
    // A fresh object marks this look as the latest, which makes an earlier one that is still
    // waiting answer undefined.
    const observation = (kept.observation = {})
    const probe = await probeProcessIdentity(pid)
    const isCurrent = kept.observation === observation && this.#runs.get(kept.run.runId) === kept && !this.#shutDown
    return isCurrent && probe.status === 'found' ? probe.identity : undefined
  }

  async #takeEvent(kept: KeptRun, request: JsonRecord): Promise<boolean> {
    const sealed = parseSealedEvent(request)
    if (!sealed || sealed.hostPid !== (await this.#awaitRoot(kept))) return false
    const { run } = kept
    const { seq } = sealed
    // `receiveEvent` changes what it is given, so it gets a copy. If storing then fails, the run
    // still has its old numbers and the event counts as new when it is sent again. With `lastSeq`
    // 3, event 6 is new and leaves a gap of 4 to 5.
    const numbered = { ...run }
    const outcome = receiveEvent(numbered, seq, digestOf(JSON.stringify(sealed)))
    // A repeated event is acknowledged without being handed on; a conflicting one is refused.
    if (outcome !== 'new') return outcome === 'again'
    this.#change(run, numbered)
    const parsed = run.mode === 'suppress' ? undefined : this.#options.parseEvent(run.adapterId, sealed)
    if (parsed) {
      const delivery = { id: `${run.runId}/${seq}` }
      // The receipt must exist before `onEvent`, whose receiver may call `admitBoundary` straight
      // away.
      this.#receipts.set(delivery, { kept, seq, handle: parsed.sessionId })
      this.#options.onEvent(run.adapterId, { ...parsed, pid: sealed.hostPid, nativeRunId: run.runId, delivery })
    }
    this.#settle(kept)
    return true
  }

  async #recordLoss(kept: KeptRun, posted: unknown): Promise<boolean> {
    const report = parseLossReport(posted)
    if (!report || report.hostPid !== (await this.#awaitRoot(kept))) return false
    const { revision, from, to } = report
    const digest = digestOf(JSON.stringify(report))
    const known = kept.run.loss
    // Suppose revision 2 with an end of 9 is known. Revision 1 is accepted without a change,
    // another revision 2 is refused unless it is identical, and revision 3 is refused if it ends
    // at 7, because a loss must not shrink.
    if (known && known.revision >= revision) {
      if (known.revision === revision && known.digest !== digest) return false
    } else {
      if (known && to < known.to) return false
      this.#change(kept.run, { loss: { revision, from, to, digest } })
    }
    this.#settle(kept)
    return true
  }

  async #readLossFile(kept: KeptRun): Promise<void> {
    const { run } = kept
    if (!this.#works || !kept.active || !isOpen(run) || kept.readingLoss) return
    kept.readingLoss = true
    try {
      const report = this.#options.codec.openRetainedLoss(run, this.#files.readLoss(run.runId))
      // A missing or malformed revision becomes NaN, which is not greater, so such a report is
      // skipped.
      if (report && Number(report.revision) > (run.loss?.revision ?? 0)) await this.#recordLoss(kept, report)
    } catch (err) {
      this.#options.logger.warn('native hook retained loss could not be recorded', { runId: run.runId, err })
    } finally {
      kept.readingLoss = false
    }
  }

  /**
   * Reports whether the program's activity is certain. Runs that are not live or are suppressed
   * report nothing.
   */
  #settle(kept: KeptRun): void {
    const { run } = kept
    const hostPid = this.#livePid(kept)
    if (!hostPid || run.mode === 'suppress') return
    this.#options.onActivity({ ...ownerOf(run), hostPid, unconfirmed: isActivityUnconfirmed(run) })
  }

  #descriptorOf({ runId, epoch, tokenDigest }: NativeHookRun): RunDescriptor {
    const port = this.#options.port()
    if (port === undefined) throw new Error('Native hook endpoint is unavailable')
    return { runId, epoch, tokenDigest, url: `http://127.0.0.1:${port}${nativeHooksPath}` }
  }

  #writeDescriptor(run: NativeHookRun): string {
    const descriptor = this.#descriptorOf(run)
    this.#files.writeDescriptor(run.runId, this.#options.codec.signDescriptor(descriptor))
    return descriptor.url
  }

  #store(run: NativeHookRun): void {
    const { db } = this.#options
    db.transaction(() => db.setSetting(keyOf(run.runId), JSON.stringify(run)))
  }

  /** Changes a run, in memory only once the change is stored. */
  #change(run: NativeHookRun, changes: Partial<NativeHookRun>): void {
    this.#store({ ...run, ...changes })
    Object.assign(run, changes)
  }

  #forget(runId: string): void {
    this.#runs.delete(runId)
    this.#files.remove(runId)
  }

  #dropIfRolledBack(kept: KeptRun): void {
    const { runId } = kept.run
    try {
      // The entry must still be this very run, as it may have been sealed in the meantime. A
      // stored setting means that the launch was kept.
      if (this.#runs.get(runId) !== kept || this.#options.db.getSetting(keyOf(runId)) !== undefined) return
    } catch (err) {
      this.#options.logger.warn('native hook prepared run cleanup could not be checked', { runId, err })
      // Without an answer from the database the run is kept, since it may well be committed.
      return
    }
    // Ends the waits of requests that already hold this run.
    kept.active = kept.deferred = false
    this.#forget(runId)
    for (const listener of this.#dropListeners) listener(runId)
  }
}

const keyOf = (runId: string) => nativeHookRunPrefix + digestOf(runId)
const isOpen = ({ sealed, suspended }: NativeHookRun) => !sealed && !suspended
const isPid = (pid: number) => Number.isSafeInteger(pid) && pid > 0

/** Whether two facts can be of the same run: one that is not known yet fits everything. */
const fits = (known: string | undefined, found: string | undefined) => known === undefined || known === found
/**
 * A pid can be reused by another process, so the start identity has to match too.
 */
const isProcess = (known: ProcessIdentity | undefined, found: ProcessIdentity) =>
  !known || (known.pid === found.pid && known.startIdentity === found.startIdentity)

/**
 * Picks the members one by one, so that the token's digest does not reach those who get reports.
 */
function ownerOf({ runId, sessionId, adapterId, accountId, conversationScope }: NativeHookRun): NativeHookOwner {
  return { runId, sessionId, adapterId, accountId, conversationScope }
}

/**
 * Compares the caller's facts with the stored run. Facts that the run has yet to learn, its root
 * and incarnation, fit whatever is given, but the caller must still give them. A missing mode
 * counts as `apply`.
 */
function describes(original: OriginalRun, run: NativeHookRun): boolean {
  const { rootIdentity, orbiterIncarnation } = original
  const same = ['sessionId', 'adapterId', 'accountId', 'conversationScope', 'epoch', 'originalLaunchProof'] as const
  return (
    !run.sealed &&
    isPid(rootIdentity.pid) &&
    Boolean(rootIdentity.startIdentity && orbiterIncarnation) &&
    same.every((member) => original[member] === run[member]) &&
    (original.mode ?? 'apply') === (run.mode ?? 'apply') &&
    isProcess(run.root, rootIdentity) &&
    fits(run.orbiterIncarnation, orbiterIncarnation)
  )
}
