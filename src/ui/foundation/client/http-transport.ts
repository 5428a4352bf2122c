/*
 * Joins two routes to one back end behind a single client: calls go out as HTTP requests, while
 * events, terminal traffic and session streams use a socket that may be dialled again. Frames
 * enter through `received`, and `receive` passes them to the event hub, the terminals or whoever
 * awaits a reply. The socket's fate steers the requests: they wait for its first outcome, are
 * broken off when it falls silent, and are repeated only to the same server run. View operations
 * take the socket while it is open.
 */
import { isRecord, textOf } from '#common/json/read.ts'
import { serverPaths } from '#common/server/http.ts'
import {
  parseSocketMessage,
  viewOperations,
  writeSocketProtocols,
  writeSocketQuery,
  type DeliveryGap,
  type PageMessage,
} from '#common/server/socket.ts'
import { isEventName } from '#contract/events.ts'
import { createRequestClient, type RequestMethod } from '#contract/requests/calls.ts'
import type { BackendClient, ConnectionState, ServerConnection } from './backend-client.ts'
import { BackendSocket } from './backend-socket.ts'
import { createDeliveryConfirmation } from './delivery-confirmation.ts'
import { createEventHub, ListenerSet } from './event-hub.ts'
import { createHttpRequests } from './http-requests.ts'
import { createPageLanes } from './page-lanes.ts'
import { notingRemoteWork } from './remote-work.ts'
import { checkSessionToken, readSessionToken } from './session-token.ts'
import { createSessionStreamChannel, createSubscriptions } from './subscriptions.ts'
import { createReplyCorrelator } from './terminal-replies.ts'
import { createTerminalTraffic } from './terminal-traffic.ts'

export interface HttpTransportOptions {
  /** The server's address: by default the page's own origin, with the token that is stored for it. */
  baseUrl?: string
  token?: string
}

export interface HttpTransport extends BackendClient {
  readonly connection: ServerConnection
  close(): void
}

/** Some proxies let requests through and swallow sockets, which then neither open nor fail for a long time. */
const firstSocketMs = 10_000

/**
 * The road of served pages: a request for each call, and one socket for what the back end says by itself, for terminals
 * and for the sessions whose streams the page follows.
 */
export function createHttpTransport({
  baseUrl = location.origin,
  token = readSessionToken(),
}: HttpTransportOptions = {}): HttpTransport {
  const clientId = crypto.getRandomValues(new Uint8Array(16)).toHex()
  const { events, emit } = createEventHub()

  // What happens between a read and the first socket would never be heard of, so requests wait for that socket; but not
  // where requests get through and sockets don't.
  const ready = Promise.withResolvers<void>()
  // Set by a loss or by the timer below, and read only when the first socket opens. Later openings
  // emit `reconnect` whatever it holds, so nothing resets it.
  let missedEvents = false
  // Known only from a `server.hello` until the next loss. A request remembers the value it was
  // sent under and is not repeated once another one has taken its place.
  let serverRun: string | undefined

  const states = new ListenerSet<ConnectionState>()
  const builds = new ListenerSet<{ buildId: string | null }>()
  let state: ConnectionState = 'connecting'
  const enter = (next: ConnectionState) => {
    // A dial that fails during `reconnecting` enters the same state again through `lost`, and
    // listeners are not called for that.
    if (state === next) return
    state = next
    states.call(next)
  }

  // Does nothing if the socket has opened or failed by then. Otherwise requests go ahead without
  // it, and a socket that first opens after, say, 12 seconds emits a `delivery-gap` for all
  // events, because what was read in the meantime may have changed unheard.
  setTimeout(() => {
    if (state !== 'connecting') return
    missedEvents = true
    enter('reconnecting')
    ready.resolve()
  }, firstSocketMs)

  let deliveryGeneration = 0
  // `opened`, `received`, `fellSilent` and `lost` use constants declared further down, so the
  // socket must not call them before this function has set those.
  const socket = new BackendSocket({
    dial() {
      // The server speaks no HTTPS itself. Proxies write addresses into their logs, where others would find the token.
      const isBehindProxy = baseUrl.startsWith('https:')
      const query = writeSocketQuery({
        token: isBehindProxy ? '' : (token ?? ''),
        clientId,
        deliveryGeneration: ++deliveryGeneration,
        countsEvents: true,
        scopesSessionStreams: true,
        offersViewRequests: true,
        legacyOutputScoped: true,
      })
      const address = `${baseUrl.replace(/^http/, 'ws')}${serverPaths.socket}?${query}`
      return new WebSocket(address, isBehindProxy ? writeSocketProtocols(token ?? '') : undefined)
    },
    isSessionValid: async () => (await checkSessionToken(baseUrl, token)) !== 'refused',
    opened(isFirst) {
      confirmation.restart()
      // Each new socket is told the page's visibility and both sets of subscriptions before the
      // state changes, so that listeners of `connected` and `reconnect` act on a line that is
      // already set up.
      tellVisibility()
      streams.renew()
      terminalOutputs.renew()
      enter('connected')
      ready.resolve()
      if (!isFirst) emit('reconnect')
      else if (missedEvents) emit('delivery-gap', { all: true, events: [] })
    },
    received(text) {
      try {
        const message = parseSocketMessage(text)
        if (!message) throw new Error('frame without a string type')
        receive(message.type, message.data)
        terminals.acknowledged(message.acks)
      } catch (err) {
        console.warn('[http-transport] dropped malformed WS message:', err)
      }
      // Stands outside the `try`, so that a frame dropped as malformed counts as handled too. The
      // length is in UTF-16 units, not in bytes.
      confirmation.handled(text.length)
    },
    // Open requests fail with a `TypeError`, which `createHttpRequests` turns into a
    // `ConnectionLostError`. Those that may be repeated then wait for their next turn instead of
    // hanging on the dead line.
    fellSilent: () => requests.breakOff(),
    lost(end) {
      missedEvents = true
      serverRun = undefined
      confirmation.stop()
      terminals.interrupted()
      viewReplies.rejectAll()
      enter(end ?? 'reconnecting')
      ready.resolve()
    },
  })

  const post = (message: PageMessage) => socket.send(JSON.stringify(message))
  const mustPost = (message: PageMessage) => {
    if (!post(message)) throw new Error('Terminal connection interrupted. Delivery is unconfirmed.')
  }
  const confirmation = createDeliveryConfirmation((handled) => post({ type: 'delivery.confirm', data: { handled } }))
  const tellVisibility = () => post({ type: 'window.hidden', data: { hidden: document.hidden } })
  document.addEventListener('visibilitychange', tellVisibility)

  const streams = createSessionStreamChannel((sessionIds, isWanted) =>
    post({ type: `session-stream.${isWanted ? 'subscribe' : 'unsubscribe'}`, data: { sessionIds } }),
  )
  const terminalOutputs = createSubscriptions((terminalIds, isWanted) =>
    post({ type: `terminal-output.${isWanted ? 'subscribe' : 'unsubscribe'}`, data: { terminalIds } }),
  )

  const requests = createHttpRequests({
    baseUrl,
    token,
    clientId,
    lanes: createPageLanes(baseUrl),
    ready: ready.promise,
    refused: () => socket.end('revoked'),
    serverRun: () => serverRun,
  })
  const viewReplies = createReplyCorrelator('result')
  /** What is asked about a view must not overtake what was typed in it. */
  const askView = ({ method }: RequestMethod, args: unknown[]) =>
    viewReplies.request(
      (requestId) => mustPost({ type: 'view.request', data: { requestId, op: method, args } }),
      (value): value is unknown => value !== undefined,
    )
  // Chosen anew for each call: while the socket is closed, the same view operation travels as an
  // HTTP request.
  const send = (method: RequestMethod, args: unknown[]) =>
    socket.isOpen && isViewOperation(method) ? askView(method, args) : requests.send(method, args)
  const client = createRequestClient('http', notingRemoteWork(send))
  const terminals = createTerminalTraffic({
    attach: (data) => mustPost({ type: 'terminal.attachView', data }),
    act: (action) => mustPost({ type: 'terminal.action', data: { action } }),
    closeView: (view) => client.terminal.closeView(view),
  })

  function receive(type: string, data: unknown): void {
    // Names from the catalogue go straight to the hub. Its listener sets catch what listeners
    // throw, so a listener's failure does not reach the `catch` in `received` and pass for a
    // malformed frame.
    if (isEventName(type)) return emit(type, data as never)
    switch (type) {
      case 'server.hello':
        if (!isRecord(data)) break
        // Without a `runId` in the greeting this is undefined, and requests are then not repeated
        // after a lost answer.
        serverRun = textOf(data.runId)
        builds.call({ buildId: textOf(data.buildId) ?? null })
        break
      case 'server.shutdown':
        if (isRecord(data)) socket.expectShutdown(Number(data.at))
        break
      case 'ping':
        post({ type: 'pong' })
        break
      case 'delivery.gap': {
        const gap = data as DeliveryGap
        emit('delivery-gap', gap)
        streams.missed(gap.sessionIds)
        break
      }
      case 'view.request.result':
        viewReplies.receive(data)
        break
      default:
        terminals.receive(type, data)
    }
  }

  return {
    ...client,
    events,
    getCallerId: () => Promise.resolve(clientId),
    sessionStreams: streams.channel,
    attachTerminalView: terminals.attachTerminalView,
    sendTerminalAction: terminals.sendTerminalAction,
    onTerminalOutputWithheld: terminals.onTerminalOutputWithheld,
    onTerminalConnectionState: states.add,
    onTerminalOutput(terminalId, listener) {
      // Subscribes to this one terminal's output before listening. The hub hands each output event
      // to all its listeners, hence the comparison of ids below.
      const release = terminalOutputs.acquire(terminalId)
      const unsubscribe = events.onTerminalOutput((payload) => {
        if (isRecord(payload) && payload.terminalId === terminalId) listener(payload)
      })
      return () => {
        unsubscribe()
        release()
      }
    },
    connection: { state: () => state, onState: states.add, onServerBuild: builds.add },
    // The visibility listener hangs on the document, so it would outlive the transport and go on
    // posting to a closed socket.
    close() {
      document.removeEventListener('visibilitychange', tellVisibility)
      socket.close()
    },
  }
}

const isViewOperation = ({ group, method }: RequestMethod) =>
  group === 'terminal' && (viewOperations as readonly string[]).includes(method)
