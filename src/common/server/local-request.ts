interface RequestHeaders {
  host?: string | undefined
  origin?: string | undefined
}

const localAddress = /^(?:127\.0\.0\.1|localhost)(?::\d+)?$/i

/**
 * Whether a request to a port of this machine was sent by one of its programs. A web page reaches such ports too, under a
 * name that its own site made lead here, or with its site as the origin; but no browser leaves out the host.
 */
export const isLocalRequest = ({ host, origin }: RequestHeaders): boolean =>
  (host === undefined || localAddress.test(host)) &&
  (origin === undefined || localAddress.test(URL.parse(origin)?.host ?? ''))
