import { isCount } from '#common/json/checks.ts'
import { isRecord } from '#common/json/read.ts'

// What a server and whoever speaks HTTP with it agree on, beside the requests of the contract. The session token travels
// in the header `Authorization: Bearer TOKEN`. Pages can't give that one to a socket: there it stands in the query
// of the address, or behind an HTTPS proxy among the protocols.

/** Routes that are no requests of the contract. */
export const serverPaths = {
  /** POST `{ bootstrap, label }`: a code that the server printed. Answers `{ token }`, or 401. */
  exchange: '/api/auth/exchange',
  /** POST `{ connectToken, label }`: a code from the relay. Answers `{ token }`, or 401. */
  connect: '/api/auth/connect',
  /** POST `{ key, action }`: a button of a pushed notice. Answers `{ outcome }`. */
  pushAnswer: '/api/push/answer',
  version: '/api/version',
  health: '/api/health',
  /** GET: what runs on the server, and who uses it beside the desktop that asks. For owners, as are the next two. */
  usage: '/api/usage',
  /** GET: what a restart of the server would stop. */
  restartCost: '/api/server/restart-cost',
  /** POST: waits for agents' tool calls before a restart. Answers a `ServerDrain`. */
  drain: '/api/server/drain',
  socket: '/ws',
} as const

/** Names the page that sends a request: the same id as in its socket's query. */
export const clientIdHeader = 'x-orvane-client'

/**
 * Names a request that may change something. A page that got no answer asks again under the same id, and gets the answer
 * to its first try, as long as the server is the same and the first try no older than `repeatableMs`.
 */
export const requestIdHeader = 'x-orvane-request'
export const repeatableMs = 3 * 60_000

/** Names the desktop whose windows or scripts send a request, by an id of its installation. */
export const desktopIdHeader = 'x-orvane-desktop'

export const isClientId = (value: unknown): value is string =>
  typeof value === 'string' && /^[A-Za-z0-9_-]{8,64}$/.test(value)

/** Grows when pages need more of their desktop, or it offers them something in another form. */
export const nativeBridgeVersion = '1'

export interface ServerVersion {
  version?: string
  /** Differs whenever the server's programs or pages do; null when the server runs from its sources. */
  buildId?: string | null
  /** Version of what the desktop offers to pages. */
  nativeBridgeVersion?: string
  /** Grows with each change of what the server stores. */
  schemaVersion?: number
  /** Identifies the pages that the server offers. */
  uiFingerprint?: string | null
}

/** A server of another version may leave anything out. Undefined when it is no such answer at all. */
export function parseServerVersion(answer: unknown): ServerVersion | undefined {
  if (!isRecord(answer)) return undefined
  const { version, buildId, nativeBridgeVersion, schemaVersion, uiFingerprint } = answer
  return {
    ...(typeof version === 'string' && { version }),
    ...((typeof buildId === 'string' || buildId === null) && { buildId }),
    ...(typeof nativeBridgeVersion === 'string' && { nativeBridgeVersion }),
    ...(isCount(schemaVersion) && { schemaVersion }),
    ...((typeof uiFingerprint === 'string' || uiFingerprint === null) && { uiFingerprint }),
  }
}

/** The `meta` element of a served page that says which build it belongs to. */
export const pageBuildMeta = 'orvane-build'
/** Names the website that gives browsers a session for the machine behind the relay. */
export const connectPageMeta = 'orvane-connect-page'

/** Writes a `meta` element into the page's text. */
export function markPage(html: string, name: string, value: string): string {
  const content = value.replace(/[&"<>]/g, (sign) => `&#${sign.charCodeAt(0)};`)
  return html.replace(/<head[^>]*>/i, (head) => `${head}<meta name="${name}" content="${content}">`)
}
