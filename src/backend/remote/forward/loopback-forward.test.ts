import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { connect, type AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test, vi } from 'vitest'
import { WebSocket, WebSocketServer } from 'ws'
import { desktopIdHeader } from '#common/server/http.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import type { UiMode } from '../connection-resolver.ts'
import { trackForwardBytes } from './forward-bytes.ts'
import { createLoopbackForwards } from './loopback-forward.ts'
import { probeRemoteVersion } from './upstream.ts'

type Handle = (request: IncomingMessage, response: ServerResponse) => unknown

/** A server at the end of a tunnel. It tells its name, and what it was sent. */
async function startDaemon(name: string, handle?: Handle) {
  const server = createServer(async (request, response) => {
    if (handle?.(request, response)) return
    const { method, url, headers } = request
    const body = await text(request)
    response.end(JSON.stringify({ name, method, url, body, host: headers.host, desktop: headers[desktopIdHeader] }))
  })
  const sockets = new WebSocketServer({ server })
  sockets.on('connection', (socket, { headers }) =>
    socket.on('message', (message: Buffer) =>
      socket.send(`${name} ${String(headers[desktopIdHeader])} ${message.toString()}`),
    ),
  )
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const close = () => {
    sockets.clients.forEach((socket) => socket.terminate())
    server.closeAllConnections()
    server.close()
  }
  onTestFinished(close)
  return { port: (server.address() as AddressInfo).port, close }
}

function openForwards(options: { mode?: UiMode; known?: Record<string, number>; lingerMs?: number } = {}) {
  const { logger, lines } = createRecordingLogger()
  const state = { mode: options.mode ?? 'desktop', known: options.known ?? {}, documents: [] as string[] }
  const forwards = createLoopbackForwards({
    settings: {
      mode: () => state.mode,
      serveDesktopPage: async (path, _request, response) => void response.end(`desktop ${path}`),
      desktopId: 'desk',
      onSocketLost: () => void state.documents.push('socket lost'),
      onRecord: ({ source, reason }) => void state.documents.push(`${source} ${reason}`),
    },
    ports: { read: () => state.known, write: (ports) => (state.known = { ...ports }) },
    bytes: trackForwardBytes(logger),
    lingerMs: options.lingerMs ?? 60_000,
  })
  onTestFinished(() => forwards.dispose())
  return { ...forwards, state, lines }
}

test('a window speaks with the server through one address, whatever tunnel leads there', async () => {
  const forwards = openForwards()
  const [first, second] = [await startDaemon('first'), await startDaemon('second')]
  const { localPort, mode } = await forwards.acquireLoopbackForward('host', first.port)
  expect(mode).toBe('desktop')
  const origin = `http://127.0.0.1:${localPort}`
  const ask = async (path: string, init?: RequestInit) => (await fetch(origin + path, init)).json()

  const body = 'x'.repeat(500_000)
  const sent = { method: 'POST', body, headers: { [desktopIdHeader]: 'somebody else' } }
  const common = { host: `127.0.0.1:${localPort}`, desktop: 'desk' }
  expect(await ask('/api/settings?x=1', sent)).toEqual({
    name: 'first',
    method: 'POST',
    url: '/api/settings?x=1',
    body,
    ...common,
  })
  expect(await (await fetch(`${origin}/some/page`)).text()).toBe('desktop /some/page')
  forwards.state.mode = 'host'
  const page = await fetch(`${origin}/some/page`)
  expect([page.headers.get('cache-control'), await page.json()]).toMatchObject(['no-store', { name: 'first' }])

  const socket = new WebSocket(`ws://127.0.0.1:${localPort}/ws?token=t`)
  await once(socket, 'open')
  socket.send('hi')
  expect(String((await once(socket, 'message'))[0])).toBe('first desk hi')

  first.close()
  forwards.retargetForward('host', first.port, second.port)
  await once(socket, 'close')
  expect(await ask('/api/settings')).toMatchObject({ name: 'second' })
  forwards.retargetForward('host', first.port, undefined)
  expect(await ask('/api/settings')).toMatchObject({ name: 'second' })
  forwards.retargetForward('host', second.port, undefined)
  await expect(ask('/api/settings')).rejects.toThrow('fetch failed')
  // While the host is away, a window that loads anew gets this desktop's page, which says so.
  for (const path of ['/', '/page.js']) expect(await (await fetch(origin + path)).text()).toBe(`desktop ${path}`)
  expect(forwards.state.documents).toEqual(['socket lost', 'desktop unreachable'])
  expect(JSON.stringify(forwards.lines)).toContain('delivery forward')
})

test('a request whose kept connection has ended is sent again, unless it could count twice', async () => {
  const forwards = openForwards()
  const seen = new Set<unknown>()
  const daemon = await startDaemon('daemon', ({ socket }) => {
    if (!seen.has(socket)) return void seen.add(socket)
    socket.destroy()
    return true
  })
  const { localPort } = await forwards.acquireLoopbackForward('host', daemon.port)
  const ask = (init?: RequestInit) => fetch(`http://127.0.0.1:${localPort}/api/settings`, init)
  for (const _time of [1, 2, 3]) expect(await (await ask()).json()).toMatchObject({ name: 'daemon' })
  await expect(ask({ method: 'POST', body: 'once' })).rejects.toThrow('fetch failed')
})

test('a machine keeps its port, also in the next run, and no other gets it', async () => {
  const daemon = await startDaemon('daemon')
  const forwards = openForwards({ lingerMs: 20 })
  const [lease, same] = await Promise.all([
    forwards.acquireLoopbackForward('a', daemon.port),
    forwards.acquireLoopbackForward('a', daemon.port),
  ])
  expect(same.localPort).toBe(lease.localPort)
  await Promise.all([lease.release(), lease.release()])
  expect(forwards.find('a')).toBeDefined()
  await same.release()
  await vi.waitFor(() => expect(forwards.find('a')).toBeUndefined())
  expect((await forwards.acquireLoopbackForward('a', daemon.port)).localPort).toBe(lease.localPort)
  await forwards.dispose()

  const next = openForwards({ known: forwards.state.known })
  const other = await next.acquireLoopbackForward('b', daemon.port)
  expect(other.localPort).not.toBe(lease.localPort)
  expect((await next.acquireLoopbackForward('a', daemon.port)).localPort).toBe(lease.localPort)
})

test('a machine returns to its port once another program has left that', async () => {
  const [daemon, stranger] = [await startDaemon('daemon'), await startDaemon('another program')]
  let known: Record<string, number> = { a: stranger.port }
  const open = async () => {
    const forwards = openForwards({ known })
    const { localPort } = await forwards.acquireLoopbackForward('a', daemon.port)
    await forwards.dispose()
    known = forwards.state.known
    return localPort
  }
  const spare = await open()
  expect(spare).not.toBe(stranger.port)
  expect(await open()).toBe(spare)
  stranger.close()
  expect(await open()).toBe(stranger.port)
})

test('the version of a server is read, or why not', async () => {
  const answers: Record<string, Handle> = {
    version: (_, response) => response.end('{"version":"1.2.0"}'),
    missing: (_, response) => response.writeHead(404).end(),
    endless: (_, response) => response.end('x'.repeat(100_000)),
  }
  const probe = (port: number) =>
    probeRemoteVersion({ port, dial: (to) => connect({ port: to, host: '127.0.0.1' }) }, 30_000)
  const verdicts = Object.entries(answers).map(async ([name, handle]) => probe((await startDaemon(name, handle)).port))
  expect(await Promise.all(verdicts)).toEqual([{ version: '1.2.0' }, 'unknown', 'unknown'])
  const gone = await startDaemon('gone')
  gone.close()
  expect(await probe(gone.port)).toBe('unreachable')
})
