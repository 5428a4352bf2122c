/*
 * Describes Pi's MCP files to the shared JSON support and adds sign-in through Pi's own commands.
 * The same definition serves reading, adding and switching servers on or off, so all of these work
 * on the same files.
 */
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
    // Only an explicit `enabled: false` switches a server off; a missing member counts as on.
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

function parseStatus(output: string, name: string): McpAuthStatus {
  // Takes the first block from a line that is just `{` to the next line that starts with `}`,
  // which skips text around the JSON. It relies on indented output: JSON on a single line does not
  // match, and the status is then `unknown`.
  const servers = recordsOf(recordOf(parseJson(/^\{$[^]*?^\}/m.exec(output)?.[0] ?? ''))?.servers)
  return statusOfState.get(servers.find((server) => server.name === name)?.state) ?? 'unknown'
}

export const mcp: McpSupport = {
  ...createJsonMcpSupport(files),
  transports: ['stdio', 'http'],
  setEnabled: setEnabledMember(files),
  auth: {
    // The list ends as a failure when any server is signed out, which only a read for one server may.
    status: { per: 'server', args: () => ['mcp', 'list', '--json'], parse: parseStatus },
    loginArgs: (name) => ['mcp', 'login', name],
    logoutArgs: (name) => ['mcp', 'logout', name],
  },
}
