/*
 * Lists, switches and overrides Copilot's MCP servers. Their definitions lie in the account's and
 * the project's MCP files, but which ones are off is a list of names in the account's
 * `settings.json`. `list` joins the two, `setEnabled` edits only the names, and `overlay`
 * expresses choices as launch arguments without writing a file.
 */
import { join } from 'node:path'
import { isSafeServerName } from '#common/agents/mcp-servers.ts'
import { isText } from '#common/json/checks.ts'
import type { JsonRecord } from '#common/json/read.ts'
import type { Environment } from '../agent-adapter.ts'
import { createJsonMcpSupport, encodeServer } from '../mcp/json-mcp-support.ts'
import type { McpSupport } from '../mcp/mcp-support.ts'
import { editJsonFile, readJsonFile } from '../shared/json-settings-file.ts'
import { copilotHome } from './home.ts'

const settingsFile = { mode: 0o600, jsonc: true }
const settingsPath = (env: Environment) => join(copilotHome(env), 'settings.json')
/**
 * A missing or malformed list counts as empty, and entries that aren't text are dropped.
 */
const disabledIn = ({ disabledMcpServers: names }: JsonRecord) => (Array.isArray(names) ? names.filter(isText) : [])

const files = createJsonMcpSupport({
  mode: 0o600,
  user: (env) => join(copilotHome(env), 'mcp-config.json'),
  project: (cwd) => [join(cwd, '.mcp.json'), join(cwd, '.github', 'mcp.json')],
  projectAdd: (cwd) => join(cwd, '.github', 'mcp.json'),
  // The order matters: the encoded server may replace `type`, but not `tools`.
  encode: (server) => ({ type: 'local', ...encodeServer(server), tools: ['*'] }),
})

export const mcp: McpSupport = {
  ...files,
  async list(context) {
    const disabled = disabledIn(await readJsonFile(settingsPath(context.env), settingsFile))
    return (await files.list(context)).map(({ server, ...row }) => ({
      ...row,
      // One list holds for all folders.
      server: { ...server, enabled: !disabled.includes(server.name), toggleable: true, toggleLevel: 'global' },
    }))
  },
  setEnabled: ({ env }, { name }, enabled) =>
    editJsonFile(settingsPath(env), settingsFile, (settings) => {
      // Removing the name first prevents duplicates. From `[a, b]`, switching `a` off gives `[b,
      // a]` and switching it on gives `[b]`.
      const others = disabledIn(settings).filter((other) => other !== name)
      return [{ path: ['disabledMcpServers'], value: enabled ? others : [...others, name] }]
    }),
  projectWritesShared: true,
  launchState: { forceOn: true, tools: true },
  // Names that fail their check are left out of the arguments. Tool `read` of server `files`
  // becomes `--excluded-tools=files-read`; with nothing to pass on, the result is null.
  overlay({ serversOff, serversOn, toolsOff }) {
    const args = [
      ...serversOff.filter(isSafeServerName).map((name) => `--disable-mcp-server=${name}`),
      ...serversOn.filter(isSafeServerName).map((name) => `--enable-mcp-server=${name}`),
      ...toolsOff
        .filter(({ server, tool }) => isSafeServerName(server) && /^[\w.-]+$/.test(tool))
        .map(({ server, tool }) => `--excluded-tools=${server}-${tool}`),
    ]
    return args.length > 0 ? { args } : null
  },
}
