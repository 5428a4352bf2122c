import type { IncomingMessage, ServerResponse } from 'node:http'
import { pipeline } from 'node:stream/promises'
import {
  openArtifactFile,
  type ArtifactFile,
  type ArtifactPolicy,
} from '#backend/agents/sessions/artifacts/artifact-files.ts'

export const capabilityPathPrefix = '/artifact-preview/'

/** A file that an agent made, reached by whoever knows the capability in its address. */
export type CapabilityFile = ArtifactFile & { policy: ArtifactPolicy }

export interface CapabilityResolver {
  resolveRequest(capability: string, relativePath: string): Promise<CapabilityFile | null>
}

/** Agents write these pages: they run on no origin, so that they reach neither our pages nor what those have stored. */
const policies = {
  static:
    "sandbox; default-src 'none'; img-src * data: blob:; media-src * data: blob:; style-src * 'unsafe-inline'; font-src * data:",
  scripted: 'sandbox allow-scripts allow-forms allow-modals allow-popups',
} as const

export async function serveCapabilityFile(
  resolver: CapabilityResolver,
  requestPath: string,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const opened = await openRequested(resolver, requestPath, request).catch(() => null)
  if (!opened) {
    response.writeHead(404, { 'Content-Type': 'text/plain; charset=utf-8' }).end('Not Found')
    return
  }
  const { file, handle, size } = opened
  response.writeHead(200, {
    'Content-Type': file.mimeType,
    'Content-Length': size,
    'Content-Security-Policy': policies[file.policy],
    'Cache-Control': 'no-store',
    'X-Content-Type-Options': 'nosniff',
  })
  if (request.method === 'HEAD') {
    await handle.close()
    response.end()
    return
  }
  // The file may grow while it is sent, and the answer has said how long it is.
  const content = size > 0 ? handle.createReadStream({ start: 0, end: size - 1 }) : null
  try {
    if (content) await pipeline(content, response)
    else response.end()
  } catch {
    response.destroy()
  } finally {
    await handle.close().catch(() => {})
  }
}

async function openRequested(resolver: CapabilityResolver, requestPath: string, { method }: IncomingMessage) {
  if (method !== 'GET' && method !== 'HEAD') return null
  const [, capability, relativePath] = /^([\w-]+)\/(.+)$/s.exec(requestPath.slice(capabilityPathPrefix.length)) ?? []
  if (!capability || !relativePath) return null
  const file = await resolver.resolveRequest(capability, decodeURIComponent(relativePath))
  if (!file) return null
  const opened = await openArtifactFile(file)
  return opened && { file, ...opened }
}
