/*
 * Joins the parts of a hosted terminal into one object: the link to its Orbiter, the reader of its
 * output, the actions that type and resize, and the reads of and waits for its screen. `start`
 * goes through the link, which calls back to open a binding, attach to its output and take frames,
 * and each known frame is handed to the part it concerns. The parts see this object as their
 * `HostedTerminal` and share its size, flags and times. An exit takes two steps: it is first noted
 * as pending on the link, and `#finish` later makes it final and reports it.
 */
import type { PtyExit } from '#common/orbiter/frames.ts'
import type { ScreenModel } from '#common/orbiter/screens.ts'
import type { TerminalActionReceipt, TerminalActionRequest } from '#common/terminal/actions.ts'
import type { TerminalKind, TerminalRecord } from '#common/terminal/records.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { OrbiterConnection } from '../orbiter-link/connection.ts'
import { OrbiterHostError } from '../orbiter-host/errors.ts'
import type { OrbiterBinding, OrbiterLaunch } from '../orbiter-host/orbiter-lifecycle.ts'
import { TerminalStartupUnconfirmedError } from '../pty/pty-session.ts'
import type { PersistedTerminalRecord, TerminalOwner } from '../pty/stored-record.ts'
import { buildTerminalLaunch } from '../pty/terminal-launch.ts'
import { terminalRecordOf } from '../pty/terminal-record.ts'
import type { ViewedTerminal } from '../views/terminal.ts'
import { HostedActions } from './hosted-actions.ts'
import { HostedLink, type CloseIntent } from './hosted-link.ts'
import { HostedOutput } from './hosted-output.ts'
import type {
  HostedTerminal,
  HostedTerminalCallbacks,
  HostedTerminalContext,
  HostedTerminalOptions,
  ProgramArguments,
} from './hosted-terminal.ts'
import { ScreenReads, type HostedExitScreen } from './screen-reads.ts'
import { ScreenWaits } from './screen-waits.ts'

/** A terminal whose program runs in an Orbiter, and continues without a back end. */
export class OrbiterPtySession implements ViewedTerminal, HostedTerminal {
  readonly id: string
  readonly incarnation: string
  readonly owner: TerminalOwner
  /**
   * Can change, unlike the ids around it. `recoveryState` and a newly built launch take the value
   * of that moment.
   */
  worktreePath: string
  worktreeId: string
  readonly repoId: string
  readonly taskId: string | null
  readonly label: string
  readonly shell: string
  readonly kind: TerminalKind
  readonly commandId?: string
  readonly commandLine?: string
  readonly openedBySessionId?: string
  /**
   * Set only when an agent owns the terminal. It also decides whether a resize is expected to make
   * the program repaint outside the alternate screen.
   */
  readonly agentSessionId?: string
  readonly createdAt: string
  readonly persistent = true
  readonly endsWithOrvane: boolean
  readonly callbacks: HostedTerminalCallbacks
  readonly logger: ScopedLogger

  /**
   * The output part reads the size anew for each question that a program asks about it, so these
   * two must hold the current one.
   */
  cols: number
  rows: number
  lastActiveAt: string
  closing = false
  /** Set by whoever stops the terminal on purpose. */
  stopped = false
  /** Whether an interrupt was asked for, so that the program may be about to end. */
  interrupting = false
  /**
   * Set once, in `#finish`. Between the noting of an exit and that moment only `agentGone` is
   * true.
   */
  exited = false
  exitCode: number | null = null
  exitSignal: string | null = null
  /**
   * Set when the exit is noted, and thus possibly before `exited`.
   */
  exitedAt?: string
  /** The terminal's last screen. */
  exitScreen?: HostedExitScreen

  readonly #options: HostedTerminalOptions
  readonly #context: HostedTerminalContext
  readonly #link: HostedLink
  readonly #output: HostedOutput
  readonly #actions: HostedActions
  readonly #reads: ScreenReads
  readonly #waits: ScreenWaits
  /**
   * While this is set, `#pointMcpForwarding` does nothing, so that a new attach can't undo the
   * parking.
   */
  #mcpParkedForDrain = false
  /**
   * Remembers a repaint that had to wait because no view was attached or no connection was live.
   */
  #isRepaintOwed = false
  #viewAttached = false

  constructor(options: HostedTerminalOptions, context: HostedTerminalContext) {
    const { owner, agent, createdAt = new Date().toISOString() } = options
    const { callbacks } = context
    this.#options = options
    this.#context = context
    this.callbacks = callbacks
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
    // A terminal that has no stored activity counts as last active when it was created.
    this.lastActiveAt = options.lastActiveAt ?? createdAt
    this.endsWithOrvane = options.endsWithOrvane ?? false

    // The parts are made in the order in which they take each other: `#reads` needs `#output`, and
    // `#waits` needs `#reads`. The getters that use `#link`, such as `agentGone`, work only once
    // that is set at the end, so no part may ask for them while it is constructed.
    this.#output = new HostedOutput(this, {
      colours: context.colours,
      noteExit: (exit, screen) => this.#noteAgentExit(exit, screen),
      oweRepaint: () => {
        this.#isRepaintOwed = true
        this.#repaintIfOwed()
      },
    })
    this.#actions = new HostedActions(this, {
      // Passed as a function, because the number grows with each piece of output.
      lastOutputSeq: () => this.#output.lastOutputSeq,
      // A shell draws its prompt again below the old one.
      repaintsOnResize: () => this.isAltScreen() || this.agentSessionId !== undefined,
      ...(agent?.inputRecorder && { recorder: agent.inputRecorder }),
    })
    this.#reads = new ScreenReads(this, this.#output)
    this.#waits = new ScreenWaits(this, this.#reads)
    this.#link = new HostedLink(this, {
      orbiters: context.orbiters,
      orbiterKey: this.orbiterKey,
      reconnectDelayMs: context.reconnectDelayMs,
      openBinding: (launch) => this.openBinding(launch),
      attach: (binding) => this.#attach(binding),
      takeFrame: (connection) => this.#takeFrame(connection),
      onPumpBegan: (pump) => {
        this.#reads.pump = pump
        // Waits that were dropped with an earlier pump are sent again here, which is how a wait
        // outlives a broken connection.
        this.#waits.sendAll()
        this.#actions.resume(pump.binding.connection)
      },
      onPumpEnded: (pump) => {
        // Clears the pump only if it is still the one that ended, so that a late end can't take
        // away a newer pump.
        if (this.#reads.pump === pump) this.#reads.pump = undefined
        this.#reads.abandon(pump)
        this.#waits.drop(pump)
      },
      onConnectionChanged: () => callbacks.onConnectionChanged(this.id),
      beforeDetach: (binding) => this.#beforeDetach(binding),
      keepExit: ({ code, signal }) => callbacks.keepExit(this.id, code, signal),
      onEnded: (exit) => this.#finish(exit),
      onSupervisorLost: (reason) => callbacks.onSupervisorLost(this.id, reason),
      onProofLost: () => this.#actions.loseOrderedActionProof(),
      onDisposition: (status) => agent?.onSpawnDisposition?.({ status }),
    })
  }

  /** The key by which the factory knows the terminal's Orbiter. */
  get orbiterKey(): string {
    // `openBinding` hands the same ids to the factory, so the two must change together.
    return this.owner.kind === 'agent' ? this.owner.agentSessionId : this.owner.terminalId
  }

  get connection(): OrbiterConnection | undefined {
    return this.#link.connection
  }

  get agentGone(): boolean {
    // Already true while an exit is pending. From then on `HostedOutput.acceptChunk` drops further
    // output.
    return this.exited || this.#link.pendingExit !== null
  }

  get viewAttached(): boolean {
    return this.#viewAttached
  }

  set viewAttached(isAttached: boolean) {
    this.#viewAttached = isAttached
    // An owed repaint may have waited for just this view. With `false` the call has no effect.
    this.#repaintIfOwed()
  }

  /** Completes when the terminal is live, or was found to have ended. */
  async start(): Promise<void> {
    try {
      // With `attachExisting` no launch is built, so that a running program is taken up and not
      // started a second time.
      await this.#link.start(this.#options.attachExisting ? undefined : this.#buildLaunch())
    } catch (err) {
      // Other failures reach the caller as they are. For `spawn-unknown` it is open whether a
      // program runs, and the caller has to be able to tell that apart.
      if (!(err instanceof OrbiterHostError) || err.code !== 'spawn-unknown') throw err
      throw Object.assign(new TerminalStartupUnconfirmedError(this.id, err.message), { cause: err })
    }
  }

  getPid(): number | null {
    // After the exit the system may give the number to another process, so none is answered then.
    return this.exited ? null : (this.#link.binding?.record.agent?.pid ?? null)
  }

  /**
   * Ends the program. The signal doesn't matter, since an Orbiter has its own way to do that. Fails when the end can't
   * be confirmed.
   */
  kill(_signal?: NodeJS.Signals): Promise<void> {
    return this.requestClose('stop')
  }

  /**
   * Ends the shell as if its window had been closed. Programs that a person has left running on purpose outlive it,
   * such as a job that was started with `nohup`.
   */
  closeGracefully(): Promise<void> {
    // Holds only for a shell that a person opened and no session did. The request must go out
    // before the stop; without a live connection it is left out and the stop goes on.
    if (this.kind === 'user' && this.openedBySessionId === undefined) this.connection?.sparePtyJobs()
    return this.requestClose('stop')
  }

  requestClose(intent: CloseIntent, marksClosing?: boolean): Promise<void> {
    // Comes before every kind of close, a detach too, so that the momentary size of a nudge isn't
    // left behind.
    this.#actions.cancelNudge()
    return this.#link.requestClose(intent, marksClosing)
  }

  // What programs and people do with the terminal

  isAltScreen(): boolean {
    return this.#output.isAltScreen
  }

  write(text: string): void {
    this.#actions.write(text)
  }

  typeKeys(keys: string): void {
    this.#actions.typeKeys(keys)
  }

  holdKeys(): () => void {
    return this.#actions.holdKeys()
  }

  resize(cols: number, rows: number): void {
    this.#actions.resize(cols, rows)
  }

  get supportsOrderedActions(): boolean | undefined {
    return this.#actions.orderedActionsSupported
  }

  /** Whether the program currently has another size for a moment, so that it draws itself anew. */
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
    return this.#link.binding?.connection.supportsPtyScreenRead ?? true
  }

  /**
   * False until there is a binding, whereas `screenServed` is true then. Both ask the binding and
   * not `connection`, so they can answer while earlier output is still being read.
   */
  get screenLinesServed(): boolean {
    return this.#link.binding?.connection.supportsPtyScreenLines ?? false
  }

  /**
   * This and the next two tell what is possible right now: without a live connection they are
   * false, whatever the Orbiter supports.
   */
  get screenReadable(): boolean {
    return this.connection?.supportsPtyScreenRead ?? false
  }

  get screenLinesReadable(): boolean {
    return this.connection?.supportsPtyScreenLines ?? false
  }

  get screenTextReadable(): boolean {
    return this.connection?.supportsPtyScreenText ?? false
  }

  /**
   * These fields are set before the constructor's body creates the parts. That works because the
   * arrow functions look up `#reads` and `#waits` only when they are called.
   */
  readScreen: ScreenReads['readScreen'] = (isFresh) => this.#reads.readScreen(isFresh)
  readScreenLines: ScreenReads['readScreenLines'] = (rows, after) => this.#reads.readScreenLines(rows, after)
  readScreenText: ScreenReads['readScreenText'] = (rows) => this.#reads.readScreenText(rows)
  readProcesses: ScreenReads['readProcesses'] = () => this.#reads.readProcesses()
  watchScreen: ScreenWaits['watchScreen'] = (needle, from, listener) => this.#waits.watchScreen(needle, from, listener)

  // What is known of the terminal elsewhere

  toRecord(): TerminalRecord {
    // A terminal that is to be found again shows as reconnecting from its creation until its first
    // start is completed, even before `start` was called.
    const isAttaching = this.#options.attachExisting === true && !this.#link.startupCompleted
    return {
      ...terminalRecordOf(this),
      closing: this.closing || this.interrupting,
      persistent: true,
      ...(this.endsWithOrvane && { endsWithOrvane: true }),
      reconnecting: !this.exited && (isAttaching || this.#link.isReconnecting),
    }
  }

  /** The record by which the next back end finds the terminal. */
  recoveryState(): PersistedTerminalRecord {
    const { commandId, commandLine, openedBySessionId, agentSessionId } = this
    const { ownerRecovery, mcp } = this.#options.agent ?? {}
    // The agent's own data come first, so that the terminal's fields win where names are the same.
    // Optional fields are left out when they are undefined, and the token is stored only for a
    // terminal with an agent's session.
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

  saveRecovery(fields: Record<string, unknown>): boolean {
    const { binding } = this.#link
    // Before there is a binding, no place to store is known. That is answered with false but not
    // logged.
    if (!binding) return false
    const { db, scope } = binding
    const report = (err?: unknown) => {
      this.logger.warn('orbiter recovery fields not stored', { terminalId: this.id, ...(err !== undefined && { err }) })
      return false
    }
    try {
      // A refusal by the database and an error it throws end alike, with a warning and false, so
      // callers needn't catch anything.
      return db.setOrbiterRecoveryFields({ ...scope, fields, updatedAt: new Date().toISOString() }) || report()
    } catch (err) {
      return report(err)
    }
  }

  // The Orbiter

  openBinding(launch?: OrbiterLaunch): Promise<OrbiterBinding> {
    const { owner } = this
    const { orbiters } = this.#context
    const { adapterId = '', assertLaunchCurrent, onSpawnDisposition, mcp } = this.#options.agent ?? {}
    // Stays undefined without a launch, and spreading it then adds nothing. So the same calls
    // below serve both to start a program and to find a running one. The recovery state is that of
    // this moment.
    const started = launch && {
      launch,
      ...(assertLaunchCurrent && { assertLaunchCurrent }),
      recovery: { version: 1, state: this.recoveryState() },
    }
    // The agent's side answers only arguments, from which the whole launch is built anew, with the
    // current folder and size.
    const launchWith = mcp?.launchWith && (async (url: string) => this.#buildLaunch(await mcp.launchWith!(url)))
    if (owner.kind === 'agent') {
      return orbiters.open({
        sessionId: owner.agentSessionId,
        adapterId,
        ...(onSpawnDisposition && { onSpawnDisposition }),
        ...started,
        ...(started && mcp && { mcp: { token: mcp.token, callerId: mcp.callerId, ...(launchWith && { launchWith }) } }),
      })
    }
    // The method isn't `async`, so it answers a rejected promise where a throw would reach the
    // caller at once.
    if (!orbiters.openTerminal) return Promise.reject(new Error('Persistent shells are not supported'))
    return orbiters.openTerminal({ terminalId: owner.terminalId, ...started })
  }

  /**
   * Given arguments replace those of the options as a whole: an `extraEnv` that they lack isn't
   * taken from the options.
   */
  #buildLaunch({ shellArgs = [], freeTextArgs, extraEnv }: ProgramArguments = this.#options): OrbiterLaunch {
    const { command, args, env } = buildTerminalLaunch(this.shell, shellArgs, extraEnv, this.#context.launch)
    // On the host of a sandbox the same arguments stand behind others.
    const shift = args.length - shellArgs.length
    // Positions count from the start of `args`, where others may stand before the shell's own.
    // With 2 shell arguments among 5, the shift is 3, and position 1 becomes 4.
    return {
      command,
      args,
      env,
      cwd: this.worktreePath,
      pty: { cols: this.cols, rows: this.rows },
      ...(freeTextArgs && { freeTextArgs: freeTextArgs.map((position) => position + shift) }),
    }
  }

  async #attach(binding: OrbiterBinding): Promise<void> {
    const { connection } = binding
    const output = this.#output
    const { attachExisting, agent } = this.#options
    // True only until output was read. At a later reconnect `lastOutputSeq` is above 0, so
    // questions that came up meanwhile still get their answers.
    const isRestored = attachExisting === true && output.lastOutputSeq === 0
    // Registered before the attach is awaited, so that a result arriving meanwhile finds its
    // taker.
    connection.onOrderedPtyActionResult((result) => this.#actions.acceptOrderedActionResult(result))
    // A screen is drawn only where one was seen before: after a restart every Orbiter would load what draws it.
    const wanted = output.lastOutputSeq > 0 ? { screen: true, heldThrough: output.lastOutputSeq } : {}
    // Snapshot and live pieces both move `lastOutputSeq` on, and a piece at or below it is
    // skipped. What was read before the break is therefore not shown twice.
    await connection.attachPty(
      (snapshot) => output.acceptSnapshot(snapshot, { isRestored }),
      (chunk) => output.acceptChunk(chunk),
      wanted,
    )
    await this.#pointMcpForwarding(binding)
    // Comes last, when the output has been taken up. The draft is the one stored with the
    // terminal, and may be undefined.
    if (isRestored) agent?.inputRecorder?.rejoined?.(agent.ownerRecovery?.inputDraft)
  }

  async #takeFrame(connection: OrbiterConnection): Promise<void> {
    const frame = await connection.nextPtyFrame()
    // Frames of types not listed here are taken and dropped.
    switch (frame.t) {
      case 'pty_output':
        this.#output.acceptChunk(frame)
        break
      case 'pty_snapshot':
        // Awaited, because a long screen is passed on in slices that wait for their readers. Later
        // output must not get between them.
        await this.#output.acceptSnapshot(frame, { isLive: true })
        break
      case 'pty_screen_result':
        this.#reads.screenReads.accept(frame.id, connection, frame)
        break
      case 'pty_text_result':
        this.#reads.textReads.accept(frame.id, connection, frame)
        break
      case 'process_list_result':
        this.#reads.processReads.accept(frame.id, connection, frame)
        break
      case 'pty_wait_result':
        this.#waits.accept(frame)
        break
      case 'pty_exit':
        // Only notes the exit. The link calls `#finish` through `onEnded` afterwards.
        this.#noteAgentExit(frame)
    }
  }

  #noteAgentExit(exit: PtyExit, fallback?: ScreenModel): void {
    // `fallback` is the drawn screen of a snapshot that reported the exit; a `pty_exit` frame
    // brings none.
    this.exitScreen = this.#reads.exitScreenOf(exit, fallback)
    // It may have ended long ago, while no back end ran.
    this.exitedAt = new Date(exit.at ?? Date.now()).toISOString()
    // Set last, since it makes `agentGone` true, and the screen and time of the exit should be
    // there by then.
    this.#link.pendingExit = exit
  }

  #finish({ code, signal }: Pick<PtyExit, 'code' | 'signal'>): void {
    // Makes sure that `onExit` is called once, even if the end is reported again.
    if (this.exited) return
    this.exited = true
    this.closing = false
    this.exitCode = code
    this.exitSignal = signal
    // Keeps the time noted with the exit. A shell that ended at 10:00 and is found at 11:00 still
    // shows 10:00. Only an end that was never noted gets the present time.
    this.exitedAt ??= new Date().toISOString()
    this.lastActiveAt = this.exitedAt
    this.#actions.loseOrderedActionProof()
    this.#waits.endAll()
    // Comes last, so that whoever is called sees the final state.
    this.callbacks.onExit(this.id, code, signal)
  }

  /** Makes the program draw itself anew, if it must and somebody is looking. */
  #repaintIfOwed(): void {
    // The debt stays while nobody looks or no connection is live. It is cleared before the nudge,
    // so several drawn screens lead to a single repaint.
    if (!this.#isRepaintOwed || !this.#viewAttached || !this.connection) return
    this.#isRepaintOwed = false
    this.#actions.startRepaintNudge()
  }

  // The workspace tools of an agent

  async #pointMcpForwarding(binding: OrbiterBinding): Promise<void> {
    const port = this.#options.agent?.mcp?.port() ?? null
    // Without a port the forwarding is left as it is. A failure further down is only logged, so it
    // can't make an attach fail.
    if (port === null || this.#mcpParkedForDrain) return
    await binding
      .setMcpUpstream(port)
      .catch((err: unknown) => this.logger.warn('failed to point orbiter MCP upstream', { err, terminalId: this.id }))
  }

  async #beforeDetach(binding: OrbiterBinding): Promise<void> {
    // `lastActiveAt` moves with the output, so its latest value is stored before this back end
    // lets go.
    this.saveRecovery({ lastActiveAt: this.lastActiveAt })
    if (!this.#options.agent?.mcp) return
    await binding.setMcpUpstream(null).catch((err: unknown) => {
      // The Orbiter does the same by itself once the connection has gone.
      this.logger.debug('failed to park orbiter MCP upstream', { err, terminalId: this.id })
    })
  }

  async resumeMcpAfterDrain(): Promise<void> {
    if (!this.#mcpParkedForDrain) return
    // Must be cleared first, because `#pointMcpForwarding` returns early while it is set. Without
    // a binding nothing more is needed here: the next attach points the forwarding.
    this.#mcpParkedForDrain = false
    const { binding } = this.#link
    if (binding) await this.#pointMcpForwarding(binding)
  }

  /** Holds back the agent's requests to the workspace tools, while its connections to them move to another back end. */
  async parkMcpForDrain(): Promise<{ callerId: string; outcome: 'refused' | 'held' | 'unconfirmed' } | null> {
    const { mcp } = this.#options.agent ?? {}
    // Null says that there is nothing to hold back: the terminal has no workspace tools, or is
    // ending.
    if (!mcp || this.exited || this.closing) return null
    const { callerId } = mcp
    const { binding } = this.#link
    // Refused before anything was changed, so the agent's requests go on as before.
    if (!binding?.mcpHandoverKeepsPairs || mcp.port() === null) return { callerId, outcome: 'refused' }
    // Set before the wait, so that an attach in the meantime doesn't point the forwarding back to
    // this back end.
    this.#mcpParkedForDrain = true
    try {
      await binding.setMcpUpstream(null)
      return { callerId, outcome: 'held' }
    } catch (err) {
      this.logger.warn('failed to park orbiter MCP upstream for a drain', { err, terminalId: this.id })
      // The Orbiter may have got the request although it failed here. The terminal therefore stays
      // marked as parked until `resumeMcpAfterDrain`.
      return { callerId, outcome: 'unconfirmed' }
    }
  }
}
