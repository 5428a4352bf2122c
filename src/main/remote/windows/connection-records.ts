/*
 * Keeps one record per connection id and uses it to bring the windows of that connection onto the
 * same server process. When bound reports a window with a new token, the record takes that token,
 * and windows still bound to the old one join its waiting map. A single chain per record hands
 * waiting windows to the follow port one at a time; a failure leads to a retry or a landing page.
 * The running operation and the health probe hang on the same record, and changes to them reach
 * the windows through notify. A record lasts until no window, operation or chain needs it.
 */
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type {
  BuildIds,
  ServerAction,
  VersionMismatch,
  WindowConnectionState,
} from '#common/remote/window-connection-state.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { RemoteBinding } from '../../windows/first-load.ts'
import {
  createRecord,
  daemonOf,
  type ConnectionRecord,
  type Following,
  type LandingReason,
  type Operation,
  type OperationKind,
  type RetryEntry,
  type WaitEntry,
} from './connection-record.ts'
import type { HealthEvent, HealthProbe, HealthTarget } from './health-probe.ts'

/**
 * With start the caller owns the operation and has to call end: until then other requests are
 * answered join or busy, and whoever awaits done stays waiting.
 */
export type ConnectDecision =
  | { kind: 'join'; done: Promise<void> }
  | { kind: 'busy'; running: OperationKind; done: Promise<void> }
  | {
      kind: 'start'
      operation: Operation
      setCancel(cancel: () => boolean): void
      /** `except`: this window isn't told. */
      end(options?: { except?: number }): void
    }

export interface RecordPorts {
  getBinding(windowId: number): RemoteBinding | undefined
  boundWindows(): Iterable<number>
  /** What is composed for the window has changed. */
  notify(windowId: number): void
  isExiting(): boolean
  /**
   * Before it answers attached, the window must have been reported to bound, since that is what
   * takes it off the waiting map. The chain doesn't do so itself and would pick the window again.
   */
  follow(
    windowId: number,
    configId: string,
    entry: WaitEntry,
    signal: AbortSignal,
  ): Promise<'attached' | 'superseded' | 'cancelled'>
  /** Settles when the window may be tried again. Nothing to give up. */
  followRetry(
    windowId: number,
    configId: string,
    failures: number,
    error: unknown,
    signal: AbortSignal,
  ): Promise<unknown> | undefined
  /** Gives a window that can't follow a page that says so. Answers the window that took its place. */
  landSafely(windowId: number, configId: string, entry: WaitEntry, reason: LandingReason): number | undefined
  createHealthProbe(target: HealthTarget, onEvent: (event: HealthEvent) => void): HealthProbe
  /** The connection is to be made anew. */
  onDegraded(configId: string): void
  log: ScopedLogger
}

/**
 * Knows for each connection which server its windows are bound to, what is being done to that, and which windows have
 * still to follow it.
 */
export class ConnectionRecords {
  readonly #records = new Map<string, ConnectionRecord>()
  readonly #ports: RecordPorts
  /**
   * Goes to false once, in stopHealthProbing, and is not set back.
   */
  #probesHealth = true

  constructor(ports: RecordPorts) {
    this.#ports = ports
  }

  /**
   * Takes in the new binding of a window, or undefined when it has none. The getBinding and
   * boundWindows ports must answer the new state already, because the search for stale windows,
   * the probe and the idle check read it from there.
   */
  bound(windowId: number, binding: RemoteBinding | undefined): void {
    for (const record of this.#records.values()) {
      record.waiting.delete(windowId)
      this.#dropRetry(record, windowId)
      // Leaving one connection for another may take the last window from the old record. A Map
      // allows its current entry to be deleted during the loop.
      if (record.configId !== binding?.config.id) this.#forgetIdle(record)
    }
    if (!binding) return
    const record = this.#ensure(binding.config.id)
    const wasDegraded = record.degraded
    record.degraded = false
    const daemon = daemonOf(binding)
    const isNew = record.daemon !== daemon
    if (isNew) {
      const hadDaemon = record.daemon !== undefined
      // Has to come before the stale windows are queued: isStale compares their tokens with this
      // one. The facts below belong to the old process and go with it.
      record.daemon = daemon
      record.buildIds = undefined
      record.versionMismatch = undefined
      record.rtt = null
      this.#stopHealth(record)
      if (hadDaemon) this.#queueStale(record, windowId)
    }
    // Fills only an empty value, so a figure from the probe or an earlier window stays. With 12.6
    // the record gets 13, and a second window that brings 40 leaves it at 13.
    record.rtt ??= binding.roundTripMs === undefined ? null : Math.round(binding.roundTripMs)
    if (isNew || wasDegraded) this.#notify(record, windowId)
    this.ensureHealth(record)
    if (record.waiting.size > 0) void this.runChain(record)
  }

  #queueStale(record: ConnectionRecord, except: number): void {
    for (const id of this.currentWindows(record.configId)) {
      const previous = this.#ports.getBinding(id)!
      // A window that waits already keeps its entry, since that tells which surface it shows now.
      if (id !== except && this.isStale(id) && !record.waiting.has(id))
        record.waiting.set(id, { surface: 'remote', previous })
    }
  }

  /**
   * Nothing is awaited between the look at the running operation and the setting of the new one,
   * so two callers can't both get start.
   */
  request(configId: string, kind: OperationKind, actingWindowId: number | undefined): ConnectDecision {
    const record = this.#ensure(configId)
    const running = record.operation
    if (running?.kind === kind) return { kind: 'join', done: running.done }
    if (running) return { kind: 'busy', running: running.kind, done: running.done }

    const { promise: done, resolve: settle } = Promise.withResolvers<void>()
    // The operation is handed out before its owner knows how to cancel it. It calls through this
    // variable, so a function given later takes effect, and until then cancel answers false.
    let cancel = () => false
    const operation: Operation = { kind, actingWindowId, startedAt: Date.now(), done, cancel: () => cancel() }
    record.operation = operation
    this.#notify(record)
    return {
      kind: 'start',
      operation,
      setCancel: (given) => void (cancel = given),
      end: ({ except } = {}) => {
        // A second call to end finds another operation here, or none, and leaves the record alone.
        if (record.operation === operation) {
          record.operation = undefined
          this.#notify(record, except)
          this.#forgetIdle(record)
        }
        // Settled after the record is free, so that whoever awaited done can make a request of its
        // own at once.
        settle()
      },
    }
  }

  /** Ends whatever the window waits for. Answers whether there was anything. */
  cancel(windowId: number): boolean {
    // A running follow comes first, then a scheduled retry, and last the operation in which the
    // window acts.
    for (const record of this.#records.values()) {
      const { following, retrying } = record
      if (following?.windowId === windowId && !following.stop) {
        following.stop = 'cancelled'
        // This only gives the signal. The window gets its page in #followOne, once the follow has
        // settled.
        following.abort.abort()
        return true
      }
      const entry = record.waiting.get(windowId)
      // A window that is queued but has no retry scheduled is not ended here; the operation it
      // acts in may still be.
      if (!entry || !retrying.has(windowId)) continue
      this.#dropRetry(record, windowId)
      if (this.#ports.isExiting()) record.waiting.delete(windowId)
      else this.#land(record, windowId, {})
      return true
    }
    return this.operationFor(windowId)?.cancel() ?? false
  }

  /** Adds what is known of the server to the state of one of its windows. */
  compose(windowId: number, state: WindowConnectionState): WindowConnectionState {
    const configId = this.#ports.getBinding(windowId)?.config.id
    const record = configId === undefined ? undefined : this.#records.get(configId)
    const { buildIds, versionMismatch } = record ?? {}
    // Looked up by the config in the state and not by the binding, so a window that is not bound
    // yet also sees what is being done to the server.
    const action = state.config && this.serverAction(state.config.id, windowId)
    // The figure was measured on the newest process, so a window still on the old one gets null.
    const rtt = record && !this.isStale(windowId) ? record.rtt : null
    if (!buildIds && !versionMismatch && !action && rtt === state.rtt) return state
    return {
      ...state,
      rtt,
      ...(buildIds && { buildIds }),
      ...(versionMismatch && { versionMismatch }),
      ...(action && { serverAction: action }),
    }
  }

  /** What the person sees being done to the server. */
  serverAction(configId: string, windowId?: number): ServerAction | undefined {
    const operation = this.operation(configId)
    if (!operation || operation.kind === 'reconnect') return undefined
    // Without the check for undefined, a call with no window would match an operation that has no
    // acting window.
    return { kind: operation.kind, startedHere: windowId !== undefined && operation.actingWindowId === windowId }
  }

  operation(configId: string): Operation | undefined {
    return this.#records.get(configId)?.operation
  }

  /** The one in which this window acts. */
  operationFor(windowId: number): Operation | undefined {
    return this.#find((record) => record.operation?.actingWindowId === windowId)?.operation
  }

  isDegraded(configId: string): boolean {
    return this.#records.get(configId)?.degraded ?? false
  }

  /**
   * Works once per outage: the flag stays until a window is bound or followWithoutReconnect clears
   * it. It is set before the ports are called, so a call back into here returns at once. The chain
   * stops at the flag too, and its windows stay in waiting for the next one.
   */
  degrade(configId: string): void {
    const record = this.#records.get(configId)
    if (!record || record.degraded) return
    record.degraded = true
    this.#stopHealth(record)
    this.#notify(record)
    this.#ports.onDegraded(configId)
  }

  /** The window is still bound to a process that another one has replaced. */
  isStale(windowId: number): boolean {
    // A window with no binding, or whose connection has no known process, does not count as stale.
    const binding = this.#ports.getBinding(windowId)
    const daemon = binding && this.#records.get(binding.config.id)?.daemon
    return daemon !== undefined && daemonOf(binding!) !== daemon
  }

  /** No window is left that could dial for the others, so each that waits tries by itself. */
  followWithoutReconnect(configId: string): void {
    const record = this.#records.get(configId)
    if (!record) return
    // The chain does nothing while this flag is set, so it has to be cleared first.
    record.degraded = false
    if (record.waiting.size > 0) void this.runChain(record)
  }

  currentWindows(configId: string): number[] {
    return [...this.#ports.boundWindows()].filter((id) => this.#ports.getBinding(id)?.config.id === configId)
  }

  /** The settings with which the connection of its present windows was made. */
  currentConfig(configId: string): ConnectionConfig | undefined {
    const windows = this.currentWindows(configId)
    // Prefers a window on the newest process. While all are stale, the first one has to do.
    const current = windows.find((id) => !this.isStale(id)) ?? windows[0]
    return current === undefined ? undefined : this.#ports.getBinding(current)?.config
  }

  /** The connection that the window waits for. */
  waitingOn(windowId: number): string | undefined {
    return this.#find(({ waiting }) => waiting.has(windowId))?.configId
  }

  wait(windowId: number, configId: string, entry: WaitEntry): void {
    const record = this.#ensure(configId)
    record.waiting.set(windowId, entry)
    this.#ports.notify(windowId)
    void this.runChain(record)
  }

  /** The window has something else to show. */
  leave(windowId: number): void {
    for (const record of this.#records.values()) {
      // With the entry gone and the stop reason set to left, #followOne neither puts the window
      // back nor gives it a page.
      record.waiting.delete(windowId)
      this.#dropRetry(record, windowId)
      const { following } = record
      if (following?.windowId === windowId && !following.stop) {
        following.stop = 'left'
        following.abort.abort()
      }
      this.#forgetIdle(record)
    }
  }

  followingWindow(configId: string): number | undefined {
    return this.#records.get(configId)?.following?.windowId
  }

  /** Nobody will bring these windows back to the server: they get a page that says so. */
  giveUp(configId: string, windowIds: readonly number[], reason: LandingReason): void {
    const record = this.#ensure(configId)
    for (const id of windowIds) {
      const previous = this.#ports.getBinding(id)
      // #land acts only on windows in the waiting map, so a bound window has to be entered there
      // first. One that is neither bound nor waiting is passed over.
      if (previous && !record.waiting.has(id)) record.waiting.set(id, { surface: 'remote', previous })
      this.#land(record, id, reason)
    }
    this.#forgetIdle(record)
  }

  /** All windows that show the server, or are to. */
  allWindows(configId: string): number[] {
    // A stale window is both bound and waiting, and the Set keeps it from being told twice.
    return [...new Set([...this.currentWindows(configId), ...(this.#records.get(configId)?.waiting.keys() ?? [])])]
  }

  /** The server is being stopped: nobody follows it any more. */
  stopFollowing(configId: string): void {
    const record = this.#records.get(configId)
    // The flag below is cleared when a chain ends. Set without a chain, it would make the next one
    // land all its windows.
    if (!record?.chain) return
    record.stopping = true
    if (record.following && !record.following.stop) {
      record.following.stop = 'stopped'
      record.following.abort.abort()
    }
    // The chain may be asleep until a retry is due and would not see the flag before that.
    record.wake?.()
  }

  setBuildIds(configId: string, buildIds: BuildIds): void {
    const record = this.#ensure(configId)
    record.buildIds = buildIds
    this.#notify(record)
  }

  setVersionMismatch(configId: string, versionMismatch: VersionMismatch): void {
    const record = this.#ensure(configId)
    record.versionMismatch = versionMismatch
    this.#notify(record)
  }

  facts(configId: string): Pick<ConnectionRecord, 'rtt' | 'buildIds' | 'versionMismatch'> | undefined {
    return this.#records.get(configId)
  }

  /**
   * Keeps one probe per record. The present one stays as long as some window uses its base URL;
   * otherwise a new one is aimed at the first window on the newest process.
   */
  ensureHealth(record: ConnectionRecord): void {
    const { configId, health } = record
    const bindings = this.currentWindows(configId).map((id) => this.#ports.getBinding(id)!)
    const [first] = bindings.filter((binding) => daemonOf(binding) === record.daemon)
    if (health && bindings.some(({ baseUrl }) => baseUrl === health.baseUrl)) return
    this.#stopHealth(record)
    if (!first || this.#ports.isExiting() || !this.#probesHealth || record.degraded) return
    const { baseUrl, daemonStarted: expectedStart, roundTripMs } = first
    // The port must not report an event during this call, because probe has no value until it
    // returns.
    const probe = this.#ports.createHealthProbe({ baseUrl, expectedStart, roundTripMs }, (event) =>
      this.onHealth(configId, probe, event),
    )
    record.health = probe
  }

  onHealth(configId: string, probe: HealthProbe, event: HealthEvent): void {
    const record = this.#records.get(configId)
    // A probe that was stopped or replaced may still report, and its news must not degrade the
    // server that came after.
    if (record?.health !== probe) return
    if (event.kind === 'healthy') {
      if (record.rtt === event.rtt) return
      record.rtt = event.rtt
      return this.#notify(record)
    }
    if (event.kind === 'restarted') this.#ports.log.warn('health probe saw the daemon restart', { configId })
    else {
      const { consecutiveFailures, lastError } = event
      this.#ports.log.warn('health probe gave up on the daemon', { configId, consecutiveFailures, lastError })
    }
    this.degrade(configId)
  }

  /** Something suggests that the server is gone: it is asked at once. */
  hurryHealth(configId: string): void {
    this.#records.get(configId)?.health?.hurry()
  }

  /** Before the program ends. */
  stopHealthProbing(): void {
    this.#probesHealth = false
    this.#records.forEach((record) => this.#stopHealth(record))
  }

  /** Takes the waiting windows to the server, one after the other. */
  runChain(record: ConnectionRecord): Promise<void> {
    // The first await in #runChain matters here: it makes sure that the chain is stored before the
    // code at its end clears it. Without it, a chain with nothing to do would leave its settled
    // promise behind, and no other could start.
    return (record.chain ??= this.#runChain(record))
  }

  async #runChain(record: ConnectionRecord): Promise<void> {
    // Whoever waits is often about to add a second window.
    await Promise.resolve()
    const { waiting, retrying } = record
    const tried = new Set<number>()
    while (!this.#ports.isExiting() && !record.degraded) {
      if (record.stopping) {
        for (const windowId of waiting.keys()) this.#land(record, windowId, { cause: 'stopped' })
        break
      }
      // A window with no retry entry gives undefined and may go, as may one whose retry is due.
      // Only due === false holds it back.
      const windowId = [...waiting.keys()].find((id) => !tried.has(id) && retrying.get(id)?.due !== false)
      if (windowId === undefined) {
        if (retrying.size === 0) break
        // No await lies between the search above and this line, so a retry can't come due
        // unnoticed in between. Besides a due retry, #dropRetry and stopFollowing end the wait.
        await new Promise<void>((resolve) => (record.wake = resolve))
        record.wake = undefined
        continue
      }
      tried.add(windowId)
      if (await this.#followOne(record, windowId, tried)) break
    }
    retrying.forEach(({ abort }) => abort.abort())
    retrying.clear()
    record.stopping = false
    // Cleared before the idle check, which keeps any record that has a chain.
    record.chain = undefined
    this.#forgetIdle(record)
  }

  /** Answers whether the chain ends with it. */
  async #followOne(record: ConnectionRecord, windowId: number, tried: Set<number>): Promise<boolean> {
    const { waiting, configId } = record
    // Held on to because bound may take the window off the map during the follow. A cancelled or
    // stopped window is put back with it, as #land needs an entry.
    const entry = waiting.get(windowId)!
    const following: Following = { windowId, abort: new AbortController(), stop: undefined }
    record.following = following
    const outcome = await this.#ports.follow(windowId, configId, entry, following.abort.signal).then(
      (answer) => ({ answer, error: undefined }),
      (error: unknown) => ({ answer: 'failed' as const, error }),
    )
    record.following = undefined
    if (this.#ports.isExiting()) return true

    // The stop reason is looked at before the answer, so a window cancelled just as its follow
    // succeeds is landed all the same.
    const { stop } = following
    if (stop === 'left') return false
    if (stop === 'stopped') {
      waiting.set(windowId, entry)
      for (const id of waiting.keys()) this.#land(record, id, { cause: 'stopped' })
      return true
    }
    if (stop === 'cancelled' || outcome.answer === 'cancelled') {
      waiting.set(windowId, entry)
      this.#land(record, windowId, {})
    } else if (outcome.answer === 'superseded') {
      this.#dropRetry(record, windowId)
      waiting.delete(windowId)
    } else if (outcome.answer === 'failed') {
      // The retry entry stays in place during the try, so the count goes on from it: 1 after the
      // first failure, then 2, then 3.
      const failures = (record.retrying.get(windowId)?.failures ?? 0) + 1
      if (!waiting.has(windowId)) this.#dropRetry(record, windowId)
      else if (this.scheduleRetry(record, windowId, failures, outcome.error)) tried.delete(windowId)
      else {
        // A window that took the place of this one counts as tried, or the chain might send it
        // straight after the same server.
        const replacement = this.#land(record, windowId, { error: errorMessage(outcome.error) })
        if (replacement !== undefined) tried.add(replacement)
      }
    } else {
      // The server may change once more before the others have followed, and this window waits again.
      tried.delete(windowId)
    }
    return false
  }

  scheduleRetry(record: ConnectionRecord, windowId: number, failures: number, error: unknown): boolean {
    if (!record.waiting.has(windowId)) return false
    const abort = new AbortController()
    // Asked before the old retry is dropped. Without a further retry the answer is false, and the
    // caller has to land the window.
    const due = this.#ports.followRetry(windowId, record.configId, failures, error, abort.signal)
    if (!due) return false
    this.#dropRetry(record, windowId)
    const entry: RetryEntry = { failures, abort, due: false }
    record.retrying.set(windowId, entry)
    const wake = () => {
      // Only the entry that is still in the map may come due, so a late promise of an earlier
      // retry can't release a newer one.
      if (record.retrying.get(windowId) !== entry || abort.signal.aborted) return
      entry.due = true
      record.wake?.()
    }
    // A rejected promise makes the retry due just as a fulfilled one does.
    due.then(wake, wake)
    return true
  }

  #land(record: ConnectionRecord, windowId: number, reason: LandingReason): number | undefined {
    const entry = record.waiting.get(windowId)
    this.#dropRetry(record, windowId)
    // Removed before the port is called, so landing the same window twice does nothing the second
    // time.
    record.waiting.delete(windowId)
    return entry && this.#ports.landSafely(windowId, record.configId, entry, reason)
  }

  #dropRetry(record: ConnectionRecord, windowId: number): void {
    const entry = record.retrying.get(windowId)
    if (!entry) return
    // Deleted before the abort, so that a promise settled by it finds no entry. The chain is then
    // woken to count again: if this was the last retry, nothing else would end its sleep.
    record.retrying.delete(windowId)
    entry.abort.abort()
    record.wake?.()
  }

  #stopHealth(record: ConnectionRecord): void {
    record.health?.stop()
    // Clearing the field is also what makes onHealth ignore later events of this probe.
    record.health = undefined
  }

  #notify(record: ConnectionRecord, except?: number): void {
    for (const id of this.allWindows(record.configId)) if (id !== except) this.#ports.notify(id)
  }

  #ensure(configId: string): ConnectionRecord {
    return this.#records.getOrInsertComputed(configId, () => createRecord(configId))
  }

  #find(test: (record: ConnectionRecord) => boolean): ConnectionRecord | undefined {
    return this.#records.values().find(test)
  }

  /**
   * Called wherever the last user of a record may have gone. A bound window, a waiting one, an
   * operation or a chain each keep it.
   */
  #forgetIdle(record: ConnectionRecord): void {
    const { operation, waiting, chain, configId } = record
    if (operation || waiting.size > 0 || chain || this.currentWindows(configId).length > 0) return
    this.#stopHealth(record)
    // The caller may hold a record that was forgotten before, and a newer one under the same id
    // must stay.
    if (this.#records.get(configId) === record) this.#records.delete(configId)
  }
}
