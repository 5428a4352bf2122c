import { socketCloseCodes } from '#common/server/socket.ts'
import { pageLog } from '../diagnostics/page-log.ts'
import { getHostBridge } from '../host-bridge.ts'
import type { ConnectionState } from './backend-client.ts'
import { createSocketLossRecorder, createVisibilityClock } from './socket-loss.ts'

/** Why a page has no connection any more, and will not get one by waiting. */
export type ConnectionEnd = Extract<ConnectionState, 'revoked' | 'server-shutdown'>

export interface BackendSocketOptions {
  /** Begins to open the next socket. */
  dial(): WebSocket
  /** Whether the server still takes the page's session; asked after a dial that failed, which does not tell why. */
  isSessionValid(): Promise<boolean>
  /** `isFirst` for the first socket that ever opened. */
  opened(isFirst: boolean): void
  received(text: string): void
  /** Nothing has come for so long that the line must be dead. The loss follows. */
  fellSilent(): void
  /** Another socket follows, unless there is an end. */
  lost(end?: ConnectionEnd): void
}

/** The server speaks at least every 20 seconds. */
const silentMs = 50_000
const watchEveryMs = 10_000
const firstRetryMs = 250
const maxRetryMs = 10_000

/** Keeps one socket to the server open: after a loss it dials again, later each time, until the server says it is no use. */
export class BackendSocket {
  readonly #options: BackendSocketOptions
  readonly #losses = createSocketLossRecorder(createVisibilityClock())
  /** Only this one's events count. */
  #socket: WebSocket | null = null
  #openedAt: number | null = null
  #heardAt = 0
  #hasOpened = false
  #attempts = 0
  #shutdownAt = Infinity
  #retryTimer: ReturnType<typeof setTimeout> | undefined
  readonly #watchTimer: ReturnType<typeof setInterval>
  readonly #stopListening = new AbortController()

  constructor(options: BackendSocketOptions) {
    this.#options = options
    this.#watchTimer = setInterval(() => this.#watch(), watchEveryMs)
    // Whoever comes back to the page, or to the network, does not wait for the next attempt.
    const { signal } = this.#stopListening
    const retryNow = () => {
      this.#watch()
      if (this.#retryTimer !== undefined && !document.hidden) this.#connect()
    }
    document.addEventListener('visibilitychange', retryNow, { signal })
    addEventListener('online', retryNow, { signal })
    // Nor does a window on another machine wait, once the desktop reaches that again.
    const stop = getHostBridge()?.remote?.onStateChanged?.(({ state }) => state.phase === 'connected' && retryNow())
    signal.addEventListener('abort', () => stop?.())
    this.#connect()
  }

  get isOpen(): boolean {
    return this.#openedAt !== null
  }

  /** Answers false when there is no open socket. */
  send(text: string): boolean {
    if (!this.isOpen) return false
    this.#socket?.send(text)
    return true
  }

  /** From this time on a lost socket has nothing to dial. */
  expectShutdown(at: number): void {
    this.#shutdownAt = at
  }

  /** For good, and not by the server's wish. */
  close(): void {
    clearTimeout(this.#retryTimer)
    clearInterval(this.#watchTimer)
    this.#stopListening.abort()
    this.#leaveSocket()
    this.#writeLosses()
  }

  end(reason: ConnectionEnd): void {
    if (this.#stopListening.signal.aborted) return
    this.close()
    this.#options.lost(reason)
  }

  #connect() {
    clearTimeout(this.#retryTimer)
    this.#retryTimer = undefined
    this.#heardAt = Date.now()
    const socket = this.#options.dial()
    this.#socket = socket
    const whileCurrent =
      <Given>(handle: (event: Given) => void) =>
      (event: Given) => {
        if (this.#socket === socket) handle(event)
      }
    socket.onopen = whileCurrent(() => this.#opened())
    socket.onmessage = whileCurrent(({ data }: MessageEvent) => {
      this.#heardAt = Date.now()
      if (typeof data === 'string') this.#options.received(data)
    })
    socket.onclose = whileCurrent((event: CloseEvent) => this.#closed('close', event))
  }

  #opened() {
    const isFirst = !this.#hasOpened
    this.#hasOpened = true
    this.#attempts = 0
    // Of an earlier run. By a clock that runs behind the server's, its time comes only now.
    this.#shutdownAt = Infinity
    this.#openedAt = this.#heardAt = Date.now()
    this.#writeLosses()
    this.#options.opened(isFirst)
  }

  #closed(trigger: string, close?: CloseEvent) {
    const wasOpen = this.isOpen
    this.#losses.lost(trigger, this.#openedAt, close)
    this.#leaveSocket()
    if (close?.code === socketCloseCodes.sessionEnded) return this.end('revoked')
    if (Date.now() >= this.#shutdownAt) return this.end('server-shutdown')
    this.#options.lost()
    if (!wasOpen) void this.#checkSession()
    // Windows that lost the same server at the same moment do not come back at the same moment.
    const delayMs = Math.min(firstRetryMs * 2 ** this.#attempts++, maxRetryMs) * (0.75 + Math.random() / 2)
    this.#retryTimer = setTimeout(() => this.#connect(), delayMs)
  }

  async #checkSession() {
    if (!(await this.#options.isSessionValid())) this.end('revoked')
  }

  /** A connection that dies without a word, as in a computer's sleep, would seem open for minutes. */
  #watch() {
    if (!this.#socket || Date.now() - this.#heardAt <= silentMs) return
    this.#options.fellSilent()
    this.#closed('silence')
  }

  #leaveSocket() {
    const socket = this.#socket
    this.#socket = null
    this.#openedAt = null
    socket?.close()
  }

  #writeLosses() {
    const report = this.#losses.take()
    if (report) pageLog('connection', 'socket lost', { ...report }, 'warn')
  }
}
