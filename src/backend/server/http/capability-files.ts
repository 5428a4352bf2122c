import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import {
  openArtifactFile,
  type ArtifactFile,
  type ArtifactPolicy,
} from '#backend/agents/sessions/artifacts/artifact-files.ts'

export const capabilityPathPrefix = '/artifact-preview/'

/** A file that an agent made. Anybody who knows the capability in its address can read it. */
export type CapabilityFile = ArtifactFile & { policy: ArtifactPolicy }

export interface CapabilityResolver {
  resolveRequest(capability: string, relativePath: string): Promise<CapabilityFile | null>
}

/**
 * Headers for such pages. They run without an origin, because agents write them, and they must reach neither our pages
 * nor their stored data.
 */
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
  const opened = await openCapabilityFile(resolver, requestPath, request.method)
  if (!opened) {
    response.writeHead(404, { 'Content-Type': 'text/plain; charset=utf-8' }).end('Not Found')
    return
  }
  response.writeHead(200, opened.headers)
  if (opened.content) await pipeline(opened.content, response).catch(() => response.destroy())
  else response.end()
}

/** Opens the file; undefined for one that must be refused. It is closed when `content` ends or is destroyed. */
export async function openCapabilityFile(
  resolver: CapabilityResolver,
  requestPath: string,
  method: string | undefined,
): Promise<{ headers: Record<string, string>; content: Readable | null } | null> {
  if ((method !== 'GET' && method !== 'HEAD') || !requestPath.startsWith(capabilityPathPrefix)) return null
  const opened = await openRequested(resolver, requestPath).catch(() => null)
  if (!opened) return null
  const { file, handle, size } = opened
  const headers = {
    'Content-Type': file.mimeType,
    'Content-Length': String(size),
    'Content-Security-Policy': policies[file.policy],
    'Cache-Control': 'no-store',
    'X-Content-Type-Options': 'nosniff',
  }
  // The file may grow while it is sent, and the answer has said how long it is.
  if (method === 'GET' && size > 0) return { headers, content: handle.createReadStream({ start: 0, end: size - 1 }) }
  await handle.close()
  return { headers, content: null }
}

async function openRequested(resolver: CapabilityResolver, requestPath: string) {
  const [, capability, relativePath] = /^([\w-]+)\/(.+)$/s.exec(requestPath.slice(capabilityPathPrefix.length)) ?? []
  if (!capability || !relativePath) return null
  const file = await resolver.resolveRequest(capability, decodeURIComponent(relativePath))
  if (!file) return null
  const opened = await openArtifactFile(file)
  return opened && { file, ...opened }
}
