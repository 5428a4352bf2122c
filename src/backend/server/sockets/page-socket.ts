import { WebSocket } from 'ws'
import { isRecord, textOf } from '#common/json/read.ts'
import { maxUnconfirmed, socketCloseCodes, type DeliveryGap, type ServerMessages } from '#common/server/socket.ts'
import type { AckRange } from '#contract/desktop-channels/ack-batcher.ts'
import { measureFrame } from '#contract/desktop-channels/terminal-frames.ts'
import type { EventName } from '#contract/events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { VerifiedRemoteSession } from '../http/remote-session-token.ts'
import { FanOutFrame } from './fan-out-frame.ts'
import { createSocketCounters } from './socket-counters.ts'

/** What is known about a page from the request that opened its socket. */
export interface SocketConnection {
  session: VerifiedRemoteSession
  clientId: string
  /** The desktop to whose window the page belongs; absent for a browser. */
  desktopId?: string
  deliveryGeneration?: number
  countsEvents: boolean
  scopesSessionStreams: boolean
  offersViewRequests: boolean
  legacyOutputScoped: boolean
}

/** What the page must read again when a message was left out. A message without this must arrive. */
export type Loss = { event: EventName } | { sessionId: string } | { terminalId: string }

/** Sending continues once the page has confirmed enough that only this much is unconfirmed. */
const resumeBelow = maxUnconfirmed / 2
/** How much may wait for a page that is behind. With more than that, it should start anew. */
const maxWaiting = 8 * 1024 * 1024
/** A page that was behind for longer than this was stuck, and not only busy. */
const stallMs = 10_000

/**
 * The socket of one page. While the page keeps up, every message is sent at once. A page that falls behind gets only
 * messages that must arrive. Afterwards it is told what was left out, so that it can read that again. So neither a
 * stuck page nor a slow connection makes this process store the output of others.
 */
export class PageSocket {
  readonly connection: SocketConnection
  readonly counters = createSocketCounters()
  readonly sessionStreams = new Set<string>()
  readonly terminalOutputs = new Set<string>()
  /** Since its last message. */
  silentChecks = 0
  lastSentAt = 0
  readonly #socket: WebSocket
  readonly #logger: ScopedLogger
  readonly #takeAcks: () => AckRange[]
  /** The total length of the sent messages since the socket opened. */
  #sent = 0
  #confirmed = 0
  readonly #unconfirmedTerminals = new Set<string>()
  #behindSince: number | null = null
  readonly #waiting: FanOutFrame[] = []
  #waitingUnits = 0
  readonly #lost = { events: new Set<EventName>(), sessionIds: new Set<string>(), terminalIds: new Set<string>() }

  constructor(
    socket: WebSocket,
    connection: SocketConnection,
    { logger, takeAcks }: { logger: ScopedLogger; takeAcks: (socket: PageSocket) => AckRange[] },
  ) {
    this.#socket = socket
    this.connection = connection
    this.#logger = logger
    this.#takeAcks = () => takeAcks(this)
  }

  get isOpen(): boolean {
    return this.#socket.readyState === WebSocket.OPEN
  }

  /** Sends a message of the socket itself, which always arrives. */
  tell<Type extends keyof ServerMessages>(type: Type, data: ServerMessages[Type]): void {
    this.deliver(new FanOutFrame(type, data))
  }

  /** Sends a message. False when it was left out. */
  deliver(frame: FanOutFrame, loss?: Loss): boolean {
    if (!this.isOpen) return false
    if (this.#behindSince === null) {
      this.send(frame)
      this.#pauseIfBehind()
    } else if (loss) {
      this.#noteLoss(loss, frame)
      return false
    } else {
      this.#wait(frame)
    }
    return true
  }

  /** Sends a message before all that wait. Answers the text that was sent. */
  send(frame: FanOutFrame, acks = this.#takeAcks()): string | undefined {
    if (!this.isOpen) return undefined
    try {
      const text = acks.length > 0 ? frame.withAcks(acks) : frame.json
      const sent = (this.#sent += text.length)
      const startedAt = performance.now()
      this.#socket.send(text, (err) => {
        if (!err) this.#noteCompletion(performance.now() - startedAt, sent)
      })
      this.#count(frame, text)
      this.lastSentAt = Date.now()
      return text
    } catch (err) {
      this.#logger.warn('broadcast send failed', { type: frame.type, err })
      return undefined
    }
  }

  /** Notes how much the page has handled since the socket opened. */
  confirm(handled: number): void {
    const confirmed = Math.min(Math.max(handled, this.#confirmed), this.#sent)
    const { counters } = this
    counters.acks++
    counters.ackTerminals += this.#unconfirmedTerminals.size
    this.#unconfirmedTerminals.clear()
    counters.ackBytes += confirmed - this.#confirmed
    if (confirmed > this.#confirmed) {
      counters.grants++
      counters.grantUnits += confirmed - this.#confirmed
    }
    this.#confirmed = confirmed
    if (this.#behindSince !== null && this.#sent - confirmed <= resumeBelow) this.#resume(this.#behindSince)
  }

  close(code: number, reason: string): void {
    this.#socket.close(code, reason)
  }

  /** Closes the socket at once, for a page that does not answer. It wouldn't answer a proper close either. */
  terminate(): void {
    this.counters.grantExpired++
    this.#socket.terminate()
  }

  #pauseIfBehind() {
    if (this.#sent - this.#confirmed < maxUnconfirmed) return
    this.#behindSince = Date.now()
    this.counters.pauses++
  }

  #resume(behindSince: number) {
    this.counters.readies++
    while (this.#waiting.length > 0 && this.#sent - this.#confirmed < maxUnconfirmed) {
      const frame = this.#waiting.shift()!
      this.#waitingUnits -= frame.units
      this.send(frame)
    }
    if (this.#waiting.length > 0) return
    this.#behindSince = null
    this.counters.resumes++
    if (Date.now() - behindSince >= stallMs) this.counters.stallForgiven++
    this.#reportLosses()
    this.#pauseIfBehind()
  }

  #wait(frame: FanOutFrame) {
    this.#waiting.push(frame)
    this.#waitingUnits += frame.units
    if (measureFrame(frame.type, frame.data)[0] === 'notice') this.counters.withheldNotices++
    if (this.#waitingUnits <= maxWaiting) return
    this.#waiting.length = 0
    // The page learns of it behind everything that it has not read yet; one that never does is cut off soon after.
    this.#socket.close(socketCloseCodes.tooFarBehind, 'too far behind')
  }

  #noteLoss(loss: Loss, frame: FanOutFrame) {
    this.counters.withheldFrames++
    this.counters.withheldUnits += frame.units
    if ('event' in loss) this.#lost.events.add(loss.event)
    else if ('sessionId' in loss) this.#lost.sessionIds.add(loss.sessionId)
    else this.#lost.terminalIds.add(loss.terminalId)
  }

  #reportLosses() {
    const { events, sessionIds, terminalIds } = this.#lost
    for (const terminalId of terminalIds) {
      this.send(new FanOutFrame('terminal.delivery.notice', { kind: 'output-withheld', terminalId }))
    }
    if (events.size + sessionIds.size > 0) {
      const gap: DeliveryGap = { all: false, events: [...events], sessionIds: [...sessionIds] }
      this.send(new FanOutFrame('delivery.gap', gap))
    }
    for (const names of Object.values(this.#lost)) names.clear()
  }

  #noteCompletion(elapsedMs: number, sent: number) {
    const { counters } = this
    counters.sendCompletions++
    counters.sendCompletionMs += elapsedMs
    counters.sendCompletionMaxMs = Math.max(counters.sendCompletionMaxMs, elapsedMs)
    // A page that does not confirm is taken to have what the network took.
    if (this.connection.deliveryGeneration === undefined) this.confirm(sent)
  }

  #count(frame: FanOutFrame, text: string) {
    const [frameClass, units] = measureFrame(frame.type, frame.data)
    const counter = this.counters.frames[frameClass]
    counter.frames++
    counter.units += units
    counter.bytes += text.length
    if (frameClass !== 'terminalSequenced' && frameClass !== 'terminalLegacy') return
    const terminalId = isRecord(frame.data) ? textOf(frame.data.terminalId) : undefined
    if (terminalId) this.#unconfirmedTerminals.add(terminalId)
  }
}
