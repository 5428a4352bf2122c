/*
 * Connects the MCP servers of Codex to the shared support for TOML files and turns a launch's
 * switches into overrides. `overridesOf` works out what changes, and `overlay` puts it into `-c`
 * arguments for a terminal or into the CODEX_CONFIG variable for a chat. The configuration files
 * themselves stay unchanged by this.
 */
import { join } from 'node:path'
import type { McpAuthStatus } from '#common/agents/mcp-servers.ts'
import { parseJson, recordOf, recordsOf } from '#common/json/read.ts'
import type { McpContext, McpSupport, McpSwitches } from '#backend/agents/adapters/mcp/mcp-support.ts'
import { createTomlMcpSupport } from '#backend/agents/adapters/mcp/toml-mcp-support.ts'
import { codexHome, configFileIn } from '../home.ts'
import { isFolderTrusted } from './folder-trust.ts'
import { overrideArgs, readChatOverrides } from './overrides.ts'

const { disabledToolsByServer, ...files } = createTomlMcpSupport({
  user: (env) => configFileIn(codexHome(env)),
  // A project's file counts only when its folder is trusted or will be by the time of the launch;
  // otherwise its servers are left out.
  project: ({ cwd, env, orvanePreTrusts }) =>
    orvanePreTrusts?.(cwd) || isFolderTrusted(env, cwd) ? configFileIn(join(cwd, '.codex')) : undefined,
  headersKey: 'http_headers',
  tokenVariableKey: 'bearer_token_env_var',
  headerVariablesKey: 'env_http_headers',
  signsIn: true,
})

type Override = [server: string, key: 'enabled' | 'disabled_tools', value: boolean | string[]]

function overridesOf({ serversOff, serversOn, toolsOff }: McpSwitches, context: McpContext | undefined): Override[] {
  const configured = context && disabledToolsByServer(context)
  const tools = [...Map.groupBy(toolsOff, ({ server }) => server)].map(([server, off]): Override => {
    // An override replaces the whole list, so the tools already off in the file have to be in it.
    // With `x` configured and `y`, `x` switched off, the result is `["x","y"]`.
    const names = [...(configured?.get(server) ?? []), ...off.map(({ tool }) => tool)]
    return [server, 'disabled_tools', [...new Set(names)]]
  })
  const overrides = [
    ...serversOff.map((server): Override => [server, 'enabled', false]),
    ...serversOn.map((server): Override => [server, 'enabled', true]),
    ...tools,
  ]
  // A switch that has outlived its server would be a server without a command, with which the program doesn't start.
  return overrides.filter(([server]) => configured?.has(server) ?? true)
}

const signInStatuses = new Map<unknown, McpAuthStatus>([
  ['not_logged_in', 'signed-out'],
  ['o_auth', 'signed-in'],
  ['oauth', 'signed-in'],
  ['bearer_token', 'not-needed'],
  ['unsupported', 'not-needed'],
])

export const codexMcp = {
  ...files,
  launchState: { forceOn: true, tools: true },
  overlay(switches, strategy, context) {
    if (Object.values(switches).flat().length === 0) return null
    if (strategy === 'terminal') {
      // A key on the command line is split at every dot, quoted or not.
      const plain = overridesOf(switches, context).filter(([server]) => /^[\w-]+$/.test(server))
      // JSON serves as TOML here because the values are just booleans and lists of strings.
      return {
        args: plain.flatMap(([server, key, value]) =>
          overrideArgs(`mcp_servers.${server}.${key}`, JSON.stringify(value)),
        ),
      }
    }
    return {
      env(env) {
        // Unlike the hook trust, switches are still applied when the variable holds no JSON
        // object; its content is then replaced.
        const config = readChatOverrides(env) ?? {}
        const servers = new Map(Object.entries(recordOf(config.mcp_servers) ?? {}))
        // The bridge tells the program to trust the folder of every chat.
        for (const [server, key, value] of overridesOf(
          switches,
          context && { ...context, env, orvanePreTrusts: () => true },
        )) {
          // Builds on what is already there, so `enabled` and `disabled_tools` for one server add
          // up and its other settings stay.
          servers.set(server, { ...recordOf(servers.get(server)), [key]: value })
        }
        return { ...env, CODEX_CONFIG: JSON.stringify({ ...config, mcp_servers: Object.fromEntries(servers) }) }
      },
    }
  },
  auth: {
    status: {
      per: 'context',
      args: ['mcp', 'list', '--json'],
      // A status that the map doesn't know becomes `unknown` and isn't taken for signed out.
      parse: (output) =>
        Object.fromEntries(
          recordsOf(parseJson(output)).map(({ name, auth_status }) => [
            String(name),
            signInStatuses.get(auth_status) ?? 'unknown',
          ]),
        ),
    },
    loginArgs: (name) => ['mcp', 'login', name],
    logoutArgs: (name) => ['mcp', 'logout', name],
  },
} satisfies McpSupport
