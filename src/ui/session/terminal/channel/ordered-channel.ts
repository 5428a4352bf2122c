import { sha256 } from '@noble/hashes/sha2.js'
import { actionText } from '#common/orbiter/action-text.ts'
import type { TerminalAction, TerminalActionReceipt, TerminalActionRequest } from '#common/terminal/actions.ts'
import type { TerminalViewBinding } from '#common/terminal/views.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import type { DroppedByChannel } from './dropped-input.ts'
import { ActionQueue, type QueuedAction } from './action-queue.ts'
import type { ChannelStatus, SuspendReason, TerminalChannel, TerminalChannelOptions } from './terminal-channel.ts'

/**
 * The most unanswered requests of one terminal. It is below the client's limit, which all terminals of the page share.
 */
const maxInFlight = 32
/** The most characters in one request. A long paste is sent in several. */
const maxActionUnits = 64 * 1024
/** The most characters that are kept while nothing can be sent. */
const maxHeldUnits = 4 * 1024 * 1024
/**
 * How long typing must have paused before input is sent again after a loss. Otherwise the second half of a line that is
 * being typed would be run as a command.
 */
const pauseMs = 250
const askAgainMs = { first: 50, most: 2000 }

interface SentAction extends Pick<QueuedAction, 'typedChars'> {
  request: TerminalActionRequest
  /** The answer was lost, or is still to come. */
  isUnsure: boolean
}

/**
 * Sends input to a terminal exactly once and in order, over any connection. Each action keeps its number. When an
 * answer is lost, the back end is asked what became of the action, and only one that never arrived is sent again. When
 * an action is refused, those behind it are dropped, so that the end of a line never runs without its beginning.
 */
export class OrderedTerminalChannel implements TerminalChannel {
  readonly #client: BackendClient
  readonly #options: Omit<TerminalChannelOptions, 'binding'>
  #binding: TerminalViewBinding
  #nextSeq = 1
  readonly #queue = new ActionQueue()
  /** The unanswered actions by number, in ascending order. */
  #sent = new Map<number, SentAction>()
  #held: SuspendReason | null = null
  /** The first action that was refused, and how many typed characters were lost with it. */
  #refusal: { receipt: TerminalActionReceipt; chars: number } | null = null
  #isAsking = false
  #askTimer: ReturnType<typeof setTimeout> | undefined
  #askDelayMs = askAgainMs.first
  #lastTypedAt = -Infinity
  #status: ChannelStatus = 'open'
  #whenOpen: (() => void)[] = []
  #whenDrained: (() => void)[] = []
  #isDisposed = false

  constructor(
    client: BackendClient,
    { binding, ...options }: TerminalChannelOptions & { binding: TerminalViewBinding },
  ) {
    this.#client = client
    this.#binding = binding
    this.#options = options
  }

  writeInput(text: string, typed = true): void {
    // Text that nobody typed is the terminal's own answer to the program, and would come too late if it were held.
    if (this.#isDisposed || text === '' || (!typed && !this.#canSend)) return
    if (typed) this.#lastTypedAt = performance.now()
    this.#queue.write(text, typed)
    if (this.#held && this.#queue.typedChars > maxHeldUnits) {
      this.#options.onInputDropped({ origin: 'held', cause: 'overflow', chars: this.discard() })
    }
    this.#pump()
  }

  resize(cols: number, rows: number): void {
    if (this.#isDisposed) return
    this.#queue.resize(cols, rows)
    this.#pump()
  }

  suspend(reason: SuspendReason): void {
    this.#held = reason
    this.#settleDoubts()
    this.#report()
  }

  resume(): Promise<void> {
    this.#held = null
    this.#askDelayMs = askAgainMs.first
    this.#settleDoubts()
    this.#pump()
    return this.#canSend ? Promise.resolve() : new Promise((resolve) => this.#whenOpen.push(resolve))
  }

  drain(): Promise<void> {
    return this.#isDrained ? Promise.resolve() : new Promise((resolve) => this.#whenDrained.push(resolve))
  }

  pendingInput(): number {
    return this.#queue.typedChars
  }

  discard(): number {
    return this.#queue.dropInput().typedChars
  }

  rebind(binding: TerminalViewBinding): void {
    const isSame = binding.producerId === this.#binding.producerId
    this.#binding = binding
    if (isSame) return
    this.#abandon('new-producer')
    this.#nextSeq = 1
    this.#pump()
  }

  /** Ends the channel, and reports what hasn't arrived by now. */
  dispose(): void {
    if (this.#isDisposed) return
    this.#abandon('view-left')
    this.#giveUp({ reason: 'not-sent', giveUp: 'view-left' }, 0)
    this.#isDisposed = true
    clearTimeout(this.#askTimer)
    this.#queue.clear()
    this.#report()
  }

  get #isUnsure(): boolean {
    return this.#sent.values().some((action) => action.isUnsure)
  }

  get #canSend(): boolean {
    return !this.#isDisposed && this.#held === null && this.#refusal === null && !this.#isUnsure
  }

  get #isDrained(): boolean {
    return this.#isDisposed || (this.#queue.isEmpty && this.#sent.size === 0 && this.#refusal === null)
  }

  #pump() {
    while (this.#canSend && this.#sent.size < maxInFlight) {
      const next = this.#queue.take(maxActionUnits)
      if (!next) break
      const seq = this.#nextSeq++
      const { terminalId, incarnation, producerId, lease } = this.#binding
      const { action, typedChars } = next
      const request = { terminalId, incarnation, producerId, lease, seq, digest: digestOf(action), action }
      const sent: SentAction = { request, typedChars, isUnsure: false }
      this.#sent.set(seq, sent)
      void this.#send(sent)
    }
    this.#report()
  }

  async #send(sent: SentAction) {
    const receipt = await this.#client.sendTerminalAction(sent.request).catch(() => undefined)
    if (this.#sent.get(sent.request.seq) !== sent) return
    if (receipt && receipt.status !== 'pending' && receipt.code !== 'sequence-gap') return this.#settle(sent, receipt)
    sent.isUnsure = true
    this.#settleDoubts()
    this.#report()
  }

  #settle({ request: { seq }, typedChars }: SentAction, receipt: TerminalActionReceipt) {
    this.#sent.delete(seq)
    if (receipt.status !== 'applied') {
      this.#refusal ??= { receipt: { ...receipt, seq }, chars: 0 }
      this.#refusal.chars += typedChars
    }
    if (this.#refusal && this.#sent.size === 0) void this.#reopen()
    this.#pump()
  }

  /** Asks what became of unanswered actions, the oldest first: its outcome decides about those behind it. */
  #settleDoubts() {
    const doubtful = this.#sent.values().find((action) => action.isUnsure)
    if (this.#isAsking || this.#isDisposed || this.#held === 'offline') return
    if (doubtful) void this.#ask(doubtful)
    else if (this.#refusal && this.#sent.size === 0) void this.#reopen()
  }

  async #ask(sent: SentAction) {
    const { request } = sent
    const [oldest = request.seq] = this.#sent.keys()
    const receipt = await this.#askOnce(() => this.#client.terminal.reconcileAction(request))
    if (this.#sent.get(request.seq) !== sent) return this.#settleDoubts()
    if (!receipt || receipt.status === 'pending') return this.#askLater()
    this.#askDelayMs = askAgainMs.first
    if (receipt.code === 'sequence-gap' && receipt.expectedSeq !== undefined && receipt.expectedSeq >= oldest) {
      // The back end still waits for this action or an earlier one, so it never arrived.
      sent.isUnsure = false
      void this.#send(sent)
    } else this.#settle(sent, receipt)
    this.#settleDoubts()
    this.#pump()
  }

  /** Lets the back end accept actions again after a refusal, once the rest of the interrupted line is dropped. */
  async #reopen() {
    const { producerId } = this.#binding
    if (this.#isAsking || this.#held === 'offline') return
    const pauseLeftMs = this.#lastTypedAt + pauseMs - performance.now()
    if (pauseLeftMs > 0) return this.#askLater(pauseLeftMs)
    const isOpen = await this.#askOnce(async () => {
      await this.#client.terminal.resumeProducer(this.#binding, this.#nextSeq)
      return true
    })
    if (this.#isDisposed || !this.#refusal || producerId !== this.#binding.producerId) return
    if (!isOpen) return this.#askLater()
    const { receipt, chars } = this.#refusal
    const { status, code, seq } = receipt
    this.#refusal = null
    const reason = status === 'unknown' ? 'delivery-unknown' : code === 'queue-full' ? 'backpressure' : 'not-sent'
    this.#giveUp({ reason, status, seq, ...(code && { code }) }, chars)
    this.#pump()
  }

  async #askOnce<Answer>(ask: () => Promise<Answer>): Promise<Answer | undefined> {
    this.#isAsking = true
    try {
      return await ask()
    } catch {
      return undefined
    } finally {
      this.#isAsking = false
    }
  }

  #askLater(delayMs = this.#askDelayMs) {
    clearTimeout(this.#askTimer)
    this.#askTimer = setTimeout(() => this.#settleDoubts(), delayMs)
    this.#askDelayMs = Math.min(this.#askDelayMs * 2, askAgainMs.most)
  }

  /** Stops asking for the outcome of unanswered actions, and reports them as unknown. */
  #abandon(giveUp: string) {
    const lost = [...this.#sent.values()].reduce((sum, { typedChars }) => sum + typedChars, this.#refusal?.chars ?? 0)
    const wasInterrupted = this.#sent.size > 0 || this.#refusal !== null
    this.#sent = new Map()
    this.#refusal = null
    if (wasInterrupted) this.#giveUp({ reason: 'delivery-unknown', giveUp }, lost)
  }

  #giveUp(why: Omit<DroppedByChannel, 'origin' | 'chars'>, lost: number) {
    const chars = lost + this.discard()
    if (chars > 0) this.#options.onInputDropped({ origin: 'channel', ...why, chars })
  }

  #report() {
    if (this.#canSend) for (const resolve of this.#whenOpen.splice(0)) resolve()
    if (this.#isDrained) for (const resolve of this.#whenDrained.splice(0)) resolve()
    const status = this.#isUnsure ? 'unsure' : this.#canSend ? 'open' : 'held'
    if (status === this.#status || this.#isDisposed) return
    this.#status = status
    this.#options.onStatusChange(status)
  }
}

const encoder = new TextEncoder()
const digestOf = (action: TerminalAction): string => sha256(encoder.encode(actionText(action))).toHex()
