/*
 * Tests how an agent gets the workspace's MCP server: over HTTP, through a program that speaks
 * over pipes, or not at all when managed settings forbid it. A real listener on this machine
 * stands behind the session, while a scripted agent records the requests it gets, so the tests
 * check both the openings that were sent and a call that arrives. The first test also changes the
 * servers between two turns and follows the order of the requests.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import type { IncomingHttpHeaders } from 'node:http'
import type { McpServerHttp, McpServerStdio } from '@agentclientprotocol/sdk/unstable'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { createMcpListener } from '#backend/server/mcp/mcp-listener.ts'
import { promptOf } from '#test/kit/scripted-agent.ts'
import type { WorkspaceMcp } from '../session-services.ts'
import { openBackEnd, settled, type Road } from '../testing/test-session.ts'

/** Serves the workspace tools as far as agents reach them, and remembers who asked. */
function serveWorkspaceTools() {
  const listener = createMcpListener()
  onTestFinished(() => listener.close())
  const asked: IncomingHttpHeaders[] = []
  const workspaceMcp: WorkspaceMcp = {
    async open(_session, token) {
      const served = await listener.open(token, (request, response) => {
        asked.push(request.headers)
        // One fixed answer is enough here, because the request that the pipe test writes also has
        // the id 1.
        response.writeHead(200, { 'content-type': 'application/json' }).end('{"jsonrpc":"2.0","id":1,"result":{}}')
      })
      return { ...served, systemPrompt: 'Use the tools.' }
    },
    callerId: (id) => id,
    isParkedForDrain: () => false,
    resumeAfterDrain: async () => {},
  }
  return { asked, workspaceMcp }
}

const own = { type: 'http' as const, name: 'own', url: 'http://127.0.0.1:1/', headers: [] }
const adapter: Partial<AgentAdapter> = {
  additionalMcpServers: () => [own],
  acpSessionMeta: (launch) => ({ launch }),
  mcp: { list: async () => [], overlay: ({ serversOff }) => ({ settings: { env: { OFF: serversOff.join() } } }) },
}

/**
 * The two kinds of server are intersected, so that a test can read `headers` or `env` without
 * first telling the kinds apart.
 */
type Opening = { mcpServers: (McpServerHttp & McpServerStdio)[]; _meta: Record<string, unknown> }

test.each<Road>(['child', 'Orbiter'])(
  'an agent in its %s gets the workspace tools first, and again with a new revision',
  async (road) => {
    const { workspaceMcp } = serveWorkspaceTools()
    const { start, agent, lines } = openBackEnd({ road, adapter })
    const session = await start({ services: { workspaceMcp }, overrides: { mcpServers: { far: false } } })
    const opened = agent.received('session/new')[0]!.params as Opening
    const authorization = { name: 'Authorization', value: `Bearer ${session.mcpToken}` }
    expect(opened.mcpServers).toEqual([
      { type: 'http', name: 'orvane', url: `http://127.0.0.1:${session.mcpPort}/mcp`, headers: [authorization] },
      own,
    ])
    expect(opened._meta).toEqual({
      launch: { settings: { env: { OFF: 'far' } }, orgModeCap: null },
      systemPrompt: { append: 'Use the tools.' },
    })
    expect(lines.some((line) => JSON.stringify(line).includes(session.mcpToken))).toBe(false)

    const fallback = vi.fn<() => void>()
    // Nothing was said yet, so there is no conversation to go on with.
    expect(session.reapplyMcp(fallback)).toBe(false)
    // The first prompt takes the session out of 'initialized', and its 200 ms keep the turn
    // running while the mode, the switches and the servers change. The resume therefore has to
    // wait for the turn's end.
    session.sendPrompt(promptOf({ do: 'wait', ms: 200 }))
    await settled(session, 'running')
    await session.setMode('code')
    session.setMcpSwitches({})
    // The second call finds `mcpReapplyQueued` set and returns true without queueing again, which
    // is why a single resume with revision 1 is expected below.
    expect([session.reapplyMcp(fallback), session.reapplyMcp(fallback)]).toEqual([true, true])
    session.sendPrompt('say after')
    await vi.waitFor(() => expect(agent.received('session/prompt')).toHaveLength(2))
    await settled(session, 'unread')

    const resumed = agent.received('session/resume').map(({ params }) => params as Opening)
    expect(resumed).toHaveLength(1)
    expect(resumed[0]!.mcpServers[0]!.headers).toEqual([authorization, { name: 'X-Orvane-Mcp-Revision', value: '1' }])
    expect(resumed[0]!._meta).toMatchObject({ launch: { settings: { env: { OFF: '' } } } })
    const order = agent
      .log()
      .flatMap(({ text }) => /"method":"session\/(resume|prompt|set_mode)"/.exec(text)?.[1] ?? [])
    // The agent comes back in the mode that was picked, and before it gets the next prompt.
    expect(order).toEqual(['prompt', 'set_mode', 'resume', 'set_mode', 'prompt'])
    expect(fallback).not.toHaveBeenCalled()
  },
)

test('an agent that speaks MCP over pipes alone gets a program that reaches the tools', async () => {
  const { asked, workspaceMcp } = serveWorkspaceTools()
  // Without an HTTP capability the session hands out the proxy's command and env in place of a
  // url.
  const { start, agent } = openBackEnd({ script: { initialize: { agentCapabilities: {} } } })
  await start({ services: { workspaceMcp } })
  const [server] = (agent.received('session/new')[0]!.params as Opening).mcpServers
  const env = Object.fromEntries(server!.env.map(({ name, value }) => [name, value]))
  // The env is given whole, with PATH beside what the session set, so the program has to find the
  // tools through those values alone.
  const program = spawn(server!.command, server!.args, { env: { PATH: process.env.PATH, ...env } })
  onTestFinished(() => void program.kill('SIGKILL'))
  program.stdin.write('{"jsonrpc":"2.0","id":1,"method":"initialize","params":{}}\n')
  // Waiting for the program's output gives its request time to reach the listener, so that
  // `asked[0]` is there to be checked.
  await once(program.stdout, 'data')
  expect(asked[0]).toMatchObject({ authorization: `Bearer ${env.MCP_TOKEN}` })
  expect(env).not.toHaveProperty('ORVANE_MCP_REVISION')
})

test('managed settings of the agent keep the workspace tools away from it', async () => {
  const { workspaceMcp } = serveWorkspaceTools()
  const { start, agent, lines } = openBackEnd({
    adapter: { ...adapter, mcp: { list: async () => [], managedConfigPath: () => '/etc/managed.json' } },
  })
  await start({ services: { workspaceMcp } })
  // The adapter's own server is still handed over; the suppression takes out the workspace's
  // alone.
  expect(agent.received('session/new')[0]!.params).toMatchObject({ mcpServers: [own], _meta: {} })
  expect(lines).toContainEqual(expect.objectContaining({ message: 'mcp-disabled: managed MCP config present' }))
})
