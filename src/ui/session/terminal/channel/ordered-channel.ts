import { sha256 } from '@noble/hashes/sha2.js'
import { actionText } from '#common/orbiter/action-text.ts'
import type { TerminalAction, TerminalActionReceipt, TerminalActionRequest } from '#common/terminal/actions.ts'
import type { TerminalViewBinding } from '#common/terminal/views.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import type { DroppedByChannel } from './dropped-input.ts'
import { ActionQueue, type QueuedAction } from './action-queue.ts'
import type { ChannelStatus, SuspendReason, TerminalChannel, TerminalChannelOptions } from './terminal-channel.ts'

/** Fewer than the client can wait for, which other terminals of the page need too. */
const maxInFlight = 32
/** A long paste leaves in parts of this length. */
const maxActionUnits = 64 * 1024
/** Of what is typed while nothing can be sent. */
const maxHeldUnits = 4 * 1024 * 1024
/** Whoever types a line to its end without looking up shall not have its second half run. */
const pauseMs = 250
const askAgainMs = { first: 50, most: 2000 }

interface SentAction extends Pick<QueuedAction, 'typedChars'> {
  request: TerminalActionRequest
  /** Its answer was lost, or is still to come. */
  isUnsure: boolean
}

/**
 * Types everything once and in order, over any connection. Each action has its number and keeps it: when an answer is
 * lost the back end is asked what became of the action, and only one that never arrived is sent again. After an action
 * that was refused, what stood behind it is dropped, so that the end of a line never runs without its start.
 */
export class OrderedTerminalChannel implements TerminalChannel {
  readonly #client: BackendClient
  readonly #options: Omit<TerminalChannelOptions, 'binding'>
  #binding: TerminalViewBinding
  #nextSeq = 1
  readonly #queue = new ActionQueue()
  /** In the order of their numbers. */
  #sent = new Map<number, SentAction>()
  #held: SuspendReason | null = null
  /** The first action that was not applied, with the typed characters that went down with it. */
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
    // What the terminal answers by itself is for the moment in which it was asked.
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

  /** Tells what has not arrived by now. */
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

  /** Asks for the oldest doubtful action first: what became of it decides about those behind it. */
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
      // It never arrived.
      sent.isUnsure = false
      void this.#send(sent)
    } else this.#settle(sent, receipt)
    this.#settleDoubts()
    this.#pump()
  }

  /** Has the back end take new actions, once nothing is left of the line that was cut off. */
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

  /** Nobody will hear any more what became of the actions that are under way. */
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
