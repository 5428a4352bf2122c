import { randomUUID } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { WebSocketServer, type WebSocket } from 'ws'
import { desktopIdHeader, serverPaths } from '#common/server/http.ts'
import { textOf } from '#common/json/read.ts'
import { readSocketProtocols, readSocketQuery } from '#common/server/socket.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { proxyUpgrade } from '../http/dev-proxy.ts'
import { isOwnOrigin } from '../http/own-origin.ts'
import { verifyRemoteSessionToken } from '../http/remote-session-token.ts'
import type { SocketConnection } from './page-socket.ts'

/** The longest message. Pages send no longer ones, since files are uploaded as requests. */
const maxMessageBytes = 16 * 1024 * 1024

export interface SocketUpgradeOptions {
  db: AppDatabase
  logger: ScopedLogger
  accept: (socket: WebSocket, connection: SocketConnection) => void
  /** The development server that builds the pages, if there is one. */
  devServer?: URL
}

/** Opens a socket for signed-in pages. It answers all requests to upgrade the connection. */
export function createSocketUpgrade({ db, logger, accept, devServer }: SocketUpgradeOptions) {
  const server = new WebSocketServer({ noServer: true, maxPayload: maxMessageBytes, perMessageDeflate: false })

  return function handleEventSocketUpgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    // Without a listener, a client that goes away in mid-handshake would end this process.
    socket.on('error', () => socket.destroy())
    const address = URL.parse(request.url ?? '', `http://${request.headers.host}`)
    if (!address) {
      socket.destroy()
      return
    }
    if (address.pathname !== serverPaths.socket) {
      if (devServer) proxyUpgrade(devServer, request, socket, head)
      else socket.destroy()
      return
    }
    // The address without its query: that holds the token.
    const refuse = (status: string) => {
      const { origin, host } = request.headers
      logger.warn('socket refused', { path: address.pathname, status, origin, host })
      socket.end(`HTTP/1.1 ${status}\r\n\r\n`)
    }
    if (!isOwnOrigin(request)) return refuse('403 Forbidden')
    const { token, clientId, ...wishes } = readSocketQuery(address.searchParams)
    const offered = readSocketProtocols(request.headers['sec-websocket-protocol'])
    const session = verifyRemoteSessionToken(db, token || offered)
    if (!session) return refuse('401 Unauthorized')

    const desktopId = textOf(request.headers[desktopIdHeader])
    const connection = { ...wishes, clientId: clientId || randomUUID(), session, ...(desktopId && { desktopId }) }
    server.handleUpgrade(request, socket, head, (webSocket) => accept(webSocket, connection))
  }
}
