import type { PtyExit } from '#common/orbiter/frames.ts'
import type { ScreenModel } from '#common/orbiter/screens.ts'
import type { TerminalActionReceipt, TerminalActionRequest } from '#common/terminal/actions.ts'
import type { TerminalKind, TerminalRecord } from '#common/terminal/records.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { asError } from '../orbiter-link/errors.ts'
import { OrbiterHostError } from '../orbiter-host/errors.ts'
import type { OrbiterBinding, OrbiterLaunch } from '../orbiter-host/orbiter-lifecycle.ts'
import { TerminalStartupUnconfirmedError } from '../pty/pty-session.ts'
import type { PersistedTerminalRecord, TerminalOwner } from '../pty/stored-record.ts'
import { buildTerminalLaunch } from '../pty/terminal-launch.ts'
import type { ViewedTerminal } from '../views/terminal.ts'
import { HostedActions } from './hosted-actions.ts'
import { HostedOutput } from './hosted-output.ts'
import type {
  HostedTerminal,
  HostedTerminalCallbacks,
  HostedTerminalContext,
  HostedTerminalOptions,
  OrbiterFactory,
} from './hosted-terminal.ts'
import { ScreenReads, type HostedExitScreen } from './screen-reads.ts'
import { ScreenWaits } from './screen-waits.ts'

export type CloseIntent = 'detach' | 'stop'

/** Reads what one connection brings. */
interface Pump {
  binding: OrbiterBinding
  ended: Promise<void>
}

const defaultReconnectDelayMs = 100
const maxReconnectDelayMs = 10_000

/**
 * A terminal whose program runs in an Orbiter, and goes on while there is no back end. It starts the Orbiter or finds it
 * again, keeps a connection to it, and either lets go of it or ends it.
 */
export class OrbiterPtySession implements ViewedTerminal, HostedTerminal {
  readonly id: string
  readonly incarnation: string
  readonly owner: TerminalOwner
  readonly worktreePath: string
  readonly worktreeId: string
  readonly repoId: string
  readonly taskId: string | null
  readonly label: string
  readonly shell: string
  readonly kind: TerminalKind
  readonly commandId?: string
  readonly commandLine?: string
  readonly openedBySessionId?: string
  readonly agentSessionId?: string
  readonly createdAt: string
  readonly persistent = true
  readonly endsWithOrvane: boolean
  readonly callbacks: HostedTerminalCallbacks
  readonly logger: ScopedLogger

  cols: number
  rows: number
  lastActiveAt: string
  closing = false
  /** Set by whoever asked for the stop. */
  stopped = false
  /** An interrupt was asked for, and the program may be about to end. */
  interrupting = false
  exited = false
  exitCode: number | null = null
  exitSignal: string | null = null
  exitedAt?: string
  /** What it showed at its end. */
  exitScreen?: HostedExitScreen
  agentGone = false

  readonly #options: HostedTerminalOptions
  readonly #orbiters: OrbiterFactory
  readonly #context: HostedTerminalContext
  readonly #output: HostedOutput
  readonly #actions: HostedActions
  readonly #reads: ScreenReads
  readonly #waits: ScreenWaits

  #binding: OrbiterBinding | null = null
  #activePump: Pump | null = null
  #startup: Promise<void> | undefined
  #startupCompleted = false
  #disconnected = false
  #reconnecting = false
  /** The connection is given up on purpose: its end is no reason to look for another. */
  #abandoningConnection = false
  #pendingExit: PtyExit | null = null
  #closeIntent: CloseIntent | null = null
  #detachRequested = false
  #closeLifecycle: Promise<void> | undefined
  #reconnectLifecycle: Promise<void> | undefined
  #wakeReconnect = () => {}
  #mcpParkedForDrain = false
  #isRepaintOwed = false
  #viewAttached = false

  constructor(options: HostedTerminalOptions, context: HostedTerminalContext) {
    const { owner, agent, createdAt = new Date().toISOString() } = options
    this.#options = options
    this.#context = context
    this.#orbiters = context.orbiters
    this.callbacks = context.callbacks
    this.logger = context.logger
    this.id = options.id
    this.incarnation = options.incarnation
    this.owner = owner
    this.worktreePath = options.worktreePath
    this.worktreeId = options.worktreeId
    this.repoId = options.repoId
    this.taskId = options.taskId
    this.label = options.label
    this.shell = options.shell
    this.kind = options.kind ?? 'user'
    this.commandId = options.commandId
    this.commandLine = options.commandLine
    this.openedBySessionId = options.openedBySessionId
    if (owner.kind === 'agent') this.agentSessionId = owner.agentSessionId
    this.cols = options.cols
    this.rows = options.rows
    this.createdAt = createdAt
    this.lastActiveAt = options.lastActiveAt ?? createdAt
    this.endsWithOrvane = options.endsWithOrvane ?? false

    this.#output = new HostedOutput(this, {
      colours: context.colours,
      noteExit: (exit, screen) => this.#noteAgentExit(exit, screen),
      oweRepaint: () => {
        this.#isRepaintOwed = true
        this.#repaintIfOwed()
      },
    })
    this.#actions = new HostedActions(this, {
      lastOutputSeq: () => this.#output.lastOutputSeq,
      // A shell draws its prompt again below the old one.
      repaintsOnResize: () => this.isAltScreen() || this.agentSessionId !== undefined,
      ...(agent?.inputRecorder && { recorder: agent.inputRecorder }),
    })
    this.#reads = new ScreenReads(this, this.#output)
    this.#waits = new ScreenWaits(this, this.#reads)
  }

  /** Under which its Orbiter is known. */
  get orbiterKey(): string {
    return this.owner.kind === 'agent' ? this.owner.agentSessionId : this.owner.terminalId
  }

  get connection() {
    const connection = this.#activePump?.binding.connection
    return connection?.phase === 'live' ? connection : undefined
  }

  get isReconnecting(): boolean {
    const isAttaching = this.#options.attachExisting === true && !this.#startupCompleted
    return !this.exited && (isAttaching || this.#disconnected || this.#reconnecting)
  }

  get viewAttached(): boolean {
    return this.#viewAttached
  }

  set viewAttached(isAttached: boolean) {
    this.#viewAttached = isAttached
    this.#repaintIfOwed()
  }

  /** Completes when the terminal is live. It may have been found ended. */
  start(): Promise<void> {
    this.#startup ??= this.#start()
    return this.#startup
  }

  getPid(): number | null {
    return this.exited ? null : (this.#binding?.record.agent?.pid ?? null)
  }

  // What programs and people do with the terminal

  isAltScreen(): boolean {
    return this.#output.isAltScreen
  }

  write(text: string): void {
    this.#actions.write(text)
  }

  resize(cols: number, rows: number): void {
    this.#actions.resize(cols, rows)
  }

  get supportsOrderedActions(): boolean | undefined {
    return this.#actions.orderedActionsSupported
  }

  /** The program is told another size for a moment, so that it draws itself anew. */
  get isNudging(): boolean {
    return this.#actions.isNudging
  }

  startRepaintNudge(): void {
    this.#actions.startRepaintNudge()
  }

  applyOrderedAction(
    request: TerminalActionRequest,
    settle?: (receipt: TerminalActionReceipt) => void,
  ): TerminalActionReceipt {
    return this.#actions.applyOrderedAction(request, settle)
  }

  reconcileOrderedAction(request: TerminalActionRequest): TerminalActionReceipt {
    return this.#actions.reconcileOrderedAction(request)
  }

  // What the Orbiter knows of the screen

  get screenServed(): boolean {
    // Until it is known, as with every Orbiter of ours.
    return this.#binding?.connection.supportsPtyScreenRead ?? true
  }

  get screenLinesServed(): boolean {
    return this.#binding?.connection.supportsPtyScreenLines ?? false
  }

  get screenReadable(): boolean {
    return this.connection?.supportsPtyScreenRead ?? false
  }

  get screenLinesReadable(): boolean {
    return this.connection?.supportsPtyScreenLines ?? false
  }

  get screenTextReadable(): boolean {
    return this.connection?.supportsPtyScreenText ?? false
  }

  readScreen: ScreenReads['readScreen'] = (isFresh) => this.#reads.readScreen(isFresh)
  readScreenLines: ScreenReads['readScreenLines'] = (rows, after) => this.#reads.readScreenLines(rows, after)
  readScreenText: ScreenReads['readScreenText'] = (rows) => this.#reads.readScreenText(rows)
  readProcesses: ScreenReads['readProcesses'] = () => this.#reads.readProcesses()
  watchScreen: ScreenWaits['watchScreen'] = (needle, from, listener) => this.#waits.watchScreen(needle, from, listener)

  // What is known of the terminal elsewhere

  toRecord(): TerminalRecord {
    const { exitedAt, stopped, commandId, agentSessionId, openedBySessionId, endsWithOrvane } = this
    return {
      id: this.id,
      worktreePath: this.worktreePath,
      worktreeId: this.worktreeId,
      repoId: this.repoId,
      taskId: this.taskId,
      label: this.label,
      shell: this.shell,
      createdAt: this.createdAt,
      lastActiveAt: this.lastActiveAt,
      cols: this.cols,
      rows: this.rows,
      exited: this.exited,
      closing: this.closing || this.interrupting,
      exitCode: this.exitCode,
      exitSignal: this.exitSignal,
      kind: this.kind,
      ...(exitedAt !== undefined && { exitedAt }),
      ...(stopped && { stopped }),
      ...(commandId !== undefined && { commandId }),
      ...(agentSessionId !== undefined && { agentSessionId }),
      ...(openedBySessionId !== undefined && { openedBySessionId }),
      persistent: true,
      ...(endsWithOrvane && { endsWithOrvane }),
      reconnecting: this.isReconnecting,
    }
  }

  /** What the next back end finds the terminal by. */
  recoveryState(): PersistedTerminalRecord {
    const { commandId, commandLine, openedBySessionId, agentSessionId } = this
    const { ownerRecovery, mcp } = this.#options.agent ?? {}
    return {
      ...ownerRecovery,
      kind: 'pty',
      terminalId: this.id,
      worktreePath: this.worktreePath,
      worktreeId: this.worktreeId,
      repoId: this.repoId,
      taskId: this.taskId,
      label: this.label,
      shell: this.shell,
      createdAt: this.createdAt,
      lastActiveAt: this.lastActiveAt,
      cols: this.cols,
      rows: this.rows,
      owner: this.owner,
      incarnation: this.incarnation,
      ...(openedBySessionId !== undefined && { openedBySessionId }),
      ...(agentSessionId !== undefined && { agentSessionId, ...(mcp && { mcpToken: mcp.token }) }),
      ...(this.kind === 'command' && {
        terminalKind: this.kind,
        ...(commandId !== undefined && { commandId }),
        ...(commandLine !== undefined && { commandLine }),
      }),
    }
  }

  /** Changes single fields of what the next back end finds. True when stored. */
  saveRecovery(fields: Record<string, unknown>): boolean {
    const binding = this.#binding
    if (!binding) return false
    const { db, scope } = binding
    const report = (err?: unknown) => {
      this.logger.warn('orbiter recovery fields not stored', { terminalId: this.id, ...(err !== undefined && { err }) })
      return false
    }
    try {
      return db.setOrbiterRecoveryFields({ ...scope, fields, updatedAt: new Date().toISOString() }) || report()
    } catch (err) {
      return report(err)
    }
  }

  // Start

  async #start(): Promise<void> {
    const launch = this.#options.attachExisting ? undefined : this.#buildLaunch()
    let binding: OrbiterBinding
    try {
      binding = await this.openBinding(launch)
    } catch (err) {
      if (!(err instanceof OrbiterHostError) || err.code !== 'spawn-unknown') throw err
      throw Object.assign(new TerminalStartupUnconfirmedError(this.id, err.message), { cause: err })
    }
    this.#binding = binding
    // Whoever closes the terminal meanwhile waits for this, and ends what was started.
    if (this.#closeIntent) return
    try {
      await this.#attach(binding)
      this.#startupCompleted = true
    } catch (err) {
      this.#startupCompleted = true
      // The program runs, and is reached with the next connection.
      this.#reconnect(binding, err)
    }
  }

  #buildLaunch(): OrbiterLaunch {
    const { shellArgs = [], freeTextArgs, extraEnv } = this.#options
    const { command, args, env } = buildTerminalLaunch(this.shell, shellArgs, extraEnv, this.#context.launch)
    // On the host of a sandbox the same arguments stand behind others.
    const shift = args.length - shellArgs.length
    return {
      command,
      args,
      env,
      cwd: this.worktreePath,
      pty: { cols: this.cols, rows: this.rows },
      ...(freeTextArgs && { freeTextArgs: freeTextArgs.map((position) => position + shift) }),
    }
  }

  /** Starts the program in a new Orbiter; without a launch, finds the one that runs it. */
  openBinding(launch?: OrbiterLaunch): Promise<OrbiterBinding> {
    const { owner } = this
    const { adapterId = '', assertLaunchCurrent, onSpawnDisposition, mcp } = this.#options.agent ?? {}
    const started = launch && {
      launch,
      ...(assertLaunchCurrent && { assertLaunchCurrent }),
      recovery: { version: 1, state: this.recoveryState() },
    }
    if (owner.kind === 'agent') {
      return this.#orbiters.open({
        sessionId: owner.agentSessionId,
        adapterId,
        ...(onSpawnDisposition && { onSpawnDisposition }),
        ...started,
        ...(started && mcp && { mcp: { token: mcp.token, callerId: mcp.callerId } }),
      })
    }
    if (!this.#orbiters.openTerminal) return Promise.reject(new Error('Persistent shells are not supported'))
    return this.#orbiters.openTerminal({ terminalId: owner.terminalId, ...started })
  }

  /** Shows what the terminal printed so far, and then follows it. */
  async #attach(binding: OrbiterBinding): Promise<void> {
    const { connection } = binding
    const output = this.#output
    const isRestored = this.#options.attachExisting === true && output.lastOutputSeq === 0
    connection.onOrderedPtyActionResult((result) => this.#actions.acceptOrderedActionResult(result))
    // A screen is drawn only where one was seen before: after a restart every Orbiter would load what draws it.
    const wanted = output.lastOutputSeq > 0 ? { screen: true, heldThrough: output.lastOutputSeq } : {}
    await connection.attachPty(
      (snapshot) => output.acceptSnapshot(snapshot, { isRestored }),
      (chunk) => output.acceptChunk(chunk),
      wanted,
    )
    await this.#pointMcpForwarding(binding)
    void this.pump(binding)
    this.#actions.resume(connection)
  }

  /** Reads what the terminal does until it ends or the connection breaks. */
  async pump(binding: OrbiterBinding): Promise<void> {
    const { promise: ended, resolve: end } = Promise.withResolvers<void>()
    const pump: Pump = { binding, ended }
    this.#activePump = pump
    this.#reads.pump = pump
    this.#waits.sendAll()
    let failure: unknown
    try {
      while (!this.exited && !this.#pendingExit) await this.#takeFrame(binding)
    } catch (err) {
      failure = err ?? new Error('Terminal connection failed')
    }
    if (this.#activePump === pump) {
      this.#activePump = null
      this.#reads.pump = undefined
    }
    this.#reads.abandon(pump)
    this.#waits.drop(pump)
    end()
    if (this.#pendingExit && !this.#closeLifecycle) this.#stopAfterExit()
    else if (failure !== undefined && !this.#abandoningConnection) this.#reconnect(binding, failure)
  }

  async #takeFrame({ connection }: OrbiterBinding): Promise<void> {
    const frame = await connection.nextPtyFrame()
    switch (frame.t) {
      case 'pty_output':
        return this.#output.acceptChunk(frame)
      case 'pty_snapshot':
        return this.#output.acceptSnapshot(frame, { isLive: true })
      case 'pty_screen_result':
        return this.#reads.screenReads.accept(frame.id, connection, frame)
      case 'pty_text_result':
        return this.#reads.textReads.accept(frame.id, connection, frame)
      case 'process_list_result':
        return this.#reads.processReads.accept(frame.id, connection, frame)
      case 'pty_wait_result':
        return this.#waits.accept(frame)
      case 'pty_exit':
        return this.#noteAgentExit(frame)
    }
  }

  // End of the program

  #noteAgentExit(exit: PtyExit, fallback?: ScreenModel): void {
    this.exitScreen = this.#reads.exitScreenOf(exit, fallback)
    this.#pendingExit = exit
    this.agentGone = true
  }

  /** The Orbiter has nothing left to hold. */
  #stopAfterExit(): void {
    this.requestClose('stop', false).catch(() => {
      // `#handleFailedClose` has told of it.
    })
  }

  #finish({ code, signal }: Pick<PtyExit, 'code' | 'signal'>): void {
    if (this.exited) return
    this.agentGone = true
    this.exited = true
    this.closing = false
    this.exitCode = code
    this.exitSignal = signal
    this.exitedAt = new Date().toISOString()
    this.lastActiveAt = this.exitedAt
    this.#actions.loseOrderedActionProof()
    this.#waits.endAll()
    this.callbacks.onExit(this.id, code, signal)
  }

  // A broken connection

  #reconnect(binding: OrbiterBinding | null, cause: unknown): void {
    if (this.#reconnectLifecycle || this.exited || this.#closeIntent) return
    this.logger.debug('terminal connection lost', { err: cause, terminalId: this.id })
    this.#disconnected = true
    this.callbacks.onConnectionChanged(this.id)
    this.#reconnectLifecycle = this.#findAgain(binding)
      .catch((err: unknown) => this.logger.warn('terminal reconnect failed', { err, terminalId: this.id }))
      .finally(() => (this.#reconnectLifecycle = undefined))
  }

  async #findAgain(stale: OrbiterBinding | null): Promise<void> {
    if (stale && !(await this.releaseForReconnect(stale))) return
    this.#reconnecting = true
    for (let attempt = 0; !this.#closeIntent; attempt += 1) {
      await this.#pause(attempt)
      if (this.#closeIntent) break
      try {
        this.#binding = await this.openBinding()
        if (this.#closeIntent) return
        await this.#attach(this.#binding)
        break
      } catch (err) {
        this.logger.debug('terminal is still out of reach', { err, terminalId: this.id })
        if (this.#binding && !(await this.releaseForReconnect(this.#binding))) return
        if (err instanceof OrbiterHostError && err.code === 'orbiter-dead') return this.#loseSupervisor('orbiter-dead')
      }
    }
    this.#disconnected = false
    this.#reconnecting = false
    if (!this.exited) this.callbacks.onConnectionChanged(this.id)
  }

  /** Lets go of a broken connection. False when there is nothing left to connect to. */
  async releaseForReconnect(binding: OrbiterBinding): Promise<boolean> {
    for (let attempt = 0; !this.#abandoningConnection && this.#binding === binding; attempt += 1) {
      try {
        await binding.detach()
        this.#clearBinding(binding)
        return true
      } catch (err) {
        this.logger.warn('failed to detach stale terminal connection', { err, terminalId: this.id })
        if (!this.#orbiters.getExisting(this.orbiterKey)) {
          this.#clearBinding(binding)
          this.#loseSupervisor('orbiter-record-gone')
          return false
        }
        await this.#pause(attempt)
      }
    }
    return false
  }

  #loseSupervisor(reason: string): void {
    this.#disconnected = false
    this.#reconnecting = false
    this.#actions.loseOrderedActionProof()
    this.callbacks.onSupervisorLost(this.id, reason)
    this.#finish({ code: null, signal: null })
  }

  #clearBinding(binding: OrbiterBinding): void {
    if (this.#binding === binding) this.#binding = null
  }

  /** Grows with each attempt; a close cuts it short. */
  #pause(attempt: number): Promise<void> {
    const { reconnectDelayMs = defaultReconnectDelayMs } = this.#context
    return new Promise((resolve) => {
      const timer = setTimeout(resolve, Math.min(reconnectDelayMs * 2 ** attempt, maxReconnectDelayMs))
      timer.unref()
      this.#wakeReconnect = () => {
        clearTimeout(timer)
        resolve()
      }
    })
  }

  // Close

  /** Ends the program, and fails when that can't be confirmed. An Orbiter has its own way to do so, whatever the signal. */
  kill(_signal?: NodeJS.Signals): Promise<void> {
    return this.requestClose('stop')
  }

  closeGracefully(): Promise<void> {
    return this.requestClose('stop')
  }

  requestClose(intent: CloseIntent, marksClosing = true): Promise<void> {
    const before = this.#closeIntent
    if (intent === 'stop' || !before) this.#closeIntent = intent
    if (intent === 'detach') this.#detachRequested = true
    this.#actions.cancelNudge()
    if (marksClosing) this.closing = true

    if (this.#closeLifecycle) {
      if (intent === 'stop' && before === 'detach') {
        this.#closeLifecycle = this.#settleClose(this.#closeLifecycle.then(() => this.#endDetached()))
      }
      return this.#closeLifecycle
    }
    this.#wakeReconnect()
    this.#closeLifecycle = this.#settleClose(this.performClose())
    return this.#closeLifecycle
  }

  #settleClose(closing: Promise<void>): Promise<void> {
    const settled: Promise<void> = closing
      .finally(() => {
        this.#actions.loseOrderedActionProof()
        if (this.#closeLifecycle === settled) this.#closeLifecycle = undefined
      })
      .catch((err: unknown) => {
        this.#handleFailedClose(err)
        throw err
      })
    // Those who wait for the close learn of its failure; it needs no other witness.
    settled.catch(() => {})
    return settled
  }

  async performClose(): Promise<void> {
    if (!this.#binding) await this.#startup?.catch(() => {})
    if (!this.#binding) await this.#reconnectLifecycle?.catch(() => {})
    const binding = this.#binding
    const intent = this.#closeIntent ?? 'detach'
    if (this.exited) return
    if (!binding) return intent === 'stop' ? this.#endDetached() : undefined

    const pump = this.#activePump
    if (intent === 'detach') {
      this.#abandoningConnection = true
      this.saveRecovery({ lastActiveAt: this.lastActiveAt })
      await this.#parkMcpUpstream(binding)
      await binding.detach()
      this.#clearBinding(binding)
      return
    }
    try {
      this.#abandoningConnection = true
      await binding.stop()
      this.#report('stopped')
    } catch (err) {
      this.#abandoningConnection = false
      if (this.agentGone) await this.releaseForReconnect(binding)
      throw err
    }
    this.#clearBinding(binding)
    await pump?.ended
    this.#finish(this.#pendingExit ?? { code: null, signal: null })
  }

  async #endDetached(): Promise<void> {
    await this.stopDetachedOrbiter()
    this.#finish(this.#pendingExit ?? { code: null, signal: null })
  }

  /** Ends an Orbiter that this terminal has no connection to. */
  async stopDetachedOrbiter(): Promise<void> {
    if (!this.#orbiters.getExisting(this.orbiterKey)) return this.#report('unresolved')
    if (this.#orbiters.stopExisting) {
      await this.#orbiters.stopExisting(this.orbiterKey)
      return this.#report('unresolved')
    }
    await (await this.openBinding()).stop()
    this.#report('stopped')
  }

  #report(status: 'stopped' | 'unresolved'): void {
    this.#options.agent?.onSpawnDisposition?.({ status })
  }

  #handleFailedClose(err: unknown): void {
    this.logger.warn('closing a hosted terminal failed', { err, terminalId: this.id })
    this.closing = false
    this.#closeIntent = null
    this.#abandoningConnection = false
    // Its program has ended all the same; the next start of the back end finds the empty Orbiter.
    if (this.#pendingExit) this.#finish(this.#pendingExit)
    else this.resumeAfterFailedClose(asError(err, 'Terminal close failed'))
  }

  /** The program runs on, and so does the terminal. */
  resumeAfterFailedClose(cause: Error): void {
    if (!this.#startupCompleted || this.exited || this.closing || this.#detachRequested) return
    if (this.#reconnectLifecycle) {
      void this.#reconnectLifecycle.then(() => this.resumeAfterFailedClose(cause))
      return
    }
    const binding = this.#binding
    const isLost = !binding || this.#disconnected || this.#reconnecting || binding.connection.phase !== 'live'
    if (isLost) this.#reconnect(binding, cause)
    else if (this.#activePump?.binding !== binding) void this.pump(binding)
  }

  // The workspace tools of an agent

  async #pointMcpForwarding(binding: OrbiterBinding): Promise<void> {
    const port = this.#options.agent?.mcp?.port() ?? null
    if (port === null || this.#mcpParkedForDrain) return
    await binding
      .setMcpUpstream(port)
      .catch((err: unknown) => this.logger.warn('failed to point orbiter MCP upstream', { err, terminalId: this.id }))
  }

  async #parkMcpUpstream(binding: OrbiterBinding): Promise<void> {
    if (!this.#options.agent?.mcp) return
    await binding.setMcpUpstream(null).catch((err: unknown) => {
      // The Orbiter does the same by itself once the connection has gone.
      this.logger.debug('failed to park orbiter MCP upstream', { err, terminalId: this.id })
    })
  }

  /** Holds back what the agent asks of the workspace tools, while its connections to them move to another back end. */
  async parkMcpForDrain(): Promise<{ callerId: string; outcome: 'refused' | 'held' | 'unconfirmed' } | null> {
    const { mcp } = this.#options.agent ?? {}
    if (!mcp || this.exited || this.closing) return null
    const { callerId } = mcp
    const binding = this.#binding
    if (!binding?.mcpHandoverKeepsPairs || mcp.port() === null) return { callerId, outcome: 'refused' }
    this.#mcpParkedForDrain = true
    try {
      await binding.setMcpUpstream(null)
      return { callerId, outcome: 'held' }
    } catch (err) {
      this.logger.warn('failed to park orbiter MCP upstream for a drain', { err, terminalId: this.id })
      return { callerId, outcome: 'unconfirmed' }
    }
  }

  /** Only a program that somebody looks at needs to draw itself anew. */
  #repaintIfOwed(): void {
    if (!this.#isRepaintOwed || !this.#viewAttached || !this.connection) return
    this.#isRepaintOwed = false
    this.#actions.startRepaintNudge()
  }
}
