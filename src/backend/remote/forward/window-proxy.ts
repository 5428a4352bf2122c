import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { Socket } from 'node:net'
import { serverPaths } from '#common/server/http.ts'
import { findHttpMethod } from '#contract/requests/http.ts'
import type { UiMode } from '../connection-resolver.ts'
import { forwardHttpRequest, probeRemoteVersion, spliceUpgrade, UpstreamAgent, type Dial } from './upstream.ts'

/** What all windows on other machines share. */
export interface WindowProxySettings {
  /** Whether windows get this desktop's pages or the host's. Asked for each document. */
  mode: () => UiMode
  /** Called with a record of each document that a window gets. */
  onRecord: (record: DocumentRecord) => void
  /** Called when a page's socket has ended on the server's side: with the server, the tunnel, or by itself. */
  onSocketLost: () => void
  /** Answers with a file of this desktop's pages. */
  serveDesktopPage: (path: string, request: IncomingMessage, response: ServerResponse) => Promise<void>
  /** Names this installation. */
  desktopId: string
}

export interface DocumentRecord {
  kind: 'documentLoaded'
  uiMode: UiMode
  /** Whose page the window got. While the host doesn't answer, this desktop's page stands in for the host's. */
  source: UiMode
  reason: 'wanted' | 'unreachable'
  probeMs: number | null
}

export interface WindowProxyPorts {
  /** The local port of the tunnel; undefined while none leads to the server. */
  targetPort: () => number | undefined
  dial: Dial
  /** How long the host may take to answer whether it is there. */
  probeLimitMs: () => number
  onSplice: (windowSocket: Socket, daemonSocket: Socket) => void
}

export interface WindowProxy {
  accept(socket: Socket): void
  /** To be called when the tunnel was replaced: drops the connections to the former one. */
  retarget(): void
  dispose(): void
}

const ownPaths: ReadonlySet<string> = new Set(Object.values(serverPaths))
/**
 * Folders that aren't pages, but the back end's own: requests, files that agents made, and the tools that they are
 * offered.
 */
const serverFolders = ['/api/', '/agent/', '/artifact-preview/', '/mcp']

/** Whether a request is for a page or one of its files. All others go to the back end. */
function isPageRequest({ method = 'GET', headers }: IncomingMessage, path: string): boolean {
  if ((method !== 'GET' && method !== 'HEAD') || headers.authorization) return false
  if (ownPaths.has(path) || findHttpMethod(method, path)) return false
  return !serverFolders.some((folder) => path.startsWith(folder))
}

const isDocument = (path: string) => path === '/' || path.endsWith('.html')

/** Speaks with the windows on one forward. It adds no token: a page has its own, or may do nothing. */
export function createForwardProxy(settings: WindowProxySettings, ports: WindowProxyPorts): WindowProxy {
  let agent = new UpstreamAgent(ports.dial)

  /** Where the last document came from. Its scripts and styles must come from the same build. */
  let source: UiMode | undefined

  async function chooseSource(): Promise<UiMode> {
    const uiMode = settings.mode()
    const port = ports.targetPort()
    const startedAt = performance.now()
    const isHost = uiMode === 'host'
    const verdict =
      isHost && port !== undefined
        ? await probeRemoteVersion({ port, dial: ports.dial }, ports.probeLimitMs())
        : 'unreachable'
    const isAway = isHost && verdict === 'unreachable'
    const chosen = isAway ? 'desktop' : uiMode
    settings.onRecord({
      kind: 'documentLoaded',
      uiMode,
      source: chosen,
      reason: isAway ? 'unreachable' : 'wanted',
      probeMs: isHost ? Math.round(performance.now() - startedAt) : null,
    })
    return chosen
  }

  async function answer(request: IncomingMessage, response: ServerResponse) {
    const path = URL.parse(request.url ?? '/', 'http://localhost')?.pathname ?? '/'
    const isPage = isPageRequest(request, path)
    if (isPage && isDocument(path)) source = await chooseSource()
    if (isPage && (source ?? settings.mode()) === 'desktop') return settings.serveDesktopPage(path, request, response)
    const port = ports.targetPort()
    if (port === undefined) return void request.socket.destroy()
    // The host's pages may be another build's tomorrow, at the same address.
    await forwardHttpRequest(request, response, { port, agent, desktopId: settings.desktopId, noStore: isPage })
  }

  const server = createServer((request, response) => {
    answer(request, response).catch(() => response.destroy())
  })
  // A large upload over a slow line is no attack.
  server.requestTimeout = 0
  server.on('upgrade', (request: IncomingMessage, windowSocket: Socket, head: Buffer) => {
    const port = ports.targetPort()
    if (port === undefined) return void windowSocket.destroy()
    const daemonSocket = ports.dial(port)
    daemonSocket.once('close', () => {
      if (!windowSocket.destroyed) settings.onSocketLost()
    })
    spliceUpgrade(request, windowSocket, head, daemonSocket, settings.desktopId)
    ports.onSplice(windowSocket, daemonSocket)
  })

  const windowSockets = new Set<Socket>()
  return {
    accept(socket) {
      windowSockets.add(socket)
      socket.once('close', () => windowSockets.delete(socket))
      server.emit('connection', socket)
    },
    retarget() {
      agent.retire()
      agent = new UpstreamAgent(ports.dial)
    },
    dispose() {
      agent.retire()
      for (const socket of windowSockets) socket.destroy()
    },
  }
}
