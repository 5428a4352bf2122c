import type { IncomingMessage } from 'node:http'

/** Browsers tell which site's page sends a request; other programs have no pages that could be misled. */
export function isOwnOrigin({ headers }: IncomingMessage): boolean {
  return headers.origin === undefined || URL.parse(headers.origin)?.host === headers.host
}
