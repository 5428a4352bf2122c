/*
 * Turns a server's settings into a transport, lists the server's tools through it page by page,
 * and closes both ends again. Connecting and listing share one deadline, which they race against.
 * Whatever is thrown on the way, bad settings included, becomes a result with an error text, for
 * which the values in the settings are handed over to be blanked.
 */
import { UnauthorizedError } from '@modelcontextprotocol/sdk/client/auth.js'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { SSEClientTransport } from '@modelcontextprotocol/sdk/client/sse.js'
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import type { McpServerSpec } from '#common/agents/mcp-servers.ts'
import { recordOf } from '#common/json/read.ts'
import type { Environment } from '#backend/agents/adapters/agent-adapter.ts'
import { describeFailure } from './failures.ts'

export type ProbeResult =
  | { probed: true; tools: { name: string; description: string | null }[] }
  | { probed: false; error: string; needsAuth?: true }

const probeTimeoutMs = 20_000

/** Connects to a server as a client, asks for its tools, and leaves nothing running. Never fails. */
export async function probeTools(spec: McpServerSpec, where: { cwd: string; env: Environment }): Promise<ProbeResult> {
  const client = new Client({ name: 'orvane-mcp-inspector', version: '1.0.0' })
  let transport: Transport | undefined
  // The client's own limits don't cover a transport that never opens.
  const overdue = Promise.withResolvers<never>()
  // The 20 seconds cover the connection and all pages together, not each request.
  const timer = setTimeout(() => overdue.reject(new Error('The server did not answer in time.')), probeTimeoutMs)
  try {
    transport = transportOf(spec, where)
    return { probed: true, tools: await Promise.race([listTools(client, transport), overdue.promise]) }
  } catch (err) {
    // A 401 can also arrive as an error whose `code` is the HTTP status, so the class alone
    // doesn't tell. Spreading `false` adds nothing, so `needsAuth` is either true or absent.
    const needsAuth = err instanceof UnauthorizedError || recordOf(err)?.code === 401
    return { probed: false, error: describeFailure(err, secretsOf(spec)), ...(needsAuth && { needsAuth }) }
  } finally {
    // When `transportOf` has thrown, nobody listens to `overdue`, and a late rejection would go
    // unhandled.
    clearTimeout(timer)
    // The transport is closed as well, since the client knows it only once `connect` has begun. A
    // close that fails is swallowed and can't replace the result.
    await Promise.allSettled([client.close(), transport?.close()])
  }
}

async function listTools(client: Client, transport: Transport) {
  await client.connect(transport)
  const tools: { name: string; description: string | null }[] = []
  // A server that doesn't announce tools may reject the request, so it counts as probed, with an
  // empty list.
  if (!client.getServerCapabilities()?.tools) return tools
  let cursor: string | undefined
  do {
    const page = await client.listTools({ cursor })
    tools.push(...page.tools.map(({ name, description }) => ({ name, description: description ?? null })))
    // Pages of 50, 50 and 7 tools end up as one list of 57: the last one carries no cursor, which
    // ends the loop.
    cursor = page.nextCursor
  } while (cursor)
  return tools
}

function transportOf(spec: McpServerSpec, { cwd, env }: { cwd: string; env: Environment }): Transport {
  if (spec.transport === 'stdio') {
    const { command, args } = spec
    if (!command) throw new Error('stdio server has no command')
    // The server's own variables come last and win over the agent's of the same name.
    return new StdioClientTransport({ command, args, cwd, env: { ...env, ...spec.env }, stderr: 'ignore' })
  }
  if (!spec.url) throw new Error('remote server has no url')
  // Any transport other than `stdio` and `sse` is spoken to over streamable HTTP.
  const Remote = spec.transport === 'sse' ? SSEClientTransport : StreamableHTTPClientTransport
  return new Remote(new URL(spec.url), { requestInit: { headers: spec.headers } })
}

/**
 * The secrets in a server's settings. Servers repeat what they were sent when they refuse it, so these are blanked in
 * their messages.
 */
function secretsOf(spec: McpServerSpec): string[] {
  if (spec.transport === 'stdio') return Object.values(spec.env)
  // "Bearer abc" yields both "Bearer abc" and "abc", as a server may repeat the token without its
  // scheme.
  const headers = Object.values(spec.headers).flatMap((value) => [value, value.split(' ').at(-1)!])
  // `URL.parse` answers null for a malformed address where `new URL` throws. This runs while a
  // failure is being handled, so a throw here would escape `probeTools`.
  return [...headers, ...(URL.parse(spec.url)?.searchParams.values() ?? [])]
}
