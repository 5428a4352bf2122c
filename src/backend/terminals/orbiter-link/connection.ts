import {
  orbiterCapabilities as words,
  wireLimits,
  type OrbiterCommand,
  type OrbiterReport,
  type OrderedPtyAction,
  type ProcessListReport,
  type PtyActionReport,
  type PtyActionResult,
  type PtyExitReport,
  type PtyOutputReport,
  type PtyScreenReport,
  type PtySnapshotReport,
  type PtyTextReport,
  type PtyWaitReport,
} from '#common/orbiter/frames.ts'
import type { ScreenMark } from '#common/orbiter/screens.ts'
import { isHostedAction, isSize } from '#common/orbiter/checks.ts'
import { AgentConnection } from './agent-connection.ts'
import { OrbiterProtocolError, OrbiterPtyActionQueueFullError } from './errors.ts'
import { connectSocket, FrameSocket } from './frame-socket.ts'
import { subscribe } from './host-connection.ts'
import { inputChunkBytes, maxWaitingActions, resolveLimits, type ConnectionLimitOptions } from './limits.ts'
import { isScreenMark, isSequence } from './reports.ts'
import { checkPtySnapshot } from './snapshot.ts'

export interface OrbiterConnectionOptions extends ConnectionLimitOptions {
  /** The path of a socket, or the name of a named pipe. */
  endpoint: string
  token: string
  /**
   * Whether to learn only that an Orbiter answers, and what it says about itself. The connection is closed afterwards.
   */
  probe?: boolean
}

/** Frames that a hosted terminal sends once it is live. */
export type PtyReport =
  | PtyOutputReport
  | PtyExitReport
  | PtySnapshotReport
  | PtyScreenReport
  | PtyTextReport
  | PtyWaitReport
  | ProcessListReport

/**
 * The back end's connection to one Orbiter, which hosts an agent (`attach`) or a terminal (`attachPty`). It first
 * replays what isn't stored yet, and then carries what happens. When it closes, the hosted program continues, and the
 * next connection resumes where the acknowledgements of this one ended.
 */
export class OrbiterConnection extends AgentConnection {
  #isTerminal = false
  #lastOutput = 0
  /** The exit that a replay has reported, which is read as the first live frame. */
  #heldExit: PtyExitReport | null = null
  #unwrittenActions = 0
  readonly #unansweredActions = new Set<string>()
  readonly #actionListeners = new Set<(result: PtyActionResult) => void>()

  /**
   * Opens a connection. A lenient one also succeeds with another version of the protocol, and with an Orbiter that is
   * busy: then it has no welcome, and can only `stop` the Orbiter.
   */
  static async open(options: OrbiterConnectionOptions, lenient = false): Promise<OrbiterConnection> {
    const { endpoint, token, probe = false, ...given } = options
    const limits = resolveLimits(given)
    if (!token || !endpoint) throw new Error('Missing orbiter credentials')
    const socket = await connectSocket(endpoint, limits.timeoutMs)
    const connection = new OrbiterConnection(limits, (isNews) => new FrameSocket(socket, limits, isNews))
    await connection.closingOnFailure(
      () => connection.shakeHands(token, { probe, lenient }),
      'Orbiter handshake failed',
    )
    if (probe && !lenient) connection.close(new Error('Orbiter probe answered'))
    return connection
  }

  get supportsPtyScreenSnapshot(): boolean {
    return this.supports(words.ptyScreenSnapshot)
  }

  get supportsPtyExitScreen(): boolean {
    return this.supports(words.ptyExitScreen)
  }

  get supportsPtyResync(): boolean {
    return this.supports(words.ptyResync)
  }

  get supportsPtyResyncLean(): boolean {
    return this.supports(words.ptyResyncLean)
  }

  get supportsPtyStatusReport(): boolean {
    return this.supports(words.ptyStatusReport)
  }

  get supportsPtyScreenRead(): boolean {
    return this.supports(words.ptyScreenRead)
  }

  get supportsPtyScreenText(): boolean {
    return this.supports(words.ptyScreenText)
  }

  get supportsPtyScreenLines(): boolean {
    return this.supports(words.ptyScreenLines)
  }

  get supportsPtyScreenWait(): boolean {
    return this.supports(words.ptyScreenWait)
  }

  get supportsOrderedPtyActions(): boolean {
    return this.supports(words.ptyOrderedActions)
  }

  /** Replays a snapshot with the output after it, and then goes live. */
  async attachPty(
    onSnapshot: (snapshot: PtySnapshotReport) => void | Promise<void>,
    onOutput: (output: PtyOutputReport) => void | Promise<void>,
    { screen = false, heldThrough }: { screen?: boolean; heldThrough?: number } = {},
  ): Promise<void> {
    this.require('ready')
    if (!this.supports(words.pty)) throw new Error('Orbiter does not support persistent terminals')
    const asksScreen = screen && this.supportsPtyScreenSnapshot
    this.#isTerminal = true
    this.forgetRequests('pty_wait_result')

    let hasSnapshot = false
    const take = async (frame: OrbiterReport) => {
      if (hasSnapshot === (frame.t === 'pty_snapshot')) {
        throw new OrbiterProtocolError('Unexpected terminal replay frame')
      }
      switch (frame.t) {
        case 'pty_snapshot':
          hasSnapshot = true
          this.#checkSnapshot(frame, { needsScreen: false, allowsLean: false })
          return onSnapshot(frame)
        case 'pty_output':
          this.#lastOutput = frame.seq
          return onOutput(frame)
        case 'pty_exit':
          this.#heldExit = frame
          return
        case 'live':
          return 'complete' as const
        default:
          throw new OrbiterProtocolError('Unexpected terminal replay frame')
      }
    }
    const begin: OrbiterCommand = {
      t: 'pty_attach',
      ...(asksScreen && { screen: true, ...(heldThrough !== undefined && { heldThrough }) }),
      ...(this.supportsPtyExitScreen && { exitScreen: true }),
      ...(this.supportsPtyResync && { resync: true }),
      ...(this.supportsPtyResyncLean && { lean: true }),
    }
    await this.replay(begin, take, 'Terminal replay failed')
  }

  async nextPtyFrame(): Promise<PtyReport> {
    this.#requireTerminal()
    const exit = this.#heldExit
    this.#heldExit = null
    if (exit) return exit
    const frame = await this.wire.read()
    return this.closingOnFailure(() => this.#admitTerminalFrame(frame), 'Terminal resync failed')
  }

  /** Asks for the screen. Like every `request…`, answers the id of the frame that will bring the answer. */
  requestPtyScreen(): number {
    this.#requireTerminal(this.supportsPtyScreenRead || 'Orbiter does not serve its screen')
    return this.ask('pty_screen_result', (id) => ({ t: 'pty_screen', id }))
  }

  requestPtyText(rows: number): number {
    this.#requireTerminal(this.supportsPtyScreenText || 'Orbiter does not serve its screen text')
    requireRows(rows)
    return this.ask('pty_text_result', (id) => ({ t: 'pty_text', id, rows }))
  }

  /** Asks for the last lines with their numbers, or for those after a mark. */
  requestPtyLines(rows: number, after?: ScreenMark): number {
    this.#requireTerminal(this.supportsPtyScreenLines || 'Orbiter does not serve numbered lines')
    requireRows(rows)
    const which = after ? { after: readMark(after) } : ({ indexed: true } as const)
    return this.ask('pty_text_result', (id) => ({ t: 'pty_text', id, rows, ...which }))
  }

  requestPtyWait(needle: string, from?: ScreenMark): number {
    this.#requireTerminal(this.supportsPtyScreenWait || 'Orbiter does not serve screen waits')
    if (needle === '' || Buffer.byteLength(needle) > wireLimits.maxWaitTextBytes) {
      throw new Error('Invalid terminal wait text')
    }
    const start = from && { from: readMark(from) }
    return this.ask('pty_wait_result', (id) => ({ t: 'pty_wait', id, needle, ...start }))
  }

  /** Types a text, without proof of its arrival. */
  sendPtyInput(text: string): void {
    this.#requireTerminal()
    const bytes = Buffer.from(text)
    const inputs: OrbiterCommand[] = []
    for (let start = 0; start < bytes.length; start += inputChunkBytes) {
      inputs.push({ t: 'pty_input', b64: bytes.toString('base64', start, start + inputChunkBytes) })
    }
    this.#writeActions(inputs)
  }

  /** Makes the next `stop` spare the jobs that outlive a closed window. Older Orbiters end them all. */
  sparePtyJobs(): void {
    this.#requireTerminal()
    if (this.supports(words.ptyHangup)) void this.writeInBackground({ t: 'pty_hangup' }, 'Terminal hang-up failed')
  }

  resizePty(cols: number, rows: number): void {
    this.#requireTerminal()
    if (!isSize(cols) || !isSize(rows)) throw new Error('Invalid terminal geometry')
    this.#writeActions([{ t: 'pty_resize', cols, rows }])
  }

  /**
   * Types or resizes exactly once and in order: an action that is sent again after a reconnect has no second effect.
   */
  sendOrderedPtyAction(action: OrderedPtyAction): void {
    this.#requireTerminal(this.supportsOrderedPtyActions || 'Orbiter does not take ordered terminal actions')
    if (!isOrderedAction(action)) throw new Error('Invalid ordered terminal action')
    const key = actionKey(action)
    if (!this.#unansweredActions.has(key) && this.#unansweredActions.size >= maxWaitingActions) {
      throw new OrbiterPtyActionQueueFullError()
    }
    this.#unansweredActions.add(key)
    void this.writeInBackground({ t: 'pty_action', ...action }, 'Terminal action failed')
  }

  onOrderedPtyActionResult(listener: (result: PtyActionResult) => void): () => void {
    return subscribe(this.#actionListeners, listener)
  }

  protected override takeActionResult({ t: _, ...result }: PtyActionReport): void {
    if (result.status !== 'pending') this.#unansweredActions.delete(actionKey(result))
    for (const listener of this.#actionListeners) listener(result)
  }

  #requireTerminal(isServed: true | string = true): void {
    this.require('live')
    if (!this.#isTerminal) throw new Error('Orbiter terminal is not attached')
    if (isServed !== true) throw new Error(isServed)
  }

  #writeActions(commands: OrbiterCommand[]): void {
    if (this.#unwrittenActions + commands.length > maxWaitingActions) throw new Error('Terminal input queue is full')
    this.#unwrittenActions += commands.length
    for (const command of commands) {
      void this.writeInBackground(command, 'Terminal action failed').then(() => (this.#unwrittenActions -= 1))
    }
  }

  #admitTerminalFrame(frame: OrbiterReport): PtyReport {
    if (frame.t === 'pty_exit' || this.isAnswer(frame)) return frame
    if (frame.t === 'pty_output') {
      this.#lastOutput = frame.seq
      return frame
    }
    if (frame.t !== 'pty_snapshot' || !this.supportsPtyResync) {
      throw new OrbiterProtocolError('Unexpected terminal live frame')
    }
    if (frame.outputHwm < this.#lastOutput) throw new OrbiterProtocolError('Terminal resync went back')
    this.#checkSnapshot(frame, { needsScreen: true, allowsLean: this.supportsPtyResyncLean })
    return frame
  }

  #checkSnapshot(snapshot: PtySnapshotReport, expected: { needsScreen: boolean; allowsLean: boolean }): void {
    checkPtySnapshot(snapshot, { ...expected, allowsStatusReport: this.supportsPtyStatusReport })
    this.#lastOutput = snapshot.outputHwm
  }
}

function requireRows(rows: number): void {
  if (!isSequence(rows) || rows < 1 || rows > 2 ** 32 - 1) throw new Error('Invalid terminal text row count')
}

function readMark(mark: ScreenMark): ScreenMark {
  if (!isScreenMark(mark)) throw new Error('Invalid terminal line mark')
  return { epoch: mark.epoch, line: mark.line }
}

const actionKey = ({ producerId, seq }: { producerId: string; seq: number }) => `${seq} ${producerId}`

function isOrderedAction({ producerId, seq, digest, action, seenOutputSeq }: OrderedPtyAction): boolean {
  const isNumbered = isSequence(seq) && seq > 0 && isSequence(seenOutputSeq)
  return producerId !== '' && isNumbered && /^[0-9a-f]{64}$/.test(digest) && isHostedAction(action)
}
