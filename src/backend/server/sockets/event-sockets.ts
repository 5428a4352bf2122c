/*
 * Carries back-end events to the sockets of the pages, and the pages' own messages back. An event
 * that is not limited to IPC is offered to each socket; those that want it share one frame, and
 * PageSocket either sends it, queues it or notes what was lost. A message from a page resets its
 * count of silent checks and then goes to the subscriptions and, where there are terminals, to
 * these. Broadcasts, the regular check, the listings and the shutdown all work on one set of
 * sockets, which a socket leaves when it closes or its session ends.
 */
import { randomUUID } from 'node:crypto'
import type { WebSocket } from 'ws'
import { isRecord, recordOf, textOf } from '#common/json/read.ts'
import { mayCall } from '#common/server/access.ts'
import { parseSocketMessage, socketCloseCodes } from '#common/server/socket.ts'
import { createAckBatcher } from '#contract/desktop-channels/ack-batcher.ts'
import type { TerminalChannelService } from '#contract/desktop-channels/terminal-traffic.ts'
import { EventCatalog, eventNames, type EventName, type EventSpec } from '#contract/events.ts'
import type { RequestHandlers } from '#contract/requests/calls.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { findValidRemoteSession } from '../http/remote-session-token.ts'
import { FanOutFrame } from './fan-out-frame.ts'
import type { SocketLinkHolders } from './link-holders.ts'
import { PageSocket, type Loss, type SocketConnection } from './page-socket.ts'
import { createSocketTerminals } from './socket-terminals.ts'
import type { StreamWatchers } from './stream-watchers.ts'

/** How often a page is asked for a sign of life, and its session is checked. */
const checkEveryMs = 20_000
/**
 * A page that was silent at so many checks in a row is gone, or so slow that it should start anew. Time alone tells
 * nothing: a machine that slept wakes up before the pages' answers are read.
 */
const mostSilentChecks = 4

/** The sockets of all served pages. */
export interface EventSockets {
  accept: (socket: WebSocket, connection: SocketConnection) => void
  /**
   * Counts pages and not sockets: two sockets with one clientId count once.
   */
  clientCount: () => number
  connectedSessionIds: () => ReadonlySet<string>
  /** The connected pages, each once, however many sockets it has. */
  listClients(): readonly SocketConnection[]
  /** Closes the sockets whose sessions were revoked or have expired. @uncalled */
  checkSessions(): void
  /** Tells every page that the server is about to end, and closes the sockets. */
  close(): void
}

export interface EventSocketsOptions {
  db: AppDatabase
  events: BackendEventEmitter
  logger: ScopedLogger
  /** The build of the server; null when it runs from its sources. */
  buildId: string | null
  handlers: RequestHandlers
  /** The channel for terminals; absent when this server has none. */
  terminals?: TerminalChannelService
  linkHolders?: SocketLinkHolders
  streamWatchers: Pick<StreamWatchers, 'add'>
}

/**
 * Listens and checks from the moment of the call, so close must be called to take the listeners
 * and the timer away.
 */
export function createEventSockets(options: EventSocketsOptions): EventSockets {
  const { db, events, logger, buildId, handlers, terminals, linkHolders } = options
  const runId = randomUUID()
  const sockets = new Set<PageSocket>()
  const acks = createAckBatcher<PageSocket>({
    send(socket, ranges, answer) {
      // The ranges are passed on explicitly below; otherwise PageSocket.send would ask the batcher
      // for them. An answer goes out under its own type and takes the ranges along.
      const frame = answer ? new FanOutFrame('terminal.action.answer', answer) : new FanOutFrame('terminal.action.acks')
      socket.send(frame, ranges)
    },
  })

  const connectedSessionIds = () => new Set([...sockets].map(({ connection }) => connection.session.sessionId))
  const socketTerminals = terminals && createSocketTerminals({ terminals, handlers, acks, connectedSessionIds })

  function broadcast(name: EventName, payload: unknown) {
    const spec: EventSpec = EventCatalog[name]
    let frame: FanOutFrame | undefined
    for (const socket of sockets) {
      if (!wants(socket, name, spec, payload)) continue
      // Built for the first page that wants the event and shared by the rest, so an event that no
      // page wants is not serialised.
      frame ??= new FanOutFrame(name, payload)
      socket.deliver(frame, lossOf(name, spec, payload))
    }
  }

  const unsubscribe = eventNames
    .filter((name) => !('ipcOnly' in EventCatalog[name]))
    .map((name) => {
      const listener = (payload: unknown) => broadcast(name, payload)
      events.on(name, listener)
      return (): void => void events.off(name, listener)
    })

  unsubscribe.push(
    options.streamWatchers.add((sessionId) => {
      // A subscribed page decides first. Without one, a single page that does not scope its
      // streams makes the answer legacy, and having no sockets at all makes it unwatched.
      if (sockets.values().some(({ sessionStreams }) => sessionStreams.has(sessionId))) return 'watched'
      return sockets.values().some(({ connection }) => !connection.scopesSessionStreams) ? 'legacy' : 'unwatched'
    }),
  )

  function checkSessions() {
    if (db.isClosed()) return
    for (const socket of sockets) {
      if (findValidRemoteSession(db, socket.connection.session.sessionId)) continue
      socket.close(socketCloseCodes.sessionEnded, 'session ended')
      // Removed now and not at the close event, so nothing more is broadcast to it while the
      // socket closes.
      sockets.delete(socket)
    }
  }
  events.on('tunnel-devices-changed', checkSessions)

  const timer = setInterval(() => {
    checkSessions()
    for (const socket of sockets) {
      // The count rises before it is compared: a silent page gets pings at counts 1 to 4 and is
      // cut off at 5, some 80 to 100 seconds after its last message. The ping uses send, so a page
      // that is behind gets it too.
      if (++socket.silentChecks > mostSilentChecks) socket.terminate()
      else socket.send(new FanOutFrame('ping'))
    }
  }, checkEveryMs)
  timer.unref()

  return {
    accept(webSocket, connection) {
      const { clientId, session } = connection
      const log = logger.withFields({ clientId, sessionId: session.sessionId })
      const socket = new PageSocket(webSocket, connection, { logger: log, takeAcks: (own) => acks.take(own) })
      sockets.add(socket)
      linkHolders?.connected(clientId, socket)
      webSocket.on('message', (content: Buffer) => {
        socket.silentChecks = 0
        const message = parseSocketMessage(content.toString())
        if (!message) return
        const data = recordOf(message.data) ?? {}
        hear(socket, message.type, data)
        socketTerminals?.hear(socket, message.type, data)
      })
      // An error event without a listener would be thrown. The clean-up is left to the close
      // event.
      webSocket.on('error', (err) => log.debug('socket failed', { err }))
      webSocket.on('close', (code) => {
        // Must come before isBack is worked out, or the page would find its own closing socket
        // there and its terminal views would not be released.
        sockets.delete(socket)
        acks.drop(socket)
        linkHolders?.disconnected(clientId, socket)
        // A page that has dialled again already holds its views on the new socket.
        const isBack = [...sockets].some((other) => other.connection.clientId === clientId)
        if (!isBack) socketTerminals?.release(socket)
        log.debug('socket closed', { code, counters: socket.counters })
      })
      socket.tell('server.hello', { buildId, runId })
    },
    clientCount: () => new Set([...sockets].map(({ connection }) => connection.clientId)).size,
    connectedSessionIds,
    // A later socket replaces an earlier one of the same page, so the connection of the newest is
    // listed.
    listClients: () => [...new Map([...sockets].map(({ connection }) => [connection.clientId, connection])).values()],
    checkSessions,
    close() {
      // The timer and the listeners stop first, so no event or ping follows the farewell. That
      // goes out with send, ahead of anything still waiting for a page that is behind.
      clearInterval(timer)
      for (const stop of unsubscribe) stop()
      events.off('tunnel-devices-changed', checkSessions)
      acks.dispose()
      for (const socket of sockets) {
        socket.send(new FanOutFrame('server.shutdown', { at: Date.now() }))
        socket.close(1001, 'server shutdown')
      }
      linkHolders?.releaseAll()
    },
  }
}

function wants(socket: PageSocket, name: EventName, spec: EventSpec, payload: unknown): boolean {
  const { countsEvents, session, scopesSessionStreams, legacyOutputScoped } = socket.connection
  if (!countsEvents) return false
  if (spec.ownerOnly && session.role !== 'owner') return false
  if (spec.forAudience === 'settings-readers' && !mayCall(session.role, 'app.getSettings')) return false
  // A page that does not scope its streams gets the updates of every session without subscribing.
  if (name === 'session-update' && scopesSessionStreams) return socket.sessionStreams.has(idOf(payload, 'sessionId'))
  if (name === 'terminal-output' && legacyOutputScoped) return socket.terminalOutputs.has(idOf(payload, 'terminalId'))
  return true
}

/** What a page must read again when an event was left out for it. Undefined for an event that must not be left out. */
function lossOf(name: EventName, spec: EventSpec, payload: unknown): Loss | undefined {
  switch (spec.class) {
    case 'session-stream':
      return { sessionId: idOf(payload, 'sessionId') }
    case 'terminal-output':
      return { terminalId: idOf(payload, 'terminalId') }
    case 'state':
      // Undefined makes PageSocket queue the event for a page that is behind, and not leave it
      // out.
      return spec.droppable ? { event: name } : undefined
    case 'control':
      return undefined
  }
}

const idOf = (payload: unknown, name: string) => (isRecord(payload) && textOf(payload[name])) || ''

function hear(socket: PageSocket, type: string, data: Record<string, unknown>): void {
  const change = (subscribed: Set<string>, ids: unknown, isWanted: boolean) => {
    if (!Array.isArray(ids)) return
    for (const id of ids) if (typeof id === 'string') subscribed[isWanted ? 'add' : 'delete'](id)
  }
  switch (type) {
    case 'delivery.confirm':
      // The page reports its running total, which PageSocket keeps between the last confirmed and
      // the sent amount.
      if (typeof data.handled === 'number') socket.confirm(data.handled)
      break
    case 'session-stream.subscribe':
    case 'session-stream.unsubscribe':
      // The dot matters: session-stream.unsubscribe does not end with .subscribe, so it removes
      // the ids.
      change(socket.sessionStreams, data.sessionIds, type.endsWith('.subscribe'))
      break
    case 'terminal-output.subscribe':
    case 'terminal-output.unsubscribe':
      change(socket.terminalOutputs, data.terminalIds, type.endsWith('.subscribe'))
      break
  }
}
