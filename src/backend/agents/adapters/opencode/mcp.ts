/*
 * Manages the MCP servers that OpenCode keeps under `mcp` in its config files. `files` says where
 * these lie and translates entries in both directions, and the shared JSON support works from it.
 * Sign-in is left to OpenCode's own commands, whose printed list is parsed here. For a single
 * launch, `overlay` switches servers and tools through the environment, without writing to the
 * files.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { stripVTControlCharacters } from 'node:util'
import type { McpAuthStatus, McpServerSpec } from '#common/agents/mcp-servers.ts'
import { isRecord, recordOf } from '#common/json/read.ts'
import { setEnabledMember } from '../mcp/enabled-member.ts'
import { createJsonMcpSupport, describeServer, type JsonMcpDefinition } from '../mcp/json-mcp-support.ts'
import type { McpSupport } from '../mcp/mcp-support.ts'
import { configDir } from './home.ts'
import { launchConfigEnv } from './launch-config.ts'

const filesIn = (folder: string) => [join(folder, 'opencode.jsonc'), join(folder, 'opencode.json')]
/**
 * An existing `opencode.jsonc` wins over `opencode.json`; the latter is the name for a new file.
 */
const fileIn = (folder: string) => filesIn(folder).find(existsSync) ?? join(folder, 'opencode.json')

const files: JsonMcpDefinition = {
  key: 'mcp',
  mode: 0o600,
  jsonc: true,
  user: (env) => fileIn(configDir(env)),
  project: (cwd) => [...filesIn(join(cwd, '.opencode')), ...filesIn(cwd)],
  projectAdd: fileIn,
  describe(server) {
    if (!isRecord(server)) return undefined
    // OpenCode keeps program and arguments in one list: `['npx', '-y', 'docs']` gives the command
    // `npx` and the arguments `-y` and `docs`. `encode` joins them again.
    const [command, ...args]: unknown[] = Array.isArray(server.command) ? server.command : []
    const { url, headers, environment: env } = server
    return { ...describeServer({ command, args, env, url, headers }), enabled: server.enabled !== false }
  },
  encode: (server: McpServerSpec) =>
    server.transport === 'stdio'
      ? { type: 'local', command: [server.command, ...server.args], environment: server.env }
      : { type: 'remote', url: server.url, headers: server.headers },
  row: () => ({ toggleable: true }),
  auth: { canLogout: true },
  // Sign-in counts as possible unless `oauth` is exactly `false`; leaving it out is not a refusal.
  canSignIn: (server) => recordOf(server)?.type === 'remote' && recordOf(server)?.oauth !== false,
}

function parseStatuses(output: string): Record<string, McpAuthStatus> {
  // Colour codes are stripped first, as they could stand between the mark, the name and the state.
  // An expired login counts as signed out, and a server with another state is left out.
  const lines = stripVTControlCharacters(output).matchAll(/[✓✗⚠] (\S+) (authenticated|not authenticated|expired)/g)
  return Object.fromEntries(
    lines.map(([, name, state]) => [name!, state === 'authenticated' ? 'signed-in' : 'signed-out']),
  )
}

export const mcp: McpSupport = {
  ...createJsonMcpSupport(files),
  setEnabled: setEnabledMember(files),
  auth: {
    status: { per: 'context', args: ['mcp', 'auth', 'list'], parse: parseStatuses },
    loginArgs: (name) => ['mcp', 'auth', name],
    logoutArgs: (name) => ['mcp', 'logout', name],
  },
  launchState: { forceOn: true, tools: true },
  overlay({ serversOff, serversOn, toolsOff }) {
    // A name in both lists ends up enabled.
    const servers = [...serversOff, ...serversOn].map((name) => [name, { enabled: serversOn.includes(name) }])
    // Characters other than ASCII letters, digits, `_` and `-` are replaced: tool `find` of server
    // `my.docs` becomes `my_docs_find`.
    const tools = toolsOff.map(({ server, tool }) => [`${server}_${tool}`.replace(/[^\w-]/g, '_'), false])
    // With nothing to change, the launch keeps its environment, and the person's variable isn't
    // even parsed.
    if (servers.length + tools.length === 0) return null
    const added = { mcp: Object.fromEntries(servers), tools: Object.fromEntries(tools) }
    return { env: (env) => ({ ...env, ...launchConfigEnv(env, added) }) }
  },
}
