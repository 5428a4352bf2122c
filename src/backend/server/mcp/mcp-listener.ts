import { hash } from 'node:crypto'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { isLocalRequest } from '#common/server/local-request.ts'

/**
 * The server through which agents reach the workspace tools, each with a token of its own. It has another port than the
 * pages, because that one is forwarded to the relay when remote access is on, while the tools are only for programs on
 * this machine.
 */
export interface McpListener {
  /** Passes requests with this token to `handle`. */
  open(token: string, handle: McpRequestHandler): Promise<{ port: number; stop: () => void }>
  close(): void
}

export type McpRequestHandler = (request: IncomingMessage, response: ServerResponse) => unknown

export function createMcpListener(): McpListener {
  // By digest, so that the time it takes to find one tells nothing of the token.
  const handlers = new Map<string, McpRequestHandler>()
  const digestOf = (token: string) => hash('sha256', token, 'base64')

  const server = createServer((request, response) => {
    const { authorization = '' } = request.headers
    const handle = handlers.get(digestOf(authorization.replace(/^Bearer /, '')))
    if (!isLocalRequest(request.headers)) response.writeHead(403).end()
    else if (request.url !== '/mcp') response.writeHead(404).end()
    else if (!handle) response.writeHead(401).end()
    else Promise.try(handle, request, response).catch(() => response.destroy())
  })
  let listening: Promise<number> | undefined
  const listen = () =>
    new Promise<number>((resolve, reject) => {
      server.once('error', reject)
      server.listen(0, '127.0.0.1', () => resolve((server.address() as AddressInfo).port))
    })

  return {
    async open(token, handle) {
      const port = await (listening ??= listen())
      const digest = digestOf(token)
      handlers.set(digest, handle)
      return {
        port,
        stop() {
          if (handlers.get(digest) === handle) handlers.delete(digest)
        },
      }
    },
    close() {
      handlers.clear()
      server.close()
      server.closeAllConnections()
    },
  }
}
