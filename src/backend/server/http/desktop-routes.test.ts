import { once } from 'node:events'
import { expect, test } from 'vitest'
import { desktopIdHeader, serverPaths } from '#common/server/http.ts'
import { WebSocket } from 'ws'
import { startTestServer } from '../testing/test-backend.ts'
import { issueDesktopToken } from './desktop-routes.ts'

test('a desktop learns who else uses the server, and its token is no device and ends a week after the next', async () => {
  const { root, server, signIn } = await startTestServer()
  const token = issueDesktopToken(root.db)
  const ask = (path: string, bearer = token, method = 'GET') =>
    fetch(server.origin + path, { method, headers: { Authorization: `Bearer ${bearer}`, [desktopIdHeader]: 'desk-a' } })
  const open = async (clientId: string, desktopId: string) => {
    const address = `${server.origin.replace('http', 'ws')}/ws?token=${token}&client=${clientId}`
    const socket = new WebSocket(address, { headers: { [desktopIdHeader]: desktopId } })
    await once(socket, 'open')
    return socket
  }
  const sockets = [await open('window-of-a', 'desk-a'), await open('window-of-b', 'desk-b')]
  expect(await (await ask(serverPaths.usage)).json()).toEqual({
    agentSessions: [],
    connectedClients: [{ id: 'window-of-b', label: '' }],
  })
  expect(await (await ask(serverPaths.restartCost)).json()).toEqual({ stops: [] })
  expect(await (await ask(serverPaths.drain, token, 'POST')).json()).toEqual({ outcome: 'drained', activeToolCalls: 0 })
  sockets.forEach((socket) => socket.terminate())

  expect((await ask(serverPaths.usage, signIn('client').token)).status).toBe(403)
  // A page with unsaved work may be older than its server.
  const next = issueDesktopToken(root.db)
  const status = async (bearer: string) => (await ask(serverPaths.usage, bearer)).status
  expect([await status(token), await status(next)]).toEqual([200, 200])
  const last = issueDesktopToken(root.db, Date.now() - 8 * 24 * 60 * 60_000)
  expect([await status(token), await status(next), await status(last)]).toEqual([401, 401, 200])
})
