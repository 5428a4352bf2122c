/*
 * Lists and edits the MCP servers that a TOML file keeps as `[mcp_servers.NAME]` tables. Reading
 * goes through readServers, which lays the project's tables over the user's, and specOf, which
 * turns the raw keys into a spec. Editing never uses that merged view: `edit` picks the one file
 * of the scope, and each method turns its text into new text, so that unknown keys and comments
 * survive. Secrets named by a variable travel through a spec as `${NAME}` placeholders, which
 * takeTable makes and linesOf turns back into variable names.
 */
import type { McpScope, McpServerRef, McpServerSpec } from '#common/agents/mcp-servers.ts'
import type { Environment } from '../agent-adapter.ts'
import { editTomlFile, readTomlFile } from '../shared/toml/file.ts'
import { appendTomlLines, formatTomlHeader, isTableUnder, parseTomlTables } from '../shared/toml/tables.ts'
import { refuseInlineTable, removeTomlKey, removeTomlTables, setTomlKey } from '../shared/toml/tables.ts'
import type { TomlTable } from '../shared/toml/tables.ts'
import { formatTomlKey, formatTomlString, formatTomlStrings } from '../shared/toml/values.ts'
import { tomlBoolean, tomlInlineTable, tomlString, tomlStrings } from '../shared/toml/values.ts'
import { noSuchServer, serverExists, toggleLevelOf } from './mcp-support.ts'
import type { McpContext, McpServerRow, McpSupport } from './mcp-support.ts'
import { isUntrustedProject, refuseUntrustedLink } from './project-links.ts'

/** How an agent keeps its MCP servers as tables `[mcp_servers.NAME]`. */
export interface TomlMcpDefinition {
  user: (env: Environment) => string
  /** The file of the context's project, while the program reads one. */
  project?: (context: McpContext & { cwd: string }) => string | undefined
  /** The sub-table of a server's HTTP headers. */
  headersKey: string
  /** The program signs in to remote servers by itself. */
  tokenVariableKey?: string
  /** The sub-table of the headers whose values are the names of variables, for programs that have one. */
  headerVariablesKey?: string
  /** For programs that sign in to remote servers. */
  signsIn?: boolean
}

/**
 * A server as merged from both files. `entries` stays raw TOML, to be parsed by whoever needs a
 * key, while `env` and `headers` hold text that is already decoded.
 */
interface ConfiguredServer {
  /**
   * This is 'project' as soon as the project's file has a table for the server, even if most keys
   * come from the user's.
   */
  scope: McpScope
  /** The raw value of each key. */
  entries: Map<string, string>
  env: Environment
  headers: Environment
}

const root = 'mcp_servers'
/**
 * The user's file can hold tokens in headers and variables, so it is for its owner alone.
 */
const fileModes = { user: 0o600, project: 0o644 }

/** The MCP support of such an agent. Every change leaves the rest of the file as it is. */
export function createTomlMcpSupport(definition: TomlMcpDefinition) {
  const { user, project, headersKey, tokenVariableKey, headerVariablesKey, signsIn } = definition
  // Answers undefined without a folder, without a project file, or when that is the user's file.
  // Counted twice, the one file would turn the user's own servers into those of a project.
  const projectFile = (context: McpContext) => {
    const path = context.cwd === null ? undefined : project?.({ ...context, cwd: context.cwd })
    // In the home folder, both are one file.
    return path === user(context.env) ? undefined : path
  }

  // A project scope for which there is no project file ends in noSuchServer, whichever edit was
  // asked for.
  function edit(context: McpContext, { name, scope }: McpServerRef, change: (text: string) => string) {
    const path = scope === 'user' ? user(context.env) : projectFile(context)
    if (path === undefined) throw noSuchServer(name)
    refuseUntrustedLink(context, scope, path)
    return editTomlFile(path, fileModes[scope], change)
  }

  /** The configured servers. Where project and user have a server of the same name, the project's keys win. */
  function readServers(context: McpContext, { strict = false } = {}): Map<string, ConfiguredServer> {
    const servers = new Map<string, ConfiguredServer>()
    // The order matters: a later layer overwrites the keys of an earlier one. If the user gives
    // "a" a command and the project gives it a url, `entries` ends up with both, and specOf
    // decides.
    const layers = [
      ['user', user(context.env)],
      ['project', projectFile(context)],
    ] as const
    for (const [scope, path] of layers) {
      for (const table of path === undefined ? [] : readTomlFile(path, { strict })) {
        // For `[mcp_servers.a.env]` the name is "a". The bare `[mcp_servers]` has no second part
        // and is skipped, like tables of other settings.
        const name = table.path[0] === root ? table.path[1] : undefined
        if (name === undefined) continue
        const server = servers.get(name) ?? { scope, entries: new Map(), env: {}, headers: {} }
        // A cloned repository could name an address of its own, and be sent the user's token.
        if (server.scope !== scope && isUntrustedProject(context)) server.headers = {}
        // Storing the new scope makes the check above fire only at the project's first table for
        // this server; otherwise a later one would drop the project's own headers. The copy shares
        // its maps with `server`, so what takeTable adds next reaches the stored one as well.
        servers.set(name, { ...server, scope })
        takeTable(server, table)
      }
    }
    return servers
  }

  // A server's own table has a path of two parts and its maps have three; deeper tables are
  // ignored.
  function takeTable(server: ConfiguredServer, { path, entries }: TomlTable): void {
    function takeMap(key: string | undefined, values: ReadonlyMap<string, string>): boolean {
      // The values of the variable headers are names, so "KEY" is kept as `${KEY}`. The result
      // tells whether the key was one of the maps.
      if (key === 'env') fillStrings(server.env, values)
      else if (key === headersKey) fillStrings(server.headers, values)
      else if (key === headerVariablesKey) fillStrings(server.headers, values, (name) => `\${${name}}`)
      else return false
      return true
    }
    if (path.length === 3) takeMap(path[2], entries)
    if (path.length !== 2) return
    for (const [key, raw] of entries) {
      // A map may also be written inline, as in `env = { A = "1" }`, and is then read like its
      // sub-table. An inline table under another key stays a raw entry.
      if (raw.startsWith('{') && takeMap(key, tomlInlineTable(raw))) continue
      // With the value "KEY" this gives the header `Bearer ${KEY}`; the variable itself isn't read
      // here.
      if (key === tokenVariableKey) server.headers.Authorization = `Bearer \${${tomlString(raw)}}`
      else server.entries.set(key, raw)
    }
  }

  // The reverse of takeTable, for a server that the file doesn't have yet.
  function linesOf(name: string, server: McpServerSpec): string[] {
    const subTable = (key: string, values: Environment) => {
      const lines = linesOfMap([root, name, key], values)
      return lines.length > 0 ? ['', ...lines] : []
    }
    const header = formatTomlHeader([root, name])
    if (server.transport !== 'stdio') {
      // A copy, because headers are deleted from it below and the caller's spec must stay whole.
      const headers = { ...server.headers }
      // Only a header that is nothing but `Bearer ${NAME}` becomes a token variable. A literal
      // token, or a program without such a key, leaves it among the headers.
      const variable = tokenVariableKey && /^Bearer \$\{(\w+)\}$/.exec(headers.Authorization ?? '')?.[1]
      const token = variable ? [`${tokenVariableKey} = ${formatTomlString(variable)}`] : []
      if (variable) delete headers.Authorization
      const variables: Environment = {}
      // Object.entries has taken its list before the loop, so deleting from `headers` skips none.
      // `${KEY}` moves to the variables, while `x-${KEY}` remains an ordinary header.
      for (const [name, value] of Object.entries(headerVariablesKey ? headers : {})) {
        const named = /^\$\{(\w+)\}$/.exec(value)?.[1]
        if (named === undefined) continue
        variables[name] = named
        delete headers[name]
      }
      // Plain keys must come before the sub-tables, as TOML gives a key to the last header above
      // it. Without a headerVariablesKey `variables` is empty, so the fallback key writes nothing.
      return [
        header,
        `url = ${formatTomlString(server.url)}`,
        ...token,
        ...subTable(headersKey, headers),
        ...subTable(headerVariablesKey ?? headersKey, variables),
      ]
    }
    const args = server.args.length > 0 ? [`args = ${formatTomlStrings(server.args)}`] : []
    return [header, `command = ${formatTomlString(server.command)}`, ...args, ...subTable('env', server.env)]
  }

  const support = {
    transports: ['stdio', 'http'],
    addScopes: (context) => (projectFile(context) === undefined ? ['user'] : ['user', 'project']),
    // Strict reading makes a damaged file fail here instead of giving a partial list.
    list: async (context) =>
      [...readServers(context, { strict: true })].map(([name, server]): McpServerRow => {
        const spec = specOf(server)
        // A missing `enabled` counts as on; only an explicit false turns the server off.
        const enabled = tomlBoolean(server.entries.get('enabled')) !== false
        const auth = signsIn && spec?.transport === 'http' && { auth: { canLogout: true } }
        const toggle = { enabled, toggleable: true, toggleLevel: toggleLevelOf(context) }
        return { server: { name, scope: server.scope, ...toggle, ...auth }, ...(spec && { spec }) }
      }),
    add: async (context, ref, server) =>
      edit(context, ref, (text) => {
        // The check runs on the text being edited, so a server of the same name in the other scope
        // is no conflict.
        if (hasServer(text, ref.name)) throw serverExists(ref.name)
        // TOML doesn't let a table header extend an inline table, so this is checked before one is
        // appended.
        refuseInlineTable(parseTomlTables(text), [root, ref.name])
        return appendTomlLines(text, linesOf(ref.name, server))
      }),
    change: async (context, ref, change) =>
      edit(context, ref, (text) => {
        const path = [root, ref.name]
        // Takes a member away in either form, as a key of the server's table or as a sub-table.
        // Its parameters fit `reduce`, which passes the text along from key to key.
        const without = (rest: string, key: string) => removeTomlTables(removeTomlKey(rest, path, key), [...path, key])
        const set = (rest: string, key: string, raw: string | undefined) =>
          raw === undefined ? rest : setTomlKey(rest, path, key, raw)
        // Undefined leaves the map as it is, an empty one removes it, and any other replaces it as
        // a whole, without merging.
        const setMap = (rest: string, key: string, values: Environment | undefined) => {
          if (!values) return rest
          const cleared = without(rest, key)
          refuseInlineTable(parseTomlTables(cleared), [...path, key])
          const lines = linesOfMap([...path, key], values)
          return lines.length > 0 ? appendTomlLines(cleared, lines) : cleared
        }
        const server = requireServer(text, ref.name)
        // The members of the other kind of transport go first, since specOf would still take a
        // server with a leftover `url` for a remote one.
        if (change.transport !== 'stdio') {
          const remote = ['command', 'args', 'env'].reduce(without, server)
          return setMap(set(remote, 'url', change.url && formatTomlString(change.url)), headersKey, change.headers)
        }
        // Keys that the program lacks fall back to `headersKey`; removing that again changes
        // nothing.
        const local = set(
          ['url', headersKey, tokenVariableKey ?? headersKey, headerVariablesKey ?? headersKey].reduce(without, server),
          'command',
          change.command && formatTomlString(change.command),
        )
        return setMap(set(local, 'args', change.args && formatTomlStrings(change.args)), 'env', change.env)
      }),
    remove: async (context, ref) =>
      edit(context, ref, (text) => removeTomlTables(requireServer(text, ref.name), [root, ref.name])),
    setEnabled: async (context, ref, enabled) =>
      edit(context, ref, (text) =>
        setTomlKey(requireServer(text, ref.name), [root, ref.name], 'enabled', `${enabled}`),
      ),
    // Both files count here, but a project's `disabled_tools` replaces the user's list and isn't
    // joined with it.
    disabledTools: async (context, { name }) => disabledToolsByServer(context).get(name) ?? [],
  } satisfies McpSupport

  /** The disabled tools of every configured server, also where there are none. */
  const disabledToolsByServer = (context: McpContext) =>
    new Map([...readServers(context)].map(([name, { entries }]) => [name, tomlStrings(entries.get('disabled_tools'))]))

  return { ...support, disabledToolsByServer }
}

/**
 * Gives no header for an empty map, so callers can tell from the length whether there is anything
 * to write.
 */
function linesOfMap(path: readonly string[], values: Environment): string[] {
  const lines = Object.entries(values).map(([entry, text]) => `${formatTomlKey(entry)} = ${formatTomlString(text)}`)
  return lines.length > 0 ? [formatTomlHeader(path), ...lines] : []
}

const hasServer = (text: string, name: string) => parseTomlTables(text).some((one) => isTableUnder(one, [root, name]))

/**
 * Hands the text back, so that an edit can check and go on in one expression.
 */
function requireServer(text: string, name: string): string {
  if (!hasServer(text, name)) throw noSuchServer(name)
  return text
}

/**
 * Values that aren't strings are skipped, and a key that is already in `target` is overwritten,
 * which lets the project's layer win.
 */
function fillStrings(target: Environment, entries: ReadonlyMap<string, string>, read = (text: string) => text): void {
  for (const [key, raw] of entries) {
    const value = tomlString(raw)
    if (value !== undefined) target[key] = read(value)
  }
}

/**
 * An address wins over a command when the merged keys have both. With neither, the server is still
 * listed, but without a spec.
 */
function specOf({ entries, env, headers }: ConfiguredServer): McpServerSpec | undefined {
  const [url, command] = [tomlString(entries.get('url')), tomlString(entries.get('command'))]
  if (url !== undefined) return { transport: 'http', url, headers }
  if (command !== undefined) return { transport: 'stdio', command, args: tomlStrings(entries.get('args')), env }
  return undefined
}
