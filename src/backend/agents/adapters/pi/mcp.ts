import { join } from 'node:path'
import type { McpAuthStatus } from '#common/agents/mcp-servers.ts'
import { parseJson, recordOf, recordsOf, textOf } from '#common/json/read.ts'
import { setEnabledMember } from '../mcp/enabled-member.ts'
import { createJsonMcpSupport, describeServer, type JsonMcpDefinition } from '../mcp/json-mcp-support.ts'
import type { McpSupport } from '../mcp/mcp-support.ts'
import { piAgentDir } from './home.ts'

const projectFile = (cwd: string) => join(cwd, '.pi', 'mcp.json')

const files: JsonMcpDefinition = {
  mode: 0o600,
  user: (env) => join(piAgentDir(env), 'mcp.json'),
  project: (cwd) => [projectFile(cwd)],
  projectAdd: projectFile,
  describe(server) {
    const description = describeServer(server)
    return description && { ...description, enabled: recordOf(server)?.enabled !== false }
  },
  row: () => ({ toggleable: true }),
  auth: { canLogout: true },
  canSignIn: (server) => textOf(recordOf(server)?.url) !== undefined,
}

const statusOfState = new Map<unknown, McpAuthStatus>([
  ['needs-auth', 'signed-out'],
  ['connected', 'signed-in'],
])

function parseStatuses(output: string): Record<string, McpAuthStatus> {
  const servers = recordsOf(recordOf(parseJson(output))?.servers)
  return Object.fromEntries(servers.map(({ name, state }) => [name, statusOfState.get(state) ?? 'unknown']))
}

export const mcp: McpSupport = {
  ...createJsonMcpSupport(files),
  transports: ['stdio', 'http'],
  setEnabled: setEnabledMember(files),
  auth: {
    status: { per: 'context', args: ['mcp', 'list', '--json'], parse: parseStatuses },
    loginArgs: (name) => ['mcp', 'login', name],
    logoutArgs: (name) => ['mcp', 'logout', name],
  },
}
