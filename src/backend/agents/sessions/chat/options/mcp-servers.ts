/*
 * Builds what goes along when a conversation is opened: the list of MCP servers and the `_meta`.
 * Both read the same session and ask the same question about suppression, so instructions for the
 * workspace tools are left out when their server is. The launch env is rebuilt for each request.
 * Whether artifacts are on has to be decided before the `_meta` is built, which reads the result
 * from the session.
 */
import type { McpServer } from '@agentclientprotocol/sdk/unstable'
import { scriptHostExecutable } from '#backend/agents/launch/script-host.ts'
import { entryFile } from '#backend/foundation/entries.ts'
import { workspaceServerName } from '#common/agents/tool-identity.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import { artifactsOptionId } from '../agent/capabilities-snapshot.ts'
import { mcpOverlayOf, rebuildLaunchEnv } from '../agent/agent-launch.ts'
import type { ChatSession } from '../state.ts'

/** The MCP servers that the agent is given, the workspace's own first. */
export function getMcpServers(session: ChatSession): McpServer[] {
  const { initializedAdapter: adapter, logger } = session
  const others = adapter.additionalMcpServers?.(session.worktreePath, rebuildLaunchEnv(session)) ?? []
  if (!session.mcpServer) return others
  const suppression = suppressionOf(session)
  if (!suppression) return [workspaceMcpServer(session), ...others]
  const { managedMcpPath } = suppression
  logger.info('mcp-disabled: managed MCP config present', { adapterId: adapter.id, managedMcpPath })
  return others
}

const suppressionOf = (session: ChatSession) =>
  session.services.launchMcp.suppression(session.initializedAdapter, rebuildLaunchEnv(session))

function workspaceMcpServer(session: ChatSession): McpServer {
  const { mcpPort: port, mcpToken, readsMcpToken, mcpRevision, agentMcpCapabilities, orbiterBinding, logger } = session
  const name = workspaceServerName
  const url = `http://127.0.0.1:${port}/mcp`
  // Another revision makes the agent ask for the tools anew.
  const revision = mcpRevision > 0 ? String(mcpRevision) : undefined
  // An agent that takes MCP over HTTP gets the url itself; another one gets a program to start,
  // which finds the url and the token in its env. With `readsMcpToken` the header holds the
  // literal text ${MCP_TOKEN}, which stands in plain quotes and so isn't filled in here.
  if (agentMcpCapabilities.http) {
    logger.info('mcp-transport', { transport: 'http', port })
    // Everybody on the machine can read a command line.
    const headers = [{ name: 'Authorization', value: `Bearer ${readsMcpToken ? '${MCP_TOKEN}' : mcpToken}` }]
    if (revision) headers.push({ name: 'X-Orvane-Mcp-Revision', value: revision })
    return { type: 'http', name, url, headers }
  }
  const proxyPath = entryFile('mcp-proxy')
  const { command, args } = orbiterBinding?.mcpProxy ?? { command: scriptHostExecutable(), args: [proxyPath] }
  logger.info('mcp-transport', { transport: 'stdio-proxy', port, proxyPath: args[0] ?? command })
  const env = [
    { name: 'MCP_URL', value: url },
    { name: 'MCP_TOKEN', value: mcpToken },
  ]
  if (revision) env.push({ name: 'ORVANE_MCP_REVISION', value: revision })
  return { name, command, args: [...args], env }
}

/** The `_meta` of every request that opens a conversation. */
export function getSessionMeta(session: ChatSession, extraText?: string): Record<string, unknown> {
  const { initializedAdapter: adapter, services, artifactsOn, artifactsEnv, mcpServer } = session
  const meta = adapter.acpSessionMeta?.({
    settings: mcpOverlayOf(session, rebuildLaunchEnv(session)).settings,
    ...(artifactsOn && { env: { ...artifactsEnv } }),
    orgModeCap: services.organisation.modeCap(),
  })
  const needsInstructions = mcpServer && !adapter.instructionsReachModel && !suppressionOf(session)
  // Missing parts drop out before the join, so two parts are separated by a blank line, and with
  // neither of them `systemPrompt` isn't sent at all.
  const append = [needsInstructions && mcpServer.systemPrompt, extraText].filter(Boolean).join('\n\n')
  return { ...meta, ...(append && { systemPrompt: { append } }) }
}

/** Sets whether the agent may publish artifacts. This is decided once, when it starts. */
export function decideArtifacts(
  session: ChatSession,
  { configOverrides, launchConfigOverrides }: LaunchOverrides,
): void {
  // The launch pick goes first, and a false there holds against a true in `configOverrides`, since
  // `??` passes over null and undefined alone. The text 'true' doesn't switch artifacts on.
  session.artifactsOn = (launchConfigOverrides?.[artifactsOptionId] ?? configOverrides?.[artifactsOptionId]) === true
}
