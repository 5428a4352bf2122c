/*
 * Plays the part of a page that shows one terminal over a WebSocket. Connecting sends an attach
 * request, and its answer supplies the binding for actions, the replay to draw and the cursor from
 * which output has to continue. Output frames then go to an emulated screen, while answers and
 * acks resolve the promises of earlier actions. Connect has to finish before anything is typed,
 * because actions take their binding from the attachment.
 */
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import type { WebSocket } from 'ws'
import { decodeErrorText } from '#common/server/coded-error.ts'
import type { TerminalAction, TerminalActionReceipt } from '#common/terminal/actions.ts'
import type { TerminalAttachRequest, TerminalAttachResult, TerminalOutputFrame } from '#common/terminal/views.ts'
import { createShownTerminal } from '#backend/terminals/screens/shown-terminal.ts'
import { actionDigest } from '#backend/terminals/views/action-digest.ts'
import { waitUntil } from '#test/kit/processes.ts'

type Answer = { receipt?: TerminalActionReceipt; error?: string }

/** For tests: a terminal in a page, over the page's socket. What it types is sent again until it has an answer. */
export class SocketView {
  readonly #terminalId: string
  readonly #viewId = randomUUID()
  #socket!: WebSocket
  #attachment: TerminalAttachResult | undefined
  #shown = createShownTerminal({ cols: 80, rows: 24 })
  #written: Promise<unknown> = Promise.resolve()
  /**
   * The last output shown. A later attach sends it along to resume from there.
   */
  #cursor: { epoch: string; afterSeq: number } | undefined
  #handled = 0
  #seq = 0
  /**
   * Resolvers of unanswered actions, keyed by sequence number and producer, such as "3 abc".
   */
  readonly #answers = new Map<string, (answer: Answer) => void>()
  /** All that it was sent to show. */
  text = ''

  constructor(terminalId: string) {
    this.#terminalId = terminalId
  }

  async connect(socket: WebSocket, request: Partial<TerminalAttachRequest> = {}): Promise<TerminalAttachResult> {
    this.#socket = socket
    // The count of handled characters belongs to one socket, so a new connection starts again from
    // zero.
    this.#handled = 0
    const attached = new Promise<TerminalAttachResult>((resolve, reject) => {
      socket.on('message', (content: Buffer) => {
        const message = content.toString()
        this.#handled += message.length
        // Confirms the running total, not the size of this message: after messages of 100 and 50
        // characters it says 150.
        this.#tell('delivery.confirm', { handled: this.#handled })
        const { type, data, acks = [] } = JSON.parse(message)
        for (const [producerId, first, last] of acks) {
          // An ack covers a range with both ends included: first 3 and last 5 settle the actions
          // 3, 4 and 5.
          for (let seq = first; seq <= last; seq++) this.#settle(producerId, seq, { receipt: { status: 'applied', seq } })
        }
        if (type === 'terminal.action.answer') this.#settle(data.producerId, data.seq, data)
        if (type === 'terminal-output-v2') this.#take(data)
        // The answer to this attach passes through the same handler and updates the view.
        // Resolving the promise of connect again has no effect.
        if (type === 'terminal.delivery.notice') void this.#attach()
        if (type !== 'terminal.attachView.result') return
        if (data.error) return reject(decodeErrorText(data.error))
        this.#show(data.attachment)
        resolve(data.attachment)
      })
    })
    // A socket that is still connecting cannot send, so the attach waits until it is open. The
    // listener is already in place by then and misses no message.
    if (socket.readyState === socket.CONNECTING) await once(socket, 'open')
    this.#attach(request)
    return attached
  }

  type(data: string): Promise<Answer> {
    return this.act({ kind: 'input', data })
  }

  act(action: TerminalAction): Promise<Answer> {
    const { terminalId, incarnation, producerId, lease } = this.#attachment!.binding
    const seq = ++this.#seq
    const request = { terminalId, incarnation, producerId, lease, seq, digest: actionDigest(action), action }
    this.#tell('terminal.action', { action: request })
    // The resolver is stored in the same turn as the send, so no answer can come before it.
    return new Promise((resolve) => this.#answers.set(`${seq} ${producerId}`, resolve))
  }

  /** What someone in front of it sees. */
  async screen(): Promise<string> {
    await this.#written
    return this.#shown.text().join('\n').trimEnd()
  }

  shows(text: string): Promise<unknown> {
    return waitUntil(async () => (await this.screen()).includes(text), { what: () => `${text} in ${this.text.slice(-2000)}` })
  }

  #attach(request: Partial<TerminalAttachRequest> = {}): void {
    // Undefined before the first attach, and spreading that adds nothing. Fields of the caller's
    // request come last and win.
    const resume = this.#attachment && { resumeToken: this.#attachment.binding.lease, ...this.#cursor }
    this.#tell('terminal.attachView', {
      requestId: randomUUID(),
      terminalId: this.#terminalId,
      request: { viewId: this.#viewId, ...resume, ...request },
    })
  }

  #show(attachment: TerminalAttachResult): void {
    const { replay } = attachment
    this.#attachment = attachment
    this.#cursor = { epoch: replay.epoch, afterSeq: replay.throughSeq }
    if (replay.reset) this.#shown = createShownTerminal(replay)
    this.#write(replay.restorePrefix + replay.data)
  }

  #take({ epoch, fromSeq, throughSeq, data }: TerminalOutputFrame): void {
    // Frames have to join without gap or overlap: after a cursor of 7, the next one starts at 8.
    if (fromSeq !== this.#cursor!.afterSeq + 1) throw new Error(`Output ${fromSeq} after ${this.#cursor!.afterSeq}`)
    this.#cursor = { epoch, afterSeq: throughSeq }
    this.#write(data)
  }

  #write(data: string): void {
    this.text += data
    // Joins this write to all earlier ones, so that screen() reads after everything received so
    // far is drawn.
    this.#written = Promise.all([this.#written, this.#shown.write(data)])
  }

  #settle(producerId: string, seq: number, answer: Answer): void {
    this.#answers.get(`${seq} ${producerId}`)?.(answer)
    this.#answers.delete(`${seq} ${producerId}`)
  }

  #tell(type: string, data: unknown): void {
    this.#socket.send(JSON.stringify({ type, data }))
  }
}
