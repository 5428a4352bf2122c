/*
 * Compares a `task_get` call to the back end's MCP server with the same call to a server that does
 * nothing but return a stored answer. Both are reached over HTTP on the loopback address by the
 * same kind of client. The stored answer is taken from the real server first, so the two sides
 * send the same content and the difference is the work behind it.
 */
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js'
import { CallToolRequestSchema, type CallToolResult } from '@modelcontextprotocol/sdk/types.js'
import { connectMcpClient } from '../kit/mcp-client.ts'
import { temporaryFolder } from '../kit/folders.ts'
import type { Bench } from './bench.ts'
import { inTurns, openProfile } from './many-tasks.ts'

const calls = 1500

/** Agents call `task_get` more than any other tool. What Orvane adds must not outweigh the protocol. */
const bench: Bench = async () => {
  using repository = temporaryFolder()
  await using profile = openProfile(2000, repository.path)
  const { db, workspaceMcp } = profile.root
  const now = new Date().toISOString()
  const session = { id: 'session-7', adapterId: 'test', repoId: profile.repoId, worktreeId: 'a-7' }
  // Ties the session to `task-7` before the MCP server is opened for it.
  db.saveSessionMetadata({ ...session, taskId: 'task-7', label: 'At work', createdAt: now, lastActiveAt: now })
  const token = randomUUID()
  const connect = (port: number) =>
    connectMcpClient({
      type: 'http',
      name: 'orvane',
      url: `http://127.0.0.1:${port}/mcp`,
      headers: [{ name: 'Authorization', value: `Bearer ${token}` }],
    })

  const ours = await connect((await workspaceMcp.open(session, token)).port)
  const answer = (await ours.callTool({ name: 'task_get' })) as CallToolResult
  // A failed tool call can come back as a result with `isError` instead of a rejection. Without
  // this check, the bare server would go on to repeat an error.
  if (answer.isError) throw new Error(JSON.stringify(answer))

  const bare = new Server({ name: 'bare', version: '0' }, { capabilities: { tools: {} } })
  bare.setRequestHandler(CallToolRequestSchema, () => answer)
  const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: randomUUID })
  await bare.connect(transport)
  const http = createServer((request, response) => void transport.handleRequest(request, response))
  // Port 0 lets the system choose, so the address can be read only once the server listens.
  await once(http.listen(0, '127.0.0.1'), 'listening')
  const yardstick = await connect((http.address() as AddressInfo).port)

  const times = await inTurns(calls, {
    ours: () => ours.callTool({ name: 'task_get' }),
    yardstick: () => yardstick.callTool({ name: 'task_get' }),
  })
  await Promise.all([ours.close(), yardstick.close(), bare.close()])
  // Drops connections that are still open, which could otherwise keep the server from closing.
  http.closeAllConnections()
  http.close()
  const what = 'task_get over HTTP among 2,000 tasks, against a bare MCP server'
  return [{ what, ...times, unit: 'ms', wanted: { atMost: 2 } }]
}

export default bench
