import { waitWithTimeout } from '#common/async/cancellation.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { ActionQueue } from './action-queue.ts'
import type { TerminalChannel } from './terminal-channel.ts'

/** The next item is sent after this time, even when the last one wasn't answered. */
const maxWaitMs = 5000

/**
 * Sends input to terminals that don't support ordered actions: one request after another, without a proof that each has
 * arrived.
 */
export class PlainTerminalChannel implements TerminalChannel {
  readonly #terminal: BackendClient['terminal']
  readonly #terminalId: string
  readonly #queue = new ActionQueue()
  #isScheduled = false
  #isDraining = false
  #isDisposed = false

  constructor({ terminal }: Pick<BackendClient, 'terminal'>, terminalId: string) {
    this.#terminal = terminal
    this.#terminalId = terminalId
  }

  writeInput(text: string, typed = true): void {
    if (this.#isDisposed || text === '') return
    this.#queue.write(text, typed)
    this.#schedule()
  }

  resize(cols: number, rows: number): void {
    if (this.#isDisposed) return
    this.#queue.resize(cols, rows)
    this.#schedule()
  }

  suspend(): void {}
  async resume(): Promise<void> {}
  async drain(): Promise<void> {}
  rebind(): void {}

  pendingInput(): number {
    return this.#queue.typedChars
  }

  discard(): number {
    return this.#queue.dropInput().typedChars
  }

  dispose(): void {
    this.#isDisposed = true
    this.#queue.clear()
  }

  /** Sends what was written in the same task as one request. */
  #schedule() {
    if (this.#isScheduled || this.#isDraining) return
    this.#isScheduled = true
    queueMicrotask(() => {
      this.#isScheduled = false
      logFailure('TerminalChannel.drain', this.#drain())
    })
  }

  async #drain() {
    this.#isDraining = true
    try {
      for (let next = this.#queue.take(); next; next = this.#queue.take()) {
        const { action } = next
        const request =
          action.kind === 'input'
            ? this.#terminal.sendInput(this.#terminalId, action.data)
            : this.#terminal.resize(this.#terminalId, action.cols, action.rows)
        await waitWithTimeout(request, maxWaitMs)
      }
    } finally {
      this.#isDraining = false
      if (!this.#queue.isEmpty) this.#schedule()
    }
  }
}
