import { onTestFinished, vi } from 'vitest'
import type { ConnectionRole } from '#common/server/access.ts'
import { writeSocketQuery, type SocketParameters } from '#common/server/socket.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openScratchBackend } from '#test/kit/backend.ts'
import { temporaryFolder, writeFiles, type Files } from '#test/kit/folders.ts'
import { endProcessesNaming } from '#test/kit/processes.ts'
import { WebSocket } from 'ws'
import type { BackendRoot } from '../backend-root.ts'
import { startBackendServer } from '../http/http-server.ts'
import { issueRemoteSessionToken } from '../http/remote-session-token.ts'

interface TestBackendOptions {
  /**
   * Whether the back end also does what it does by itself a few seconds after its start, such as looking for agents.
   */
  settles?: boolean
}

/** Opens a complete back end on a folder of its own. It ends with the test. */
export function openTestBackend({ settles = true }: TestBackendOptions = {}) {
  const folder = temporaryFolder()
  // Neither the start-up files nor the settings of whoever runs the tests.
  vi.stubEnv('HOME', folder.path)
  // The back end adds what the person's shell says. Later tests in this process have to find the same git as before.
  vi.stubEnv('PATH', process.env.PATH)
  const { logger, lines } = createRecordingLogger()
  const root = openScratchBackend(folder.path, logger, { settles })
  onTestFinished(async () => {
    await root.shutdown({ endSessions: true })
    endProcessesNaming(folder.path)
    folder.remove()
    vi.unstubAllEnvs()
  })
  return { root, lines, folder: folder.path }
}

export interface ServedPage {
  /** Sends a request. A text body is sent as it is, anything else as JSON. */
  request(path: string, init?: { method?: string; body?: unknown; headers?: Record<string, string> }): Promise<Response>
  openSocket(parameters?: Partial<SocketParameters>): WebSocket
  sessionId: string
  token: string
}

/** Opens a back end with its server, whose built pages are these files. */
export async function startTestServer(
  pages: Files = {},
  services: Partial<BackendRoot> = {},
  options?: TestBackendOptions,
) {
  const { root: built, lines, folder } = openTestBackend(options)
  const root = { ...built, ...services }
  const pagesFolder = `${folder}/pages`
  writeFiles(pagesFolder, { 'index.html': '<html><head></head>first page</html>', ...pages })
  const version = { version: '1.0.0', buildId: 'build-1' }
  const server = await startBackendServer({ root, pagesFolder, port: 0, version })
  onTestFinished(() => server.close())
  return { root, lines, folder, server, signIn: (role: ConnectionRole = 'owner') => signIn(root, server.origin, role) }
}

function signIn(root: BackendRoot, origin: string, role: ConnectionRole): ServedPage {
  const { token, sessionId } = issueRemoteSessionToken(root.db, { role })
  return {
    token,
    sessionId,
    request: (path, { method, body, headers } = {}) =>
      fetch(origin + path, {
        method: method ?? (body === undefined ? 'GET' : 'POST'),
        headers: { Authorization: `Bearer ${token}`, ...headers },
        body: body === undefined || typeof body === 'string' ? body : JSON.stringify(body),
      }),
    openSocket(parameters) {
      const query = writeSocketQuery({
        token,
        clientId: 'test-page',
        deliveryGeneration: 1,
        countsEvents: true,
        scopesSessionStreams: false,
        offersViewRequests: false,
        legacyOutputScoped: false,
        ...parameters,
      })
      const socket = new WebSocket(`${origin.replace('http', 'ws')}/ws?${query}`)
      onTestFinished(() => socket.terminate())
      return socket
    },
  }
}
