import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { CodedError } from '#common/server/coded-error.ts'
import { serverPaths, type ServerVersion } from '#common/server/http.ts'
import { findHttpMethod, type RequestVerb } from '#contract/requests/http.ts'
import { listenForForward, ownPagesKey, storedForwardPorts } from '#backend/remote/forward/forward-ports.ts'
import type { BackendRoot } from '../backend-root.ts'
import { createEventSockets } from '../sockets/event-sockets.ts'
import { createSocketUpgrade } from '../sockets/socket-upgrade.ts'
import { capabilityPathPrefix, serveCapabilityFile } from './capability-files.ts'
import { createContractRoute } from './contract-route.ts'
import { proxyDevServer } from './dev-proxy.ts'
import { createDesktopRoutes } from './desktop-routes.ts'
import { createDeviceRoutes } from './device-routes.ts'
import { runJsonRoute } from './json-answers.ts'
import { createSignInCodes } from './sign-in-codes.ts'
import { serveStaticUi } from './static-ui.ts'

/** The limit for a request. Within it, the largest attachment arrives over half a megabit a second. */
const requestTimeoutMs = 60 * 60_000

/** Serves the pages, the requests and the events of one back end to browsers. */
export interface BackendServer {
  port: number
  origin: string
  /** Makes an address that signs one browser in as the owner. It may be printed for the person, but never logged. */
  createSignInAddress(): string
  /** Calls the listener whenever such an address was used. */
  onSignedIn(listener: () => void): void
  clientCount: () => number
  close(): Promise<void>
}

export interface BackendServerOptions {
  root: BackendRoot
  /** The folder with the built pages. */
  pagesFolder: string
  /**
   * The port. 0 takes any free one. Null takes that of the last start, because browsers store drafts and sign-ins by
   * the address.
   */
  port: number | null
  /** The address of this machine to listen at. By default, only programs on this machine reach the server. */
  host?: string
  version: ServerVersion
  /** The development server that builds the pages, if there is one. They are taken from there. */
  devServer?: URL
}

export async function startBackendServer(options: BackendServerOptions): Promise<BackendServer> {
  const { root, pagesFolder, port, host = '127.0.0.1', version, devServer } = options
  const { db, events, handlers, artifactPreview } = root
  const logger = root.logger.child('server')
  const started = new Date().toISOString()
  const buildId = version.buildId ?? null
  const signInListeners: (() => void)[] = []
  const codes = createSignInCodes({ onUsed: () => signInListeners.forEach((listener) => listener()) })
  const sockets = createEventSockets({
    db,
    events,
    logger: logger.child('sockets'),
    buildId,
    handlers,
    terminals: root.terminalChannel,
    streamWatchers: root.observing.streamWatchers,
  })
  const serveContract = createContractRoute({ db, logger, handlers, connectedSessionIds: sockets.connectedSessionIds })

  const routes: Record<string, (request: IncomingMessage) => unknown> = {
    [`GET ${serverPaths.version}`]: () => version,
    [`GET ${serverPaths.health}`]: () => ({ started }),
    ...createDeviceRoutes(root, codes),
    ...createDesktopRoutes(root, sockets),
  }

  async function answer(request: IncomingMessage, response: ServerResponse) {
    response.setHeader('X-Content-Type-Options', 'nosniff')
    response.setHeader('Referrer-Policy', 'no-referrer')
    const address = URL.parse(request.url ?? '/', 'http://localhost')
    if (!address) return void response.writeHead(400).end()
    const { pathname, searchParams } = address
    const verb = request.method ?? 'GET'

    const route = routes[`${verb} ${pathname}`]
    if (route) return runJsonRoute(() => route(request), { request, response, logger })
    const method = findHttpMethod(verb as RequestVerb, pathname)
    if (method) return serveContract(method, searchParams, request, response)
    if (pathname.startsWith(capabilityPathPrefix)) {
      return serveCapabilityFile(artifactPreview, pathname, request, response)
    }
    // Whoever brings a token or a body wants an answer, not a page.
    if (request.headers.authorization || (verb !== 'GET' && verb !== 'HEAD') || pathname.startsWith('/api/')) {
      return runJsonRoute(() => refusePath(pathname), { request, response, logger })
    }
    if (devServer) return proxyDevServer(devServer, request, response)
    const { url, shareUrl } = root.tunnel.getState()
    const isThroughRelay = url !== undefined && URL.parse(url)?.host === request.headers.host
    const connectPage = isThroughRelay ? shareUrl : undefined
    return serveStaticUi(pagesFolder, pathname, request, response, { pageBuild: buildId, connectPage })
  }

  const server = createServer({ requestTimeout: requestTimeoutMs }, (request, response) => {
    answer(request, response).catch((err: unknown) => {
      logger.error('request failed', { path: request.url?.split('?', 1)[0], err })
      response.destroy()
    })
  })
  server.on('upgrade', createSocketUpgrade({ db, logger, accept: sockets.accept, devServer }))
  try {
    if (port === null) await listenWhereLastTime(server, db, host)
    else {
      await new Promise<void>((resolve, reject) => {
        server.once('error', reject)
        server.listen(port, host, resolve)
      })
    }
  } catch (err) {
    sockets.close()
    throw err
  }
  const { port: boundPort } = server.address() as AddressInfo
  const origin = `http://${host.includes(':') ? `[${host}]` : host}:${boundPort}`

  return {
    port: boundPort,
    origin,
    createSignInAddress: () => `${origin}/?bootstrap=${codes.create()}`,
    onSignedIn: (listener) => void signInListeners.push(listener),
    clientCount: sockets.clientCount,
    close() {
      sockets.close()
      const closed = new Promise<void>((resolve) => server.close(() => resolve()))
      server.closeAllConnections()
      return closed
    },
  }
}

async function listenWhereLastTime(server: Server, db: BackendRoot['db'], host: string): Promise<void> {
  try {
    await listenForForward(server, ownPagesKey, storedForwardPorts(db), host)
  } catch (err) {
    // The system's own reason tells whoever started the server what to change.
    throw (err as Error).cause ?? err
  }
}

/** Refuses an unknown path. Pages may be newer than the server, and do without what it lacks. */
function refusePath(pathname: string): never {
  throw new CodedError('method_not_found', `This server does not offer ${pathname}.`, { kind: 'not-found' })
}
