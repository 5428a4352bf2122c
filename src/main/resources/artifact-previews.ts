/*
 * Serves artifact files on the preview host of a session. The handler checks the origin, lets the
 * resolver's capability lookup open the path, and streams the result; a failed check or lookup
 * gets the same 404.
 */
import { Readable } from 'node:stream'
import { artifactPreviewHost } from '#contract/desktop-channels/host-bridge.ts'
import { openCapabilityFile, type CapabilityResolver } from '#backend/server/http/capability-files.ts'
import { servedOrigin, type Session } from '#platform/shell.ts'

/** Says nothing about the reason. */
const refuse = () => new Response('Not Found', { status: 404 })

export function artifactPreviewHandler(resolver: CapabilityResolver): (request: Request) => Promise<Response> {
  return async ({ method, url }) => {
    const address = URL.parse(url)
    // An address that does not parse gives null, so its origin is undefined and it is refused here
    // as well.
    if (address?.origin !== servedOrigin(artifactPreviewHost)) return refuse()
    const opened = await openCapabilityFile(resolver, address.pathname, method)
    if (!opened) return refuse()
    const { headers, content } = opened
    // Without content the response carries the headers alone.
    return new Response(content && (Readable.toWeb(content) as ReadableStream), { headers })
  }
}

/** What agents made runs on an origin of its own, away from our pages. */
export const serveArtifactPreviews = (session: Pick<Session, 'serve'>, resolver: CapabilityResolver): void =>
  void session.serve(artifactPreviewHost, artifactPreviewHandler(resolver))
