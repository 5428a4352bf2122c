import assert from 'node:assert/strict'
import { referenceServer, serveGuardedMcp } from '#test/kit/mcp-servers.ts'
import { waitUntil } from '#test/kit/processes.ts'
import type { ScriptedModel } from './model.ts'
import type { startOrvaneWith } from './orvane.ts'

type Orvane = Awaited<ReturnType<typeof startOrvaneWith>>

/** The program takes a server that Orvane added, and leaves out the tools and the servers that are switched off. */
export async function switchMcpServers(orvane: Orvane, model: ScriptedModel, adapterId: string, cwd: string) {
  const { agent } = orvane.client
  const server = { adapterId, cwd, name: 'reference', scope: 'user' } as const
  await agent.addMcpServer({ ...server, definition: referenceServer })
  await agent.setMcpEnabled({ ...server, level: 'project', tool: 'get-sum', enabled: false })
  const { sessionId } = await agent.startSession({ adapterId, worktreePath: cwd })
  let turns = 0
  const offeredTools = async () => {
    const prompt = `Tools, turn ${++turns}`
    await agent.sendPrompt(sessionId, prompt)
    await orvane.waitForUpdate(sessionId, 'turn_complete', turns)
    const asked = model.requests.filter(({ body }) => JSON.stringify(body).includes(prompt))
    return JSON.stringify(asked.map(({ body }) => body.tools))
  }
  const within = { timeoutMs: 30_000 }
  let tools = ''
  await waitUntil(async () => /get.tiny.image/.test((tools = await offeredTools())), {
    what: () => `the added server among ${tools.match(/(?<="name":")\w+/g)?.join()}`,
    ...within,
  })
  assert(!/get.sum/.test(tools))
  await agent.setSessionMcpServer(sessionId, server.name, false)
  await waitUntil(async () => !/get.tiny.image/.test(await offeredTools()), { what: 'the server to go', ...within })
  await agent.stopSession(sessionId, { force: true })
  await agent.removeMcpServer(server)
  console.log('  takes an added MCP server, without what is switched off')
}

/** Signs in to a server as from another computer: the address that the browser ends on is pasted. */
export async function signInToMcpServer({ client: { agent } }: Orvane, adapterId: string) {
  await using guarded = await serveGuardedMcp()
  const server = { adapterId, cwd: null, name: 'guarded', scope: 'user' } as const
  await agent.addMcpServer({ ...server, definition: { transport: 'http', url: guarded.url, headers: {} } })
  const status = async () => (await agent.listMcpAuthStatus(server))?.guarded
  assert.equal(await status(), 'signed-out')
  let login = await agent.startMcpLogin(server)
  // A program that is slow to tell its address tells it to pages only. The next try has it in memory.
  for (let tries = 1; !login.url && tries < 5; tries++) login = await agent.startMcpLogin(server)
  assert(login.url, JSON.stringify(login))
  const { headers } = await fetch(login.url, { redirect: 'manual' })
  await agent.submitMcpLoginCallback(login.loginId, headers.get('location')!)
  await waitUntil(async () => (await status()) === 'signed-in', { what: 'the sign-in' })
  await agent.logoutMcpServer(server)
  assert.equal(await status(), 'signed-out')
  await agent.removeMcpServer(server)
  console.log('  signs in to an MCP server, and out again')
}
