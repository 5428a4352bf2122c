import type { Socket } from 'node:net'
import type { OrbiterReport } from '#common/orbiter/frames.ts'
import { log } from './log.ts'

/** Answers the next report for a back end each time it is asked, and nothing while there is none. */
export type Feed = () => OrbiterReport | Promise<OrbiterReport> | undefined

/** The way to the back end that drives this Orbiter. Once the back end is gone, what is sent goes nowhere. */
export class BackEndLink {
  readonly closed: Promise<void>
  readonly #socket: Socket
  #feed: Feed | null = null
  #isFeeding = false
  #isFull = false

  constructor(socket: Socket) {
    this.#socket = socket
    this.closed = new Promise((resolve) => socket.once('close', () => resolve()))
    socket.on('drain', () => {
      this.#isFull = false
      this.wake()
    })
  }

  get isOpen(): boolean {
    return !this.#socket.destroyed
  }

  /** Sends a report at once, ahead of what the feed still holds. */
  send(report: OrbiterReport): void {
    if (this.isOpen) this.#write(report)
  }

  refuse(reason: string): void {
    this.#socket.end(`${JSON.stringify({ t: 'reject', reason } satisfies OrbiterReport)}\n`)
  }

  /** Lets the back end get what the feed holds, as fast as it reads. */
  follow(feed: Feed): void {
    this.#feed = feed
    this.wake()
  }

  /** The feed may hold something new. */
  wake(): void {
    void this.#pump().catch((err: unknown) => this.fail(err))
  }

  /** Whoever is told something wrong can't go on, but can connect again and start from what is stored. */
  fail(err: unknown): void {
    if (!this.isOpen) return
    log('dropped the back end', err)
    this.#socket.destroy()
  }

  async #pump(): Promise<void> {
    if (!this.#feed || this.#isFeeding) return
    this.#isFeeding = true
    this.#socket.cork()
    try {
      while (this.isOpen && !this.#isFull) {
        const next = this.#feed()
        // No pause for a report that is at hand: what is added during one would find the pump busy and wake nobody.
        const report = next instanceof Promise ? await next : next
        if (!report) break
        this.#isFull = !this.#write(report)
      }
    } finally {
      this.#isFeeding = false
      this.#socket.uncork()
    }
  }

  #write(report: OrbiterReport): boolean {
    return this.#socket.write(`${JSON.stringify(report)}\n`)
  }
}
