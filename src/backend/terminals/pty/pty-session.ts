import { randomUUID } from 'node:crypto'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { TerminalActionReceipt, TerminalActionRequest, TerminalReceiptCode } from '#common/terminal/actions.ts'
import { isWithinTerminalBounds } from '#common/terminal/records.ts'
import type { TerminalKind, TerminalRecord } from '#common/terminal/records.ts'
import type { ViewedTerminal } from '../views/terminal.ts'
import { openPty } from './open-pty.ts'
import type { Pty } from './open-pty.ts'
import { TerminalQueryResponder } from './query-responder.ts'
import type { QueryResponderOptions } from './query-responder.ts'
import { findDescendants, findDescendantsSync, signalTree } from './stop-processes.ts'
import { buildTerminalLaunch, defaultShellPath } from './terminal-launch.ts'
import type { ExtraEnv, TerminalLaunchOptions } from './terminal-launch.ts'
import { terminalRecordOf } from './terminal-record.ts'

export interface PtySessionOptions {
  id?: string
  /** Names this run of the terminal's process. */
  incarnation?: string
  /** The working folder of the program. */
  worktreePath: string
  worktreeId: string
  repoId: string
  taskId: string | null
  label?: string
  cols?: number
  rows?: number
  createdAt?: string
  /** The program to run; the person's shell when absent. */
  command?: string
  args?: readonly string[]
  extraEnv?: ExtraEnv
  /** Throws when the launch is no longer wanted. */
  assertLaunchCurrent?: (env: Record<string, string>, launch: { argv: string[]; cwd: string }) => void
  agentSessionId?: string
  openedBySessionId?: string
  kind?: TerminalKind
  commandId?: string
  /** Whether no view will ever show the terminal. */
  hidden?: boolean
}

export interface PtySessionContext {
  callbacks: PtySessionCallbacks
  logger: ScopedLogger
  launch?: TerminalLaunchOptions
  colours?: QueryResponderOptions['colours']
  timing?: Partial<typeof defaultTiming>
}

const defaultTiming = {
  /** How often a shell that did not name its process id is asked again, and for how long. */
  startPollMs: 20,
  startDeadlineMs: 10_000,
  /** A process that survives a signal for this long is killed. */
  escalationMs: 5000,
  /** A kill without an exit is reported after this time. */
  abandonMs: 10_000,
}
const defaultSize = { cols: 80, rows: 24 }

export interface PtySessionCallbacks {
  onData(terminalId: string, data: string): void
  onExit(terminalId: string, exitCode: number | null, exitSignal: string | null): void
  /** Called when a process of the terminal becomes known. */
  onProcessSpawned(pid: number): void
  onProcessTerminated(pid: number): void
  /** Called when a kill brought no exit in time. */
  onKillStalled(): void
}

/** The shell runs, or may run, but its process id could not be found out. */
export class TerminalStartupUnconfirmedError extends Error {
  readonly terminalId: string

  constructor(terminalId: string, message: string) {
    super(message)
    this.name = 'TerminalStartupUnconfirmedError'
    this.terminalId = terminalId
  }
}

/** A terminal whose shell is a child of the back end, and ends with it. */
export class PtySession implements ViewedTerminal {
  readonly id: string
  readonly incarnation: string
  worktreePath: string
  worktreeId: string
  readonly repoId: string
  readonly taskId: string | null
  readonly label: string
  readonly shell: string
  readonly shellArgs: readonly string[]
  readonly kind: TerminalKind
  readonly commandId?: string
  readonly agentSessionId?: string
  readonly openedBySessionId?: string
  readonly createdAt: string
  readonly persistent = false
  readonly supportsOrderedActions = true

  cols: number
  rows: number
  lastActiveAt: string
  exited = false
  closing = false
  /** Set by whoever stops the terminal on purpose. */
  stopped = false
  exitCode: number | null = null
  exitSignal: string | null = null
  exitedAt?: string
  /** Whether a view is there that answers programs' questions to their terminal. */
  viewAttached: boolean

  readonly #options: PtySessionOptions
  readonly #context: PtySessionContext
  readonly #timing: typeof defaultTiming
  readonly #responder: TerminalQueryResponder
  #pty: Pty | null = null
  #pid: number | null = null
  #escalation: NodeJS.Timeout | undefined
  #abandon: NodeJS.Timeout | undefined
  #starting: { resolve: () => void; reject: (err: Error) => void } | undefined

  constructor(options: PtySessionOptions, context: PtySessionContext) {
    this.#options = options
    this.#context = context
    this.#timing = { ...defaultTiming, ...context.timing }
    this.id = options.id ?? randomUUID()
    this.incarnation = options.incarnation ?? randomUUID()
    this.worktreePath = options.worktreePath
    this.worktreeId = options.worktreeId
    this.repoId = options.repoId
    this.taskId = options.taskId
    this.label = options.label ?? 'Terminal'
    this.shell = options.command ?? defaultShellPath()
    this.shellArgs = options.args ?? []
    this.kind = options.kind ?? 'user'
    this.commandId = options.commandId
    this.agentSessionId = options.agentSessionId
    this.openedBySessionId = options.openedBySessionId
    this.cols = options.cols ?? defaultSize.cols
    this.rows = options.rows ?? defaultSize.rows
    this.createdAt = options.createdAt ?? new Date().toISOString()
    this.lastActiveAt = this.createdAt
    const { hidden = false } = options
    this.viewAttached = hidden
    this.#responder = new TerminalQueryResponder({
      size: () => ({ cols: this.cols, rows: this.rows }),
      answersProgramStatus: !hidden,
      colours: context.colours,
    })
  }

  /** Starts the shell. Undefined when its process id is known at once, otherwise a promise that settles when it is. */
  start(): Promise<void> | undefined {
    if (this.exited || this.closing) throw new Error('Terminal is already closing or exited')
    const cwd = this.worktreePath
    const { command, args, env } = buildTerminalLaunch(
      this.shell,
      this.shellArgs,
      this.#options.extraEnv,
      this.#context.launch,
    )
    this.#options.assertLaunchCurrent?.(env, { argv: [command, ...args], cwd })
    this.#pty = openPty(
      { command, args, cwd, env, cols: this.cols, rows: this.rows },
      {
        onData: (data) => this.#takeOutput(data),
        onExit: (code, signal) => this.#handleExit(code, signal),
      },
    )
    if (this.#publishPid()) return undefined
    return this.#awaitPid()
  }

  getPid(): number | null {
    return this.#pid
  }

  isAltScreen(): boolean {
    return this.#responder.isAltScreen
  }

  /** Types into the terminal. Throws when the shell is gone. */
  write(data: string): void {
    if (!this.#pty) throw new Error(`Terminal has exited: ${this.id}`)
    this.#pty.write(data)
    this.lastActiveAt = new Date().toISOString()
  }

  applyOrderedAction({ incarnation, seq, action }: TerminalActionRequest): TerminalActionReceipt {
    const reject = (code: TerminalReceiptCode) => ({ status: 'rejected', seq, code }) as const
    if (incarnation !== this.incarnation) return reject('session-mismatch')
    if (!this.#pty || this.exited) return reject('terminal-unavailable')
    try {
      if (action.kind === 'input') {
        this.write(action.data)
      } else {
        const { cols, rows } = action
        const isWhole = Number.isSafeInteger(cols) && Number.isSafeInteger(rows)
        if (!isWhole || !isWithinTerminalBounds(cols, rows)) return reject('invalid-bounds')
        this.#setSize(cols, rows)
      }
      return { status: 'applied', seq }
    } catch {
      return reject('write-failed')
    }
  }

  /** Changes the size, for callers that take no receipt. Impossible sizes are ignored. */
  resize(cols: number, rows: number): void {
    if (!isWithinTerminalBounds(cols, rows)) return
    try {
      this.#setSize(Math.floor(cols), Math.floor(rows))
    } catch (err) {
      this.#context.logger.debug('resize failed', { err, terminalId: this.id })
    }
  }

  /** Asks the shell to end as if its window had been closed, which lets it save its history and end its jobs. */
  closeGracefully(): void {
    this.kill('SIGHUP')
  }

  /**
   * Ends the shell and its processes. `immediate` is for the end of the back end, when nothing can be awaited any more.
   */
  kill(signal: NodeJS.Signals = 'SIGTERM', immediate = false): void {
    if (this.exited) return
    this.closing = true
    this.#settleStart(new TerminalStartupUnconfirmedError(this.id, 'Terminal closed before reporting a process ID'))
    if (signal === 'SIGKILL') clearTimeout(this.#escalation)
    this.#sendKillSignal(signal, immediate)
    if (process.platform === 'win32' || signal === 'SIGKILL') return
    this.#escalation ??= setTimeout(() => this.#sendKillSignal('SIGKILL', false), this.#timing.escalationMs).unref()
  }

  toRecord(): TerminalRecord {
    return terminalRecordOf(this)
  }

  #takeOutput(data: string): void {
    this.#publishPid()
    this.lastActiveAt = new Date().toISOString()
    const answer = this.#responder.scan(data, this.viewAttached)
    this.#context.callbacks.onData(this.id, data)
    if (!answer) return
    try {
      this.#pty?.write(answer)
    } catch (err) {
      // The program asked with its last breath.
      this.#context.logger.debug('terminal query left unanswered', { err, terminalId: this.id })
    }
  }

  #setSize(cols: number, rows: number): void {
    if (cols === this.cols && rows === this.rows) return
    this.#pty?.resize(cols, rows)
    this.cols = cols
    this.rows = rows
  }

  #publishPid(): boolean {
    if (this.#pid !== null) return true
    this.#pid = this.#pty?.pid ?? null
    if (this.#pid === null) return false
    this.#context.callbacks.onProcessSpawned(this.#pid)
    this.#settleStart()
    return true
  }

  #awaitPid(): Promise<void> {
    return new Promise((resolve, reject) => {
      const poll = setInterval(() => this.#publishPid(), this.#timing.startPollMs)
      const deadline = setTimeout(() => {
        const message = 'Terminal startup did not report a process ID'
        this.#settleStart(new TerminalStartupUnconfirmedError(this.id, message))
        this.kill('SIGKILL')
      }, this.#timing.startDeadlineMs)
      const stop = () => {
        clearInterval(poll)
        clearTimeout(deadline)
        this.#starting = undefined
      }
      this.#starting = {
        resolve() {
          stop()
          resolve()
        },
        reject(err) {
          stop()
          reject(err)
        },
      }
    })
  }

  #settleStart(err?: Error): void {
    if (err) this.#starting?.reject(err)
    else this.#starting?.resolve()
  }

  #handleExit(code: number | null, signal: string | null): void {
    if (this.exited) return
    this.#publishPid()
    this.#settleStart()
    const pid = this.#pid
    this.exited = true
    this.exitCode = code
    this.exitSignal = signal
    this.exitedAt = new Date().toISOString()
    this.lastActiveAt = this.exitedAt
    this.#pid = null
    this.#pty = null
    clearTimeout(this.#escalation)
    clearTimeout(this.#abandon)
    if (pid !== null) this.#context.callbacks.onProcessTerminated(pid)
    this.#context.callbacks.onExit(this.id, code, signal)
  }

  #sendKillSignal(signal: NodeJS.Signals, immediate: boolean): void {
    const [pid, pty] = [this.#pid, this.#pty]
    if (pid === null || process.platform === 'win32') {
      pty?.kill(signal)
      if (!immediate) this.#armAbandon()
      return
    }
    if (immediate) {
      signalTree(pid, findDescendantsSync(pid), signal)
      pty?.kill(signal)
      return
    }
    void findDescendants(pid).then((descendants) => {
      // By now the id may belong to another process.
      if (this.exited || this.#pid !== pid || this.#pty !== pty) return
      signalTree(pid, descendants, signal)
      pty?.kill(signal)
      if (signal === 'SIGKILL') this.#armAbandon()
    })
  }

  #armAbandon(): void {
    clearTimeout(this.#abandon)
    this.#abandon = setTimeout(() => {
      if (!this.exited) this.#context.callbacks.onKillStalled()
    }, this.#timing.abandonMs).unref()
  }
}
