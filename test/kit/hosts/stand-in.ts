import type { IncomingHttpHeaders } from 'node:http'

/** What a client sent. A stand-in that stumbles over its shape answers 500, which fails the test. */
type Unchecked = ReturnType<typeof JSON.parse>

export interface HostRequest {
  method: string
  /** The address as the client meant it, with the real host name. */
  url: URL
  headers: IncomingHttpHeaders
  body: Buffer
  /** The body, when it is JSON. */
  json: Unchecked
  /** The client left before it was answered. */
  wasGivenUp?: boolean
}

export interface HostAnswer {
  /** 200 by default. */
  status?: number
  headers?: Record<string, string>
  json?: unknown
  /** The answer's bytes, in place of `json`; name their content type in `headers`. */
  body?: string | Uint8Array | Iterable<Uint8Array> | AsyncIterable<Uint8Array>
}

export type HostHandler = (request: HostRequest) => HostAnswer | Promise<HostAnswer>

/** Plays a git host or tracker: keeps state, checks the token, pages, and refuses what it does not know. */
export interface StandIn {
  /** The names that it answers to, without ports. */
  readonly hostNames: readonly string[]
  handle: HostHandler
}

/** `params` holds the route's `:name` parts, decoded, so that a route can be written `({ params: { id } }) => …`. */
export type RouteHandler = (
  request: HostRequest & { params: Record<string, Unchecked>; query: Record<string, string | undefined> },
) => HostAnswer | Promise<HostAnswer>

/**
 * Keys are a method and a `URLPattern` path: `GET /repos/:owner/:repo`. The first that fits answers. An unknown route
 * gets 501, since a 404 would pass for a missing item.
 */
export function routes(table: Record<string, RouteHandler>, prefix = ''): HostHandler {
  const entries = Object.entries(table).map(([route, handler]) => {
    const [method, path] = route.split(' ')
    return { method, pattern: new URLPattern({ pathname: `${prefix}${path}` }), handler }
  })
  return (request) => {
    const { pathname, searchParams } = request.url
    for (const { method, pattern, handler } of entries) {
      const groups = method === request.method ? pattern.exec({ pathname })?.pathname.groups : undefined
      if (!groups) continue
      const params = Object.entries(groups).map(([name, value]) => [name, value && decodeURIComponent(value)])
      return handler({ ...request, params: Object.fromEntries(params), query: Object.fromEntries(searchParams) })
    }
    return { status: 501, json: { message: `The stand-in has no route ${request.method} ${pathname}` } }
  }
}

export const basicAuthorization = (userAndSecret: string): string =>
  `Basic ${Buffer.from(userAndSecret).toString('base64')}`

/** The rows from an offset on, and the next offset when there are more. */
export function pageOf<Row>(rows: readonly Row[], offset: number, size: number): { rows: Row[]; next?: number } {
  const end = offset + size
  return { rows: rows.slice(offset, end), ...(end < rows.length && { next: end }) }
}

/** What a gateway answers in place of data when the person is not signed in. */
export const signInPage: HostAnswer = {
  headers: { 'content-type': 'text/html; charset=utf-8' },
  body: '<!DOCTYPE html><html><body><form>Sign in</form></body></html>',
}

export const brokenJson: HostAnswer = { headers: { 'content-type': 'application/json' }, body: '{"values": [' }
