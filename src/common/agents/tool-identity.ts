import { isRecord, recordOf, textOf } from '#common/json/read.ts'

/** The name under which agents know the workspace tools. */
export const workspaceServerName = 'orvane'

export interface McpTool {
  server: string
  tool: string
}

/** `negative`: the tool is known and is none of an MCP server. */
export type ToolIdentity = { kind: 'absent' } | { kind: 'negative' } | { kind: 'match'; identity: McpTool }

const absent: ToolIdentity = { kind: 'absent' }

/** Which MCP tool a tool call runs, by whatever its agent says of it. */
export function toolIdentityOf(toolCall: unknown): ToolIdentity {
  if (!isRecord(toolCall)) return absent
  const meta = recordOf(toolCall._meta)
  const isMcpCall = meta?.is_mcp_tool_call === true
  for (const name of [toolCall.name, recordOf(meta?.claudeCode)?.toolName]) {
    const identity = textOf(name) && readToolName(name as string)
    if (identity) return { kind: 'match', identity }
    // Some agents name an MCP tool without its server, and mark the call instead.
    if (textOf(name) && !isMcpCall) return { kind: 'negative' }
  }
  const { rawInput, title } = toolCall
  const identity = (isMcpCall && (readServerAndTool(rawInput) ?? readToolTitle(title))) || readToolReference(rawInput)
  return identity ? { kind: 'match', identity } : absent
}

function readToolName(name: string): McpTool | undefined {
  const [, server, tool] = /^mcp__(.+?)__(.+)$/.exec(name) ?? []
  return server && tool ? { server, tool } : undefined
}

function readServerAndTool(input: unknown): McpTool | undefined {
  const { server, tool } = recordOf(input) ?? {}
  return typeof server === 'string' && typeof tool === 'string' ? { server, tool } : undefined
}

/** "Tool: server/tool", "server.tool" or "tool (server MCP Server)". */
function readToolTitle(title: unknown): McpTool | undefined {
  if (typeof title !== 'string') return undefined
  const { server, tool } =
    /^(?:tool: )?(?<server>[\w-]+)[./](?<tool>[\w.-]+)$/i.exec(title.trim())?.groups ??
    /^(?<tool>[\w.-]+) \((?<server>.+) MCP Server\)/i.exec(title.trim())?.groups ??
    {}
  return server && tool ? { server, tool } : readToolName(title.trim())
}

/** An input that names the tool to run and, beside it, what it is given. */
function readToolReference(input: unknown): McpTool | undefined {
  const reference = recordOf(input)
  const server =
    textOf(reference?.serverName) ?? textOf(reference?.server_name) ?? textOf(reference?.providerIdentifier)
  const tool = textOf(reference?.toolName) ?? textOf(reference?.tool_name)
  return server && tool ? { server, tool } : undefined
}
