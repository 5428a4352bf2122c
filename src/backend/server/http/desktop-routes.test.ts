/*
 * Runs a real test server and asks its desktop routes as a desktop would, with a token from
 * `issueDesktopToken` and an id in a header. The steps build on each other: open sockets first,
 * then listed sessions, and at last the succession of tokens, which ends the earlier ones.
 */
import { once } from 'node:events'
import { expect, test, vi } from 'vitest'
import type { DaemonUsage } from '#common/remote/cleanup-report.ts'
import { desktopIdHeader, serverPaths } from '#common/server/http.ts'
import type { SessionRecord } from '#common/session/record.ts'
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
  // Both windows use the same token, so only the desktop id tells them apart. `ask` speaks for
  // desk-a, whose own window is therefore missing below.
  const sockets = [await open('window-of-a', 'desk-a'), await open('window-of-b', 'desk-b')]
  expect(await (await ask(serverPaths.usage)).json()).toEqual({
    agentSessions: [],
    connectedClients: [{ id: 'window-of-b', label: '' }],
  })
  const session = { id: 's', label: '', adapterName: 'Codex', worktreePath: '/w', createdAt: '2026-01-01T00:00:00Z' }
  // One session for each case: a busy one has no resting mark, an idle one has it, and a
  // terminated one isn't listed.
  const sessions = (['running', 'idle', 'terminated'] as const).map((state) => ({ ...session, id: state, state }))
  const listed = vi.spyOn(root.agent, 'listSessions').mockReturnValue(sessions as SessionRecord[])
  const { agentSessions } = (await (await ask(serverPaths.usage)).json()) as DaemonUsage
  expect(agentSessions.map(({ id, isResting }) => [id, isResting])).toEqual([
    ['running', undefined],
    ['idle', true],
  ])
  listed.mockRestore()
  expect(await (await ask(serverPaths.restartCost)).json()).toEqual({ stops: [] })
  expect(await (await ask(serverPaths.drain, token, 'POST')).json()).toEqual({ outcome: 'drained', activeToolCalls: 0 })
  sockets.forEach((socket) => socket.terminate())

  expect((await ask(serverPaths.usage, signIn('client').token)).status).toBe(403)
  // A page with unsaved work may be older than its server.
  const next = issueDesktopToken(root.db)
  const status = async (bearer: string) => (await ask(serverPaths.usage, bearer)).status
  expect([await status(token), await status(next)]).toEqual([200, 200])
  // Issued as if 8 days ago, this one limits its predecessors to 7 days from then, which was
  // yesterday. Its own time is far longer, so it alone still works.
  const last = issueDesktopToken(root.db, Date.now() - 8 * 24 * 60 * 60_000)
  expect([await status(token), await status(next), await status(last)]).toEqual([401, 401, 200])
})
