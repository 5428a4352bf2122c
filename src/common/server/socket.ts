import { isRecord } from '#common/json/read.ts'
import type { TerminalActionReceipt, TerminalActionRequest } from '#common/terminal/actions.ts'
import type { TerminalAttachRequest, TerminalAttachResult } from '#common/terminal/views.ts'
import type { EventName } from '#contract/events.ts'
import { isClientId } from './http.ts'

// The one socket of a served page, at `serverPaths.socket`. Every message is a JSON object with a text `type`.

/** What a page says of itself when it opens the socket. */
export interface SocketParameters {
  token: string
  clientId: string
  /** Counts the page's sockets from 1. */
  deliveryGeneration?: number
  /** The page wants events, and confirms them. Takes a delivery generation. */
  countsEvents: boolean
  /** The page wants `session-update` only of the sessions that it subscribed to. */
  scopesSessionStreams: boolean
  /** The page asks about its terminal views over the socket. */
  offersViewRequests: boolean
  /** The page wants `terminal-output` only of the terminals that it subscribed to. */
  legacyOutputScoped: boolean
}

const names = {
  token: 'token',
  clientId: 'client',
  deliveryGeneration: 'delivery',
  countsEvents: 'events',
  scopesSessionStreams: 'session-streams',
  offersViewRequests: 'view-requests',
  legacyOutputScoped: 'terminal-output',
} as const satisfies Record<keyof SocketParameters, string>

/** The query of the socket's address. */
export function writeSocketQuery(parameters: SocketParameters): string {
  const query = new URLSearchParams()
  for (const [name, value] of Object.entries(parameters)) {
    if (value === undefined || value === false) continue
    query.set(names[name as keyof SocketParameters], value === true ? '1' : String(value))
  }
  return query.toString()
}

/**
 * The token as a header, by way of the protocols that a page offers. The server picks the first, and so never sends the
 * token back. Browsers throw for most other characters, and no good token has them.
 */
export const writeSocketProtocols = (token: string): string[] => ['orvane', `token.${token.replaceAll(/[^\w.-]/g, '')}`]

/** Takes the header `Sec-WebSocket-Protocol`. Empty when it holds no token. */
export const readSocketProtocols = (header = ''): string => /^orvane,\s*token\.([\w.-]+)$/.exec(header)?.[1] ?? ''

/** Whether the token is good, the server finds out. The client id is empty when the page gave none. */
export function readSocketQuery(query: URLSearchParams): SocketParameters {
  const clientId = query.get(names.clientId)
  const generation = Number(query.get(names.deliveryGeneration) ?? 0)
  const hasGeneration = Number.isSafeInteger(generation) && generation > 0
  const isOn = (name: string) => query.get(name) === '1'
  return {
    token: query.get(names.token) ?? '',
    clientId: isClientId(clientId) ? clientId : '',
    ...(hasGeneration && { deliveryGeneration: generation }),
    countsEvents: hasGeneration && isOn(names.countsEvents),
    scopesSessionStreams: isOn(names.scopesSessionStreams),
    offersViewRequests: isOn(names.offersViewRequests),
    legacyOutputScoped: query.has(names.legacyOutputScoped),
  }
}

/** Close codes that mean something to the page; after every other one it dials again. */
export const socketCloseCodes = {
  /** The session was revoked or has expired. */
  sessionEnded: 1008,
  /** The page was too far behind. After it has dialled again it reads everything anew. */
  tooFarBehind: 1013,
} as const

// How a page that falls behind is spared. Sizes are lengths of message texts.

/** The server stops pushing when so much was sent that the page has not confirmed. */
export const maxUnconfirmed = 2 * 1024 * 1024
/** The page confirms at the latest after so much. */
export const confirmAfter = 128 * 1024
/** The page confirms at the latest so long after a message. */
export const confirmAfterMs = 250

/** What a page sends. */
export type PageMessage =
  /** How much the page has handled since the socket opened: the sum of the lengths of all message texts. */
  | { type: 'delivery.confirm'; data: { handled: number } }
  | { type: 'terminal-output.subscribe' | 'terminal-output.unsubscribe'; data: { terminalIds: string[] } }
  | { type: 'session-stream.subscribe' | 'session-stream.unsubscribe'; data: { sessionIds: string[] } }
  | { type: 'view.hidden'; data: { ref: string; hidden: boolean } }
  | { type: 'window.hidden'; data: { hidden: boolean } }
  | { type: 'terminal.attachView'; data: { requestId: string; terminalId: string; request: TerminalAttachRequest } }
  | { type: 'terminal.action'; data: { action: TerminalActionRequest } }
  /** `op` is one of `viewOperations`. */
  | { type: 'view.request'; data: { requestId: string; op: string; args: unknown[] } }
  | { type: 'pong' }

/** Methods of the contract's group `terminal` that a page may call over its socket, about views attached there. */
export const viewOperations = [
  'renewView',
  'resumeProducer',
  'setViewAnswering',
  'closeView',
  'claimGeometry',
  'reconcileAction',
  'viewAttached',
  'viewDetached',
] as const

/** What the server sends beside the events of the catalogue, whose names are types too. */
export interface ServerMessages {
  /** The first message on every socket. `buildId` is null when the server runs from its sources; each start has a new `runId`. */
  'server.hello': { buildId: string | null; runId: string }
  /** The server ends at this time; a socket that closes from then on has nothing to dial. */
  'server.shutdown': { at: number }
  /** Answered with `pong`. */
  ping: undefined
  'delivery.gap': DeliveryGap
  /** The terminal's output was held back: the view attaches again, from its cursor. */
  'terminal.delivery.notice': { kind: 'output-withheld'; terminalId: string }
  'terminal.attachView.result': { requestId: string; generation?: number } & (
    | { attachment: TerminalAttachResult }
    | { error: string }
  )
  /** Carries nothing but `acks`: actions that were applied. */
  'terminal.action.acks': undefined
  'terminal.action.answer': { producerId: string; seq: number } & (
    | { receipt: TerminalActionReceipt }
    | { error: string }
  )
  'view.request.result': { requestId: string; result?: unknown; error?: string }
}

/** The page was behind, so these were not sent. The catalogue says what to read again for each event. */
export interface DeliveryGap {
  /** Anything may be missing. */
  all: boolean
  events: EventName[]
  /** Sessions of whose streams frames are missing: their histories are read on from the last frame. */
  sessionIds: string[]
}

/** A message of either side, or null for a text that is none. */
export function parseSocketMessage(text: string): { type: string; data?: unknown; acks?: unknown } | null {
  try {
    const message: unknown = JSON.parse(text)
    return isRecord(message) && typeof message.type === 'string' ? { ...message, type: message.type } : null
  } catch {
    return null
  }
}
