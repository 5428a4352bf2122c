import type { IncomingMessage } from 'node:http'

/**
 * Whether a request comes from our own pages. Browsers tell which site's page has sent it. Other programs don't, but
 * they have no pages that could be misled.
 */
export function isOwnOrigin({ headers }: IncomingMessage): boolean {
  return headers.origin === undefined || URL.parse(headers.origin)?.host === headers.host
}
