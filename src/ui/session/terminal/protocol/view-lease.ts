import { wait } from '#common/async/wait.ts'
import type { TerminalViewBinding } from '#common/terminal/views.ts'
import { isRecord } from '#common/json/read.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { errorCodeOf } from '#ui/foundation/client/errors.ts'
import { pageLog } from '#ui/foundation/diagnostics/page-log.ts'

const renewEveryMs = { least: 5000, most: 30_000 }
const retryMs = 5000
/** How long to wait, in growing steps, until a terminal tells whether it supports ordered actions. */
const capabilityWaitMs = { first: 100, most: 2000, total: 15_000 }

export type LeaseEnd = 'lease-invalid' | 'process-replaced'

/** The back end's record of this view. It has to be renewed as long as the view exists. */
export class ViewLease {
  readonly #terminal: BackendClient['terminal']
  /** Called when the lease has ended, so that the view has to attach again. */
  readonly #ended: (reason: LeaseEnd) => void
  #binding: TerminalViewBinding | undefined
  #viewId = crypto.getRandomValues(new Uint8Array(16)).toHex()
  #timer: ReturnType<typeof setTimeout> | undefined
  /** The back end has ended the lease without a reason. */
  #isOver = false

  constructor({ terminal }: Pick<BackendClient, 'terminal'>, ended: (reason: LeaseEnd) => void) {
    this.#terminal = terminal
    this.#ended = ended
  }

  get binding(): TerminalViewBinding | undefined {
    return this.#binding
  }

  get viewId(): string {
    return this.#binding?.viewId ?? this.#viewId
  }

  get isOver(): boolean {
    return this.#isOver
  }

  adopt(binding: TerminalViewBinding): void {
    this.#binding = binding
    this.#isOver = false
    // The back end's clock may differ from this one, so the time until the renewal has limits.
    const third = (binding.expiresAt - Date.now()) / 3
    this.#scheduleViewRenewal(Math.min(Math.max(third, renewEveryMs.least), renewEveryMs.most))
  }

  /** Gives the lease up: the next attach gets a new one. */
  drop(): void {
    clearTimeout(this.#timer)
    this.#binding = undefined
    this.#viewId = crypto.getRandomValues(new Uint8Array(16)).toHex()
  }

  dispose(): void {
    clearTimeout(this.#timer)
  }

  /**
   * Waits until the terminal tells whether it supports ordered actions. Undefined when the view has ended meanwhile.
   */
  async awaitOrderedActions(): Promise<'supported' | 'session' | 'undetermined' | undefined> {
    let waitedMs = 0
    for (let delayMs = capabilityWaitMs.first; ; delayMs = Math.min(delayMs * 2, capabilityWaitMs.most)) {
      const binding = this.#binding
      if (!binding) return undefined
      if (binding.capabilities.orderedActions) return 'supported'
      if (!binding.capabilities.orderedActionsUnknown) return 'session'
      if (waitedMs >= capabilityWaitMs.total) return 'undetermined'
      await wait(delayMs)
      waitedMs += delayMs
      const answer: unknown = await this.#terminal.renewView(binding)
      if (answer == null) {
        this.#isOver = true
        return undefined
      }
      if (!isBinding(answer)) throw new Error('The terminal view was renewed with a malformed answer.')
      if (this.#binding !== binding) return undefined
      this.adopt(answer)
    }
  }

  #scheduleViewRenewal(delayMs: number): void {
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => void this.#renew(), delayMs)
  }

  async #renew(): Promise<void> {
    const binding = this.#binding
    if (!binding) return
    try {
      const answer: unknown = await this.#terminal.renewView(binding)
      if (this.#binding !== binding) return this.#scheduleViewRenewal(renewEveryMs.most)
      if (isBinding(answer)) this.adopt(answer)
      else if (answer == null) this.#isOver = true
      else pageLog('terminal', 'renewView answered something malformed', {}, 'warn')
    } catch (err) {
      if (this.#binding !== binding) return
      pageLog('terminal', 'renewView failed', { err, terminalId: binding.terminalId }, 'warn')
      const code = errorCodeOf(err)
      if (code === 'process-replaced') this.drop()
      if (code === 'process-replaced' || code === 'lease-invalid') this.#ended(code)
      else this.#scheduleViewRenewal(retryMs)
    }
  }
}

const isBinding = (value: unknown): value is TerminalViewBinding =>
  isRecord(value) && typeof value.viewId === 'string' && isRecord(value.capabilities)
