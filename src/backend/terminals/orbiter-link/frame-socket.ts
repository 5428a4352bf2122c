import { connect, type Socket } from 'node:net'
import { LineBuffer } from '#backend/foundation/files/line-buffer.ts'
import { wireLimits, type OrbiterCommand, type OrbiterReport } from '#common/orbiter/frames.ts'
import { asError, OrbiterPeerGoneError, OrbiterProtocolError, OrbiterTimeoutError } from './errors.ts'
import type { ConnectionLimits } from './limits.ts'
import { parseReport } from './reports.ts'

export async function connectSocket(endpoint: string, timeoutMs: number): Promise<Socket> {
  const socket = connect({ path: endpoint })
  const { promise, resolve, reject } = Promise.withResolvers<void>()
  const timer = setTimeout(() => reject(new OrbiterTimeoutError()), timeoutMs)
  socket.once('connect', resolve).once('error', reject)
  try {
    await promise
    return socket
  } catch (err) {
    // A late failure of a socket that nobody waits for any more must not end the back end.
    socket.on('error', () => {}).destroy()
    throw err
  } finally {
    clearTimeout(timer)
    socket.off('error', reject)
  }
}

interface Waiter {
  takes(frame: OrbiterReport): boolean
  settle(frame: OrbiterReport): void
}

/**
 * Exchanges frames over a socket. They are written one by one and read by one reader at a time, and the socket closes
 * once for everybody.
 */
export class FrameSocket {
  /** Completes with the reason when the socket has closed. */
  readonly closed: Promise<Error>
  readonly #socket: Socket
  readonly #limits: ConnectionLimits
  readonly #isNews: (frame: OrbiterReport) => boolean
  readonly #lines = new LineBuffer(wireLimits.maxReportBytes)
  #unread: { frame: OrbiterReport; bytes: number }[] = []
  #unreadBytes = 0
  #isPaused = false
  #reader: PromiseWithResolvers<OrbiterReport> | null = null
  readonly #waiters = new Set<Waiter>()
  #failure: Error | null = null
  readonly #onFailure = new Set<(error: Error) => void>()

  /** `isNews` takes frames that nobody asked for, and that have no place in the order of the others. */
  constructor(socket: Socket, limits: ConnectionLimits, isNews: (frame: OrbiterReport) => boolean) {
    this.#socket = socket
    this.#limits = limits
    this.#isNews = isNews
    this.closed = new Promise((resolve) => this.#onFailure.add(resolve))
    socket
      .on('data', (chunk) => this.#receive(chunk as Buffer))
      .on('error', (cause) => this.close(new OrbiterPeerGoneError('Orbiter socket failed', { cause })))
      .on('end', () => this.close(new OrbiterPeerGoneError('Orbiter socket ended')))
      .on('close', () => this.close(new OrbiterPeerGoneError('Orbiter socket closed')))
  }

  get failure(): Error | null {
    return this.#failure
  }

  get hasUnread(): boolean {
    return this.#unread.length > 0
  }

  /** The next frame that is neither news nor an awaited answer. */
  read(): Promise<OrbiterReport> {
    if (this.#failure) return Promise.reject(this.#failure)
    if (this.#reader) return Promise.reject(new Error('Orbiter frames are read by one reader at a time'))
    const next = this.#unread.shift()
    if (next) {
      this.#unreadBytes -= next.bytes
      this.#updateReading()
      return Promise.resolve(next.frame)
    }
    this.#reader = Promise.withResolvers()
    return this.#reader.promise
  }

  async write(command: OrbiterCommand): Promise<void> {
    if (this.#failure) throw this.#failure
    const bytes = frameBytes(command)
    if (bytes.length > this.#limits.maxFrameBytes) {
      const error = new OrbiterProtocolError('Orbiter control frame exceeds limit')
      this.close(error)
      throw error
    }
    const written = new Promise<void>((resolve, reject) => {
      this.#socket.write(bytes, (cause) => {
        if (!cause) return resolve()
        const error = new OrbiterPeerGoneError('Orbiter write failed; delivery may be unknown', { cause })
        this.close(error)
        reject(error)
      })
    })
    await this.deadline(written)
  }

  /** Writes a frame and answers the one that confirms it. */
  async request<Answer extends OrbiterReport>(
    command: OrbiterCommand,
    isAnswer: (frame: OrbiterReport) => frame is Answer,
    timeoutMs = this.#limits.operationTimeoutMs,
  ): Promise<Answer> {
    const { promise, resolve } = Promise.withResolvers<Answer>()
    const waiter: Waiter = { takes: isAnswer, settle: (frame) => resolve(frame as Answer) }
    this.#waiters.add(waiter)
    this.#updateReading()
    try {
      const [answer] = await this.deadline(Promise.all([promise, this.write(command)]), timeoutMs)
      return answer
    } finally {
      this.#waiters.delete(waiter)
      this.#updateReading()
    }
  }

  /**
   * Gives an operation a time limit. It also fails with the socket, and closes that when the time is over: what was on
   * its way may or may not have arrived.
   */
  deadline<T>(operation: Promise<T>, timeoutMs = this.#limits.operationTimeoutMs): Promise<T> {
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => this.close(new OrbiterTimeoutError()), timeoutMs)
      timer.unref()
      const end = () => {
        clearTimeout(timer)
        this.#onFailure.delete(fail)
      }
      const fail = (error: Error) => {
        end()
        reject(error)
      }
      this.#onFailure.add(fail)
      operation.then(resolve, reject).finally(end)
      if (this.#failure) fail(this.#failure)
    })
  }

  close(error: Error): void {
    if (this.#failure) return
    this.#failure = error
    this.#lines.clear()
    this.#unread = []
    this.#unreadBytes = 0
    this.#reader?.reject(error)
    this.#reader = null
    this.#waiters.clear()
    const listeners = [...this.#onFailure]
    this.#onFailure.clear()
    for (const listener of listeners) listener(error)
    this.#socket.destroy()
  }

  #receive(chunk: Buffer): void {
    try {
      for (const line of this.#lines.push(chunk)) {
        this.#take(parseReport(Buffer.from(line.buffer, line.byteOffset, line.length).toString()), line.length)
        if (this.#failure) return
      }
    } catch (err) {
      this.close(asError(err, 'Orbiter sent what could not be read'))
    }
    this.#updateReading()
    this.#takeTurns()
  }

  /**
   * Pauses reading until the event loop has turned. Node reads on for as long as there is something, and one busy agent
   * would block everything else.
   */
  #takeTurns(): void {
    this.#socket.pause()
    setImmediate(() => {
      if (!this.#isPaused) this.#socket.resume()
    })
  }

  #take(frame: OrbiterReport, bytes: number): void {
    for (const waiter of this.#waiters) {
      if (!waiter.takes(frame)) continue
      this.#waiters.delete(waiter)
      return waiter.settle(frame)
    }
    if (this.#isNews(frame)) return
    if (this.#reader) {
      this.#reader.resolve(frame)
      this.#reader = null
      return
    }
    this.#unread.push({ frame, bytes })
    this.#unreadBytes += bytes
  }

  /**
   * Stops reading while the reader doesn't keep up, but never while an answer is awaited, which could be stuck behind
   * unread frames.
   */
  #updateReading(): void {
    if (this.#failure) return
    const limits = this.#limits
    const [bytes, frames] = [this.#unreadBytes, this.#unread.length]
    const isAwaiting = this.#waiters.size > 0 && bytes < limits.maxQueuedBytes
    if (this.#isPaused) {
      if (!isAwaiting && (bytes > limits.resumeQueuedBytes || frames > limits.resumeQueuedFrames)) return
      this.#isPaused = false
      this.#socket.resume()
    } else if (!isAwaiting && (bytes >= limits.pauseQueuedBytes || frames >= limits.pauseQueuedFrames)) {
      this.#isPaused = true
      this.#socket.pause()
    }
  }
}

export const frameBytes = (command: OrbiterCommand) => Buffer.from(`${JSON.stringify(command)}\n`)
