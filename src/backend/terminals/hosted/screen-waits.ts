import type { PtyWaitReport } from '#common/orbiter/frames.ts'
import type { ScreenMark } from '#common/orbiter/screens.ts'
import type { HostedTerminal } from './hosted-terminal.ts'
import type { ScreenReads } from './screen-reads.ts'

/** What happens to a wait for a text on the screen. */
export type ScreenWatchEvent =
  /** The Orbiter watches for the text from now on. */
  | { kind: 'sent' }
  /** The Orbiter no longer watches, until the next `sent`. */
  | { kind: 'dropped' }
  /** The Orbiter can't watch for the text. The caller has to search itself, beginning at `from`. */
  | { kind: 'declined'; reason?: string; from?: ScreenMark }
  | { kind: 'matched' }
  | { kind: 'exited' }

interface ScreenWait {
  needle: string
  from?: ScreenMark
  /** Where the screen ended when the wait began. The next connection to the Orbiter searches from there. */
  pin?: ScreenMark
  cancelled: boolean
  sent?: { id: number; pump: unknown }
  listener(event: ScreenWatchEvent): void
}

/** Waits for texts on a hosted terminal's screen, which the Orbiter searches itself. */
export class ScreenWaits {
  readonly #terminal: HostedTerminal
  readonly #reads: ScreenReads
  /** The waits that haven't ended. */
  readonly #waits = new Set<ScreenWait>()
  readonly #sentScreenWaits = new Map<number, ScreenWait>()

  constructor(terminal: HostedTerminal, reads: ScreenReads) {
    this.#terminal = terminal
    this.#reads = reads
  }

  watchScreen(
    needle: string,
    from: ScreenMark | undefined,
    listener: (event: ScreenWatchEvent) => void,
  ): (() => void) | undefined {
    if (!this.#terminal.connection?.supportsPtyScreenWait) return undefined
    const wait: ScreenWait = { needle, cancelled: false, listener, ...(from && { from }) }
    this.#waits.add(wait)
    // The caller learns how to end the wait before it hears of it.
    queueMicrotask(() => this.#begin(wait))
    return () => {
      wait.cancelled = true
      this.#forget(wait)
    }
  }

  /** Sends the waits to the Orbiter. To be called when a read loop begins. */
  sendAll(): void {
    for (const wait of this.#waits) this.#begin(wait)
  }

  accept({ id, outcome, reason, from }: PtyWaitReport): void {
    const wait = this.#sentScreenWaits.get(id)
    if (!wait) return
    if (outcome === 'declined') this.#end(wait, { kind: outcome, ...(reason && { reason }), ...(from && { from }) })
    else this.#end(wait, { kind: outcome })
  }

  /** To be called when a read loop has ended. The next one sends the waits again. */
  drop(pump: unknown): void {
    for (const [id, wait] of this.#sentScreenWaits) {
      if (wait.sent?.pump !== pump) continue
      this.#sentScreenWaits.delete(id)
      delete wait.sent
      wait.listener({ kind: 'dropped' })
    }
  }

  /** Ends all waits, because the terminal has ended. */
  endAll(): void {
    for (const wait of this.#waits) this.#end(wait, { kind: 'exited' })
  }

  /** Notes where the screen ends, so that text is found which is printed between two connections. */
  async pinScreenWait(wait: ScreenWait, pump: unknown): Promise<void> {
    const { textReads } = this.#reads
    const oneLine = { rows: 1, isNumbered: true }
    const inFlight = textReads.current
    const isAhead = inFlight && inFlight.pump === pump && inFlight.request.isNumbered && textReads.queues(oneLine)
    const read = isAhead ? (await inFlight.result)?.lines : undefined
    const lines = read ?? (await this.#reads.readScreenLines(1))
    if (!lines || wait.cancelled || wait.sent?.pump !== pump) return
    const { epoch, end, from, open, alternate } = lines
    const isAtEnd = from + lines.lines.length === end
    // A text may still be completed on the line that is being written.
    const mayGrow = !alternate && open && isAtEnd && !lines.lines.at(-1)?.includes(wait.needle)
    wait.pin = { epoch, line: mayGrow ? end - 1 : end }
  }

  sendScreenWait(wait: ScreenWait, pump: unknown): void {
    const { connection, id: terminalId, logger } = this.#terminal
    if (!connection?.supportsPtyScreenWait) return this.#end(wait, { kind: 'declined', reason: 'unavailable' })
    try {
      const id = connection.requestPtyWait(wait.needle, wait.from ?? wait.pin)
      wait.sent = { id, pump }
      this.#sentScreenWaits.set(id, wait)
    } catch (err) {
      logger.debug('screen wait request failed', { err, terminalId })
      return this.#end(wait, { kind: 'declined', reason: 'busy' })
    }
    wait.listener({ kind: 'sent' })
  }

  #begin(wait: ScreenWait): void {
    const { pump } = this.#reads
    if (!pump || wait.cancelled || wait.sent) return
    this.sendScreenWait(wait, pump)
    if (wait.from || wait.pin || !wait.sent) return
    this.pinScreenWait(wait, pump).catch(() => {
      // Without a pin the next connection begins at the end of the screen.
    })
  }

  #end(wait: ScreenWait, event: ScreenWatchEvent): void {
    this.#forget(wait)
    wait.listener(event)
  }

  #forget(wait: ScreenWait): void {
    this.#waits.delete(wait)
    if (wait.sent) this.#sentScreenWaits.delete(wait.sent.id)
  }
}
