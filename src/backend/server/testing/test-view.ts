/*
 * Acts as one terminal of a page over a WebSocket, and can carry on over a new socket after the
 * old one broke. Attach answers set the binding, the cursor and the emulated screen, and output
 * frames move them on. Actions stay in a map until a receipt settles them. After each connect, the
 * view asks the server about those still open, and sends again those that never arrived. All
 * drawing is chained on one promise, which readers of the screen wait for.
 */
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'
import type { WebSocket } from 'ws'
import { decodeErrorText } from '#common/server/coded-error.ts'
import type { PageMessage } from '#common/server/socket.ts'
import type { TerminalAction, TerminalActionReceipt, TerminalActionRequest } from '#common/terminal/actions.ts'
import type { TerminalAttachRequest, TerminalAttachResult, TerminalOutputFrame } from '#common/terminal/views.ts'
import { createShownTerminal } from '#backend/terminals/screens/testing/shown-terminal.ts'
import { actionDigest } from '#backend/terminals/views/action-digest.ts'
import { waitUntil } from '#test/kit/processes.ts'

/**
 * An action that waits for its receipt. The whole request is kept so that it can be asked about or
 * sent again unchanged, with the same sequence number and digest.
 */
interface Sent {
  request: TerminalActionRequest
  answer(receipt: TerminalActionReceipt): void
}

/** For tests: a terminal in a page, over the page's socket. It shows the output, and types everything exactly once. */
export class SocketView {
  /** All text that it was sent to show. */
  text = ''
  readonly #terminalId: string
  readonly #viewId = randomUUID()
  #socket!: WebSocket
  #attachment: TerminalAttachResult | undefined
  #cursor: { epoch: string; afterSeq: number } | undefined
  #shown = createShownTerminal({ cols: 80, rows: 24 })
  #written: Promise<unknown> = Promise.resolve()
  /**
   * True from sending an attach until its answer is shown. Output frames in between are dropped.
   */
  #isAttaching = false
  /**
   * Goes on counting across connections, so a number stands for one action for as long as the view
   * lives.
   */
  #seq = 0
  /** Actions without an answer, in order. */
  readonly #sent = new Map<number, Sent>()
  /**
   * Resolvers of view requests, by request id.
   */
  readonly #asked = new Map<string, (result: unknown) => void>()

  constructor(terminalId: string) {
    this.#terminalId = terminalId
  }

  /** Connects the view, or resumes it when it was connected before. */
  async connect(socket: WebSocket, request: Partial<TerminalAttachRequest> = {}): Promise<TerminalAttachResult> {
    this.#socket = socket
    // Local to this call, so each socket confirms its own total, starting from zero.
    let handled = 0
    const { promise, resolve, reject } = Promise.withResolvers<TerminalAttachResult>()
    socket.on('message', (content: Buffer) => {
      const message = content.toString()
      handled += message.length
      this.#tell({ type: 'delivery.confirm', data: { handled } })
      const { type, data, acks = [] } = JSON.parse(message)
      // The producer in an ack is passed over, since this view finds its actions by sequence
      // number alone. A range of 4 to 6 settles 4, 5 and 6.
      for (const [, first, last] of acks) {
        for (let seq = first; seq <= last; seq++) this.#settle({ status: 'applied', seq })
      }
      if (type === 'terminal.action.answer') this.#settle(data.receipt)
      if (type === 'terminal-output-v2') this.#take(data)
      if (type === 'terminal-geometry-changed' && data.terminalId === this.#terminalId) this.#resize(data)
      // The server's notice leads to a fresh attach, which resumes from the cursor and brings what
      // is missing in its replay.
      if (type === 'terminal.delivery.notice') this.#attach()
      if (type === 'view.request.result') this.#asked.get(data.requestId)?.(data.result)
      if (type !== 'terminal.attachView.result') return
      if (data.error) return reject(decodeErrorText(data.error))
      this.#show(data.attachment)
      resolve(data.attachment)
    })
    if (socket.readyState === socket.CONNECTING) await once(socket, 'open')
    this.#attach(request)
    const attachment = await promise
    // Has to follow the attach. Connect returns once each open action has been settled or sent
    // again.
    await this.#settleDoubts()
    return attachment
  }

  type(data: string): Promise<TerminalActionReceipt> {
    return this.act({ kind: 'input', data })
  }

  act(action: TerminalAction): Promise<TerminalActionReceipt> {
    // Needs an attachment, so connect must have finished once before the first action.
    const { terminalId, incarnation, producerId, lease } = this.#attachment!.binding
    const seq = ++this.#seq
    const request = { terminalId, incarnation, producerId, lease, seq, digest: actionDigest(action), action }
    const { promise, resolve } = Promise.withResolvers<TerminalActionReceipt>()
    // Recorded before it is sent. If the connection breaks, the next connect still finds the
    // action here, and the caller's promise stays open until then.
    this.#sent.set(seq, { request, answer: resolve })
    this.#tell({ type: 'terminal.action', data: { action: request } })
    return promise
  }

  /** The text of the screen. */
  async screen(): Promise<string> {
    await this.#written
    return this.#shown.text().join('\n').trimEnd()
  }

  /** The complete state: cursor, colours, modes, and what is behind a full-screen program. */
  async state() {
    await this.#written
    return this.#shown.state()
  }

  shows(text: string): Promise<unknown> {
    const what = () => `${text} in ${this.text.slice(-2000)}`
    return waitUntil(async () => (await this.screen()).includes(text), { what })
  }

  /** Finds out what became of actions when the connection broke before they were sent, or before their answer came. */
  async #settleDoubts(): Promise<void> {
    // A map keeps insertion order, so actions are cleared up in the order in which they were
    // typed. Settling deletes the current entry, which a running map iteration allows.
    for (const { request } of this.#sent.values()) {
      let receipt = await this.#ask('reconcileAction', request)
      // The server has the action but no outcome yet, so it is asked again every 10 ms.
      while (receipt.status === 'pending') {
        await sleep(10)
        receipt = await this.#ask('reconcileAction', request)
      }
      // A gap means that the server never got this number, so sending it cannot type the text
      // twice. Any other receipt is final and resolves the promise. The action sent again stays in
      // the map until its own answer comes.
      if (receipt.code === 'sequence-gap') this.#tell({ type: 'terminal.action', data: { action: request } })
      else this.#settle(receipt)
    }
  }

  #ask(op: string, ...args: unknown[]): Promise<TerminalActionReceipt> {
    const requestId = randomUUID()
    const { promise, resolve } = Promise.withResolvers<unknown>()
    this.#asked.set(requestId, resolve)
    this.#tell({ type: 'view.request', data: { requestId, op, args } })
    return promise as Promise<TerminalActionReceipt>
  }

  #attach(request: Partial<TerminalAttachRequest> = {}): void {
    this.#isAttaching = true
    // With an earlier attachment, its lease and the cursor ask for a resume. The caller's fields
    // are spread last and can override both.
    const resume = this.#attachment && { resumeToken: this.#attachment.binding.lease, ...this.#cursor }
    const view = { viewId: this.#viewId, ...resume, ...request }
    const data = { requestId: randomUUID(), terminalId: this.#terminalId, request: view }
    this.#tell({ type: 'terminal.attachView', data })
  }

  #show(attachment: TerminalAttachResult): void {
    const { replay } = attachment
    this.#isAttaching = false
    this.#attachment = attachment
    this.#cursor = { epoch: replay.epoch, afterSeq: replay.throughSeq }
    // A reset replay starts on an empty screen of its own size. Without reset, the replay
    // continues on the present screen.
    if (replay.reset) this.#shown = createShownTerminal(replay)
    this.#write(replay.restorePrefix + replay.data)
  }

  #take({ epoch, fromSeq, throughSeq, data }: TerminalOutputFrame): void {
    // The answer to the attach brings it too.
    if (this.#isAttaching) return
    // Output must follow on directly: with a cursor of 12, a frame from 13 is taken, and one from
    // 12 or 14 throws.
    if (fromSeq !== this.#cursor!.afterSeq + 1) throw new Error(`Output ${fromSeq} after ${this.#cursor!.afterSeq}`)
    this.#cursor = { epoch, afterSeq: throughSeq }
    this.#write(data)
  }

  /** Resizes the view. Output from before belongs to the old size. */
  #resize({ cols, rows }: { cols: number; rows: number }): void {
    // Waits for the writes so far, so that they wrap at the old width.
    this.#written = this.#written.then(() => this.#shown.terminal.resize(cols, rows))
  }

  #write(data: string): void {
    this.text += data
    this.#written = Promise.all([this.#written, this.#shown.write(data)])
  }

  #settle(receipt: TerminalActionReceipt): void {
    // A receipt can come twice, as an ack and as an answer. The second finds no entry and does
    // nothing.
    this.#sent.get(receipt.seq)?.answer(receipt)
    this.#sent.delete(receipt.seq)
  }

  #tell(message: PageMessage): void {
    this.#socket.send(JSON.stringify(message))
  }
}
