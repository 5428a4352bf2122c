import { timerDelay } from '#backend/foundation/processes/sleep.ts'

/** A request that was sent to an Orbiter, with its connection, because ids start anew with each. */
export interface SentRead {
  id: number
  connection: unknown
  /** The read loop that would bring the answer. */
  pump: unknown
}

export interface ModelReadSpec<Request, Frame, Result> {
  /** Sends the request; undefined when that isn't possible now. */
  send(request: Request): SentRead | undefined
  /** Whether the answer to the request in flight also serves the new one. */
  shares(inFlight: Request, request: Request): boolean
  /** Answers what to ask once the read in flight has ended, if not the request itself. */
  after?(request: Request): Request
  take(frame: Frame, request: Request): Result | undefined
  timedOut?(): void
}

interface ReadInFlight<Request, Result> extends SentRead {
  request: Request
  result: Promise<Result | undefined>
  settle(result: Result | undefined): void
}

/** Reads something from an Orbiter, one request at a time. Without an answer in time there is no result. */
export class OrbiterModelRead<Request, Frame, Result> {
  readonly #spec: ModelReadSpec<Request, Frame, Result>
  readonly #waitMs: number
  #current: ReadInFlight<Request, Result> | null = null

  constructor(spec: ModelReadSpec<Request, Frame, Result>, waitMs: number) {
    this.#spec = spec
    this.#waitMs = waitMs
  }

  get current(): (SentRead & { request: Request; result: Promise<Result | undefined> }) | null {
    return this.#current
  }

  /** Whether this request would have to wait for another one. */
  queues(request: Request): boolean {
    return this.#current !== null && !this.#spec.shares(this.#current.request, request)
  }

  async read(request: Request, deadline = Date.now() + this.#waitMs): Promise<Result | undefined> {
    let wanted = request
    while (this.#current) {
      if (!this.queues(wanted)) return this.#current.result
      await this.#current.result
      wanted = this.#spec.after?.(wanted) ?? wanted
    }
    const leftMs = deadline - Date.now()
    const sent = leftMs > 0 ? this.#spec.send(wanted) : undefined
    if (!sent) return undefined

    const { promise, resolve } = Promise.withResolvers<Result | undefined>()
    const timer = setTimeout(() => {
      this.#spec.timedOut?.()
      read.settle(undefined)
    }, timerDelay(leftMs))
    timer.unref()
    const read: ReadInFlight<Request, Result> = {
      ...sent,
      request: wanted,
      result: promise,
      settle: (result) => {
        clearTimeout(timer)
        if (this.#current === read) this.#current = null
        resolve(result)
      },
    }
    this.#current = read
    return promise
  }

  /** Takes an answer. One that came over an earlier connection is ignored, although it may have the same id. */
  accept(id: number, connection: unknown, frame: Frame): void {
    const read = this.#current
    if (read?.id === id && read.connection === connection) read.settle(this.#spec.take(frame, read.request))
  }

  /** Gives up the requests of a read loop that has ended. */
  abandon(pump: unknown): void {
    const read = this.#current
    if (read && read.pump === pump) read.settle(undefined)
  }
}
