import { randomUUID } from 'node:crypto'
import type { HostedAction, OrderedPtyAction, PtyActionResult } from '#common/orbiter/frames.ts'
import type { TerminalActionReceipt, TerminalActionRequest, TerminalReceiptCode } from '#common/terminal/actions.ts'
import { isWithinTerminalBounds, terminalBounds } from '#common/terminal/records.ts'
import type { OrbiterConnection } from '../orbiter-link/connection.ts'
import { inputChunkBytes } from '../orbiter-link/limits.ts'
import { mapOrderedActionResult } from '../pty/hosted-action-receipt.ts'
import type { EmulatorSize } from '../screens/emulator.ts'
import { actionDigest } from '../views/action-digest.ts'
import type { HostedTerminal, TerminalInputRecorder } from './hosted-terminal.ts'

export const hostedActionLimits = {
  /** How many bytes of typed and pasted input may wait to be sent. */
  ownInputBytes: 8 * 1024 * 1024,
  inFlight: 64,
  heldActions: 256,
  /**
   * How many bytes of held actions may wait. No single action may be larger either, since an Orbiter takes no larger
   * frames.
   */
  heldBytes: 4 * 1024 * 1024,
  /**
   * How long a view's action may wait. Afterwards it is given back unsent, because nobody expects it to take effect any
   * more.
   */
  holdMs: 10_000,
  rememberedActions: 1024,
}

/** A view that waits for the outcome of its action. */
interface Caller {
  producerId: string
  /** The number that the view gave its action. */
  seq: number
  answer(receipt: TerminalActionReceipt): void
}

interface QueuedAction {
  action: HostedAction
  /** The size of the input; 0 for a resize. */
  bytes: number
  seenOutputSeq: number
  held?: { caller: Caller; expiry: NodeJS.Timeout }
  /**
   * Input that the recorder hears of only when it is sent, because it was typed while the keys of views were held back.
   */
  unnoted?: string
  nudge?: RepaintNudge
}

interface InFlightAction {
  frame: OrderedPtyAction
  caller?: Caller
  /** Whether the action was sent again after a reconnect. */
  resent: boolean
  nudge?: RepaintNudge
}

/** A short change of the terminal's size, after which the program draws its screen anew. */
interface RepaintNudge extends EmulatorSize {
  shrunkRows: number
}

export interface HostedActionsOptions {
  lastOutputSeq: () => number
  recorder?: TerminalInputRecorder
  /** Whether the program draws its screen anew when its size changes. */
  repaintsOnResize: () => boolean
  limits?: Partial<typeof hostedActionLimits>
}

/**
 * Brings input and resizes to a hosted terminal exactly once and in order, also while its Orbiter is out of reach for a
 * moment. Actions without an answer are kept, and sent again as they were.
 */
export class HostedActions {
  /** Undefined until an Orbiter was reached. Without support, input and sizes are sent without proof of arrival. */
  orderedActionsSupported: boolean | undefined
  readonly #terminal: HostedTerminal
  readonly #options: HostedActionsOptions
  readonly #limits: typeof hostedActionLimits

  #orbiterProducerId = randomUUID()
  #nextOrbiterSeq = 1
  #queuedActions: QueuedAction[] = []
  readonly #inFlightOrderedActions = new Map<string, InFlightAction>()
  /** The actions about which views may ask again, by the view's id and number. */
  readonly #orderedActions = new Map<string, { digest: string; receipt: TerminalActionReceipt }>()
  #queuedOwnBytes = 0
  /** How many callers of `holdKeys` currently hold back the keys of people. */
  #keyHolds = 0
  /** Held keys of pages that don't number their actions. */
  #heldKeys: string[] = []
  #heldCallerActions = 0
  #heldCallerBytes = 0
  /** Whether some input may have been lost. */
  #inputUnproven = false
  #inputSinceSettled = false
  #orbiterInputBytes = 0
  /** Input for an Orbiter without ordered actions, while it is out of reach. */
  #pendingInput: string[] = []
  #pendingInputBytes = 0
  #repaintNudge: RepaintNudge | null = null

  constructor(terminal: HostedTerminal, options: HostedActionsOptions) {
    this.#terminal = terminal
    this.#options = options
    this.#limits = { ...hostedActionLimits, ...options.limits }
  }

  get isNudging(): boolean {
    return this.#repaintNudge !== null
  }

  write(text: string): void {
    const { closing, agentGone, connection, id, logger } = this.#terminal
    if (closing || agentGone || text === '') return
    this.#noteInput(text)
    if (this.orderedActionsSupported) return this.queueOwnInput(text)
    if (!connection) return this.#bufferInput(text)
    try {
      connection.sendPtyInput(text)
    } catch (err) {
      logger.debug('write failed', { err, terminalId: id })
    }
  }

  /** Takes the keys of a page that doesn't number its actions. */
  typeKeys(keys: string): void {
    if (this.#keyHolds > 0) this.#heldKeys.push(keys)
    else this.write(keys)
  }

  queueOwnInput(text: string): void {
    const bytes = Buffer.from(text)
    if (bytes.length === 0) return
    if (this.#queuedOwnBytes + bytes.length > this.#limits.ownInputBytes) return this.#dropInput(bytes.length)
    const seenOutputSeq = this.#options.lastOutputSeq()
    for (let start = 0; start < bytes.length; start += inputChunkBytes) {
      const chunk = bytes.subarray(start, start + inputChunkBytes)
      const action = { kind: 'input', b64: chunk.toString('base64') } as const
      this.#queuedActions.push({ action, bytes: chunk.length, seenOutputSeq })
    }
    this.#queuedOwnBytes += bytes.length
    this.drainQueuedActions()
  }

  resize(givenCols: number, givenRows: number): void {
    if (!isWithinTerminalBounds(givenCols, givenRows)) return
    const [cols, rows] = [Math.floor(givenCols), Math.floor(givenRows)]
    const terminal = this.#terminal
    this.#overrideNudge({ cols, rows })
    const isOver = terminal.closing || terminal.agentGone
    if (this.orderedActionsSupported) {
      // The nudge that still runs ends with this very size.
      if (!this.#repaintNudge && !isOver) this.queueOwnResize({ cols, rows })
      return
    }
    this.#noteSize({ cols, rows })
    if (isOver || !terminal.connection) return
    try {
      terminal.connection.resizePty(cols, rows)
    } catch (err) {
      terminal.logger.debug('resize failed', { err, terminalId: terminal.id })
    }
  }

  /** Changes the size. False when the terminal has that size already. */
  queueOwnResize({ cols, rows }: EmulatorSize, nudge?: RepaintNudge): boolean {
    const terminal = this.#terminal
    const resize: QueuedAction = {
      action: { kind: 'resize', cols, rows },
      bytes: 0,
      seenOutputSeq: this.#options.lastOutputSeq(),
      ...(nudge && { nudge }),
    }
    const last = this.#queuedActions.at(-1)
    if (last?.action.kind === 'resize' && !last.held) this.#queuedActions[this.#queuedActions.length - 1] = resize
    else {
      const inFlight = [...this.#inFlightOrderedActions.values()]
      const isResizing = inFlight.some(({ frame }) => frame.action.kind === 'resize')
      if (cols === terminal.cols && rows === terminal.rows && !isResizing) return false
      this.#queuedActions.push(resize)
    }
    this.drainQueuedActions()
    return true
  }

  /** Takes an action of a view. The view gets `pending` at first, and the final receipt through `settle`. */
  applyOrderedAction(
    request: TerminalActionRequest,
    settle: (receipt: TerminalActionReceipt) => void = () => {},
  ): TerminalActionReceipt {
    const { incarnation, producerId, seq, digest, action } = request
    const terminal = this.#terminal
    const reject = (code: TerminalReceiptCode) => ({ status: 'rejected', seq, code }) as const
    if (incarnation !== terminal.incarnation) return reject('session-mismatch')
    if (terminal.closing || terminal.agentGone) return reject('terminal-unavailable')
    if (!this.orderedActionsSupported) return reject('unsupported')
    if (action.kind === 'resize') {
      const { cols, rows } = action
      const isWhole = Number.isSafeInteger(cols) && Number.isSafeInteger(rows)
      if (!isWhole || !isWithinTerminalBounds(cols, rows)) return reject('invalid-bounds')
      this.#overrideNudge(action)
    }
    const hosted: HostedAction =
      action.kind === 'input' ? { kind: 'input', b64: Buffer.from(action.data).toString('base64') } : action

    const key = keyOf(producerId, seq)
    const remembered = { digest, receipt: { status: 'pending', seq } as TerminalActionReceipt }
    const answer = (receipt: TerminalActionReceipt) => {
      remembered.receipt = receipt
      settle(receipt)
    }
    this.#orderedActions.set(key, remembered)
    const text = action.kind === 'input' ? action.data : undefined
    if (!this.holdCallerAction(hosted, { producerId, seq, answer }, this.#keyHolds > 0 ? text : undefined)) {
      this.#orderedActions.delete(key)
      return reject('queue-full')
    }
    if (text !== undefined && this.#keyHolds === 0) this.#noteInput(text)
    if (this.#orderedActions.size > this.#limits.rememberedActions) {
      this.#orderedActions.delete(this.#orderedActions.keys().next().value!)
    }
    return remembered.receipt
  }

  /** Queues a view's action behind all others that wait. False when too much waits. */
  holdCallerAction(action: HostedAction, caller: Caller, unnoted?: string): boolean {
    const bytes = action.kind === 'input' ? Buffer.byteLength(action.b64, 'base64') : 0
    const { heldActions, heldBytes, holdMs } = this.#limits
    if (this.#heldCallerActions >= heldActions || this.#heldCallerBytes + bytes > heldBytes) return false
    const expiry = setTimeout(() => this.withdrawHeld(caller.producerId, 'terminal-unavailable', entry), holdMs)
    expiry.unref()
    const seenOutputSeq = this.#options.lastOutputSeq()
    const entry: QueuedAction = { action, bytes, seenOutputSeq, held: { caller, expiry }, unnoted }
    this.#queuedActions.push(entry)
    this.#heldCallerActions += 1
    this.#heldCallerBytes += bytes
    this.drainQueuedActions()
    return true
  }

  /** Holds back what people type while Orvane types, until the answered function is called. */
  holdKeys(): () => void {
    this.#keyHolds += 1
    return () => {
      this.#keyHolds -= 1
      if (this.#keyHolds > 0) return
      for (const entry of this.#queuedActions) {
        if (entry.unnoted !== undefined) this.#noteInput(entry.unnoted)
        entry.unnoted = undefined
      }
      this.drainQueuedActions()
      for (const keys of this.#heldKeys.splice(0)) this.write(keys)
    }
  }

  /**
   * Gives waiting actions of a view back unsent: all of them, or those from an entry of the queue on, since later ones
   * must never go first.
   */
  withdrawHeld(producerId: string, code: TerminalReceiptCode, from?: QueuedAction): void {
    const start = from ? this.#queuedActions.indexOf(from) : 0
    if (start === -1) return
    const withdrawn = this.#queuedActions
      .slice(start)
      .flatMap((entry) => (entry.held?.caller.producerId === producerId ? [{ entry, caller: entry.held.caller }] : []))
    const entries = new Set(withdrawn.map(({ entry }) => entry))
    this.#queuedActions = this.#queuedActions.filter((entry) => !entries.has(entry))
    for (const entry of entries) this.#release(entry)
    for (const { caller } of withdrawn) caller.answer({ status: 'rejected', seq: caller.seq, code })
  }

  /** Answers what became of a view's action, as far as that is known. */
  reconcileOrderedAction(request: TerminalActionRequest): TerminalActionReceipt {
    const { terminalId, incarnation, producerId, seq, digest } = request
    const reject = (code: TerminalReceiptCode) => ({ status: 'rejected', seq, code }) as const
    if (terminalId !== this.#terminal.id || incarnation !== this.#terminal.incarnation) {
      return reject('session-mismatch')
    }
    if (this.orderedActionsSupported === false) return reject('unsupported')
    const remembered = this.#orderedActions.get(keyOf(producerId, seq))
    if (!remembered) return { status: 'unknown', seq, code: 'proof-lost' }
    return remembered.digest === digest ? remembered.receipt : reject('sequence-conflict')
  }

  drainQueuedActions(): void {
    const { connection, id, logger } = this.#terminal
    if (!connection?.supportsOrderedPtyActions) return
    while (this.#inFlightOrderedActions.size < this.#limits.inFlight) {
      const index = this.#keyHolds > 0 ? this.#queuedActions.findIndex(({ held }) => !held) : 0
      const next = this.#queuedActions[index]
      if (!next) return
      try {
        this.sendOrdered(connection, next)
      } catch (err) {
        logger.debug('terminal write deferred', { err, terminalId: id })
        return
      }
      this.#queuedActions.splice(index, 1)
      this.#release(next)
    }
  }

  sendOrdered(connection: OrbiterConnection, { action, seenOutputSeq, held, nudge }: QueuedAction): void {
    const frame: OrderedPtyAction = {
      producerId: this.#orbiterProducerId,
      seq: this.#nextOrbiterSeq,
      digest: actionDigest(action),
      action,
      seenOutputSeq,
    }
    connection.sendOrderedPtyAction(frame)
    this.#nextOrbiterSeq += 1
    this.#terminal.lastActiveAt = new Date().toISOString()
    this.#inFlightOrderedActions.set(keyOf(frame.producerId, frame.seq), {
      frame,
      resent: false,
      ...(held && { caller: held.caller }),
      ...(nudge && { nudge }),
    })
  }

  acceptOrderedActionResult(result: PtyActionResult): void {
    if (result.status === 'pending') return
    if (result.inputBytes !== undefined) this.#orbiterInputBytes = result.inputBytes
    const key = keyOf(result.producerId, result.seq)
    const inFlight = this.#inFlightOrderedActions.get(key)
    if (!inFlight) return
    this.#inFlightOrderedActions.delete(key)
    const { frame, caller, resent } = inFlight
    if (result.status !== 'applied' && result.producerId === this.#orbiterProducerId) {
      this.#terminal.logger.warn('terminal action was not applied; starting a new orbiter producer', {
        terminalId: this.#terminal.id,
        code: result.code,
      })
      this.#startProducer()
    }
    const receipt = mapOrderedActionResult(result, caller?.seq ?? result.seq, resent)
    const isApplied = receipt.status === 'applied'
    if (frame.action.kind === 'input' && (caller ? receipt.status === 'unknown' : !isApplied)) {
      this.#inputUnproven = true
    }
    this.#settle(inFlight, receipt)
    if (caller && !isApplied) this.withdrawHeld(caller.producerId, 'producer-blocked')
    this.drainQueuedActions()
    this.reportInputSettled()
  }

  /** Sends the waiting actions to an Orbiter that was reached again. */
  resume(connection: OrbiterConnection): void {
    this.orderedActionsSupported = connection.supportsOrderedPtyActions
    this.resendInFlightOrderedActions(connection)
    this.flushPendingInput(connection)
    this.drainQueuedActions()
  }

  resendInFlightOrderedActions(connection: OrbiterConnection): void {
    if (this.#inFlightOrderedActions.size === 0) return
    if (!connection.supportsOrderedPtyActions) return this.loseOrderedActionProof()
    try {
      for (const inFlight of this.#inFlightOrderedActions.values()) {
        connection.sendOrderedPtyAction(inFlight.frame)
        inFlight.resent = true
      }
    } catch (err) {
      this.#terminal.logger.warn('failed to resend pending terminal actions after reconnect', {
        err,
        terminalId: this.#terminal.id,
      })
    }
  }

  flushPendingInput(connection: OrbiterConnection): void {
    if (this.#pendingInput.length === 0) return
    const text = this.#pendingInput.join('')
    this.#pendingInput = []
    this.#pendingInputBytes = 0
    if (this.orderedActionsSupported) return this.queueOwnInput(text)
    try {
      connection.sendPtyInput(text)
    } catch (err) {
      const message = 'failed to flush buffered terminal input after reconnect'
      this.#terminal.logger.warn(message, { err, terminalId: this.#terminal.id })
    }
  }

  /** Gives up on the actions without an answer, because nobody can tell any more whether they arrived. */
  loseOrderedActionProof(): void {
    this.cancelNudge()
    const inFlight = [...this.#inFlightOrderedActions.values()]
    const queued = this.#queuedActions
    this.#inFlightOrderedActions.clear()
    this.#queuedActions = []
    const mayBeLost = [...inFlight.map(({ frame }) => frame), ...queued.filter(({ held }) => !held)]
    if (mayBeLost.some(({ action }) => action.kind === 'input')) this.#inputUnproven = true
    for (const entry of queued) this.#release(entry)
    if (inFlight.length > 0) this.#startProducer()
    for (const { caller } of inFlight) {
      caller?.answer({ status: 'unknown', seq: caller.seq, code: 'proof-lost' })
    }
    for (const { held } of queued) {
      held?.caller.answer({ status: 'rejected', seq: held.caller.seq, code: 'terminal-unavailable' })
    }
  }

  /** Makes a program that draws the whole screen draw it anew. */
  startRepaintNudge(): void {
    const { closing, agentGone, cols, rows, connection } = this.#terminal
    if (this.#repaintNudge || closing || agentGone || !this.#options.repaintsOnResize()) return
    const { minRows, maxRows } = terminalBounds
    const shrunkRows = rows - 1 < minRows ? rows + 1 : rows - 1
    if (rows < minRows || shrunkRows > maxRows || (this.orderedActionsSupported && this.#isResizePending())) return
    const nudge = { cols, rows, shrunkRows }
    this.#repaintNudge = nudge
    if (this.orderedActionsSupported) this.queueOwnResize({ cols, rows: shrunkRows }, nudge)
    else if (connection) this.runLegacyRepaintNudge(connection)
  }

  runLegacyRepaintNudge(connection: OrbiterConnection): void {
    const nudge = this.#repaintNudge
    this.#repaintNudge = null
    const { id, cols, rows, callbacks, logger } = this.#terminal
    if (!nudge || nudge.cols !== cols || nudge.rows !== rows) return
    try {
      for (const each of [nudge.shrunkRows, rows]) {
        connection.resizePty(cols, each)
        callbacks.onResized(id, cols, each)
      }
    } catch (err) {
      logger.debug('repaint nudge failed', { err, terminalId: id })
    }
  }

  cancelNudge(): void {
    this.#repaintNudge = null
  }

  /** Tells the recorder that no typed input is on its way any more. */
  reportInputSettled(): void {
    const { recorder } = this.#options
    const waiting = [...this.#queuedActions, ...[...this.#inFlightOrderedActions.values()].map(({ frame }) => frame)]
    const isSettled =
      !this.#inputUnproven && this.#pendingInput.length === 0 && !waiting.some(({ action }) => action.kind === 'input')
    if (!recorder || !this.#inputSinceSettled || !isSettled) return
    this.#inputSinceSettled = false
    try {
      recorder.inputSettled(this.#orbiterInputBytes)
    } catch (err) {
      this.#terminal.logger.warn('terminal input recorder failed', { err, terminalId: this.#terminal.id })
    }
  }

  #noteInput(text: string): void {
    this.#inputSinceSettled = true
    this.#options.recorder?.beforeInput(text)
  }

  #bufferInput(text: string): void {
    const bytes = Buffer.byteLength(text)
    if (this.#pendingInputBytes + bytes > this.#limits.ownInputBytes) return this.#dropInput(bytes)
    this.#pendingInput.push(text)
    this.#pendingInputBytes += bytes
  }

  #dropInput(bytes: number): void {
    this.#inputUnproven = true
    const fields = { terminalId: this.#terminal.id, bytes }
    this.#terminal.logger.warn('dropping terminal input the orbiter has no room for', fields)
  }

  #startProducer(): void {
    this.#orbiterProducerId = randomUUID()
    this.#nextOrbiterSeq = 1
  }

  #release({ bytes, held, action }: QueuedAction): void {
    if (!held) {
      if (action.kind === 'input') this.#queuedOwnBytes -= bytes
      return
    }
    clearTimeout(held.expiry)
    this.#heldCallerActions -= 1
    this.#heldCallerBytes -= bytes
  }

  #settle({ frame, caller, nudge }: InFlightAction, receipt: TerminalActionReceipt): void {
    const terminal = this.#terminal
    const { action } = frame
    if (receipt.status === 'applied' && action.kind === 'resize') this.#noteSize(action)
    const isCurrent = nudge !== undefined && nudge === this.#repaintNudge
    if (isCurrent) this.#continueNudge(nudge, receipt.status === 'applied')
    if (caller) caller.answer(receipt)
    else if (receipt.status === 'applied' && action.kind === 'resize') {
      terminal.callbacks.onResized(terminal.id, action.cols, action.rows)
    }
  }

  #noteSize({ cols, rows }: EmulatorSize): void {
    const terminal = this.#terminal
    const isSame = terminal.cols === cols && terminal.rows === rows
    terminal.cols = cols
    terminal.rows = rows
    if (!isSame && !this.#repaintNudge) terminal.saveRecovery({ cols, rows })
  }

  #continueNudge(nudge: RepaintNudge, isApplied: boolean): void {
    const isShrunk = isApplied && this.#terminal.rows === nudge.shrunkRows
    if (!isShrunk || !this.queueOwnResize(nudge, nudge)) this.#repaintNudge = null
  }

  /** Corrects a nudge that is under way, because somebody wants another size than it would end with. */
  #overrideNudge({ cols, rows }: EmulatorSize): void {
    const nudge = this.#repaintNudge
    if (nudge && (nudge.cols !== cols || nudge.rows !== rows)) this.#repaintNudge = null
  }

  #isResizePending(): boolean {
    const { cols, rows } = this.#terminal
    const waiting = [...this.#queuedActions, ...[...this.#inFlightOrderedActions.values()].map(({ frame }) => frame)]
    return waiting.some(({ action }) => action.kind === 'resize' && (action.cols !== cols || action.rows !== rows))
  }
}

const keyOf = (producerId: string, seq: number) => `${seq} ${producerId}`
