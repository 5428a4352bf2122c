import { isDeepStrictEqual } from 'node:util'
import type { McpScope, McpServer, McpServerAuth } from '#common/agents/mcp-servers.ts'
import type { McpServerChange, McpServerRef, McpServerSpec } from '#common/agents/mcp-servers.ts'
import { isRecord, recordOf, textOf, textMembersOf, type JsonRecord } from '#common/json/read.ts'
import type { Environment } from '../agent-adapter.ts'
import { editJsonFile, readJsonFile, type JsonFileEdit, type JsonFileOptions } from '../shared/json-settings-file.ts'
import { changedSpec, noSuchServer, serverExists, toggleLevelOf } from './mcp-support.ts'
import type { McpContext, McpServerRow, McpSupport } from './mcp-support.ts'
import { refuseUntrustedLink } from './project-links.ts'

/** How an agent keeps its MCP servers in JSON files. */
export interface JsonMcpDefinition extends JsonFileOptions {
  /** The member of the file that holds the servers by name. */
  key?: string
  /** Undefined when the definition doesn't describe a server. */
  describe?: (definition: unknown) => ServerDescription | undefined
  encode?: (server: McpServerSpec) => unknown
  user: (env: Environment) => string
  /** The files of a project, the one that wins first. */
  project?: (cwd: string) => string[]
  /** The file to which new servers of a project go; without it, a project can have none. */
  projectAdd?: (folder: string) => string
  /** Further members of the row of each listed server. */
  row?: (context: McpContext) => Partial<McpServer>
  canSignIn?: (definition: unknown) => boolean
  auth?: McpServerAuth
  /** Members that a file of the user's needs beside the servers. */
  userDefaults?: JsonRecord
  /** Fails to refuse what is about to be written to the file. */
  validateEdit?: (file: JsonRecord) => void
}

export interface ServerDescription {
  enabled: boolean
  spec?: McpServerSpec
}

/** The MCP support of an agent whose settings are JSON files. */
export function createJsonMcpSupport(
  definition: JsonMcpDefinition,
): Omit<JsonMcpDefinition, 'auth'> & Required<Pick<McpSupport, 'addScopes' | 'list' | 'add' | 'change' | 'remove'>> {
  const { key = 'mcpServers', describe = describeServer, encode = encodeServer } = definition
  // The definition's `auth` is that of its rows; the support's own holds commands.
  const { auth: _auth, ...members } = definition
  const serversOf = (file: JsonRecord) => recordOf(file[key]) ?? {}
  const projectFiles = ({ cwd }: McpContext) => (cwd === null ? [] : (definition.project?.(cwd) ?? []))

  return {
    ...members,
    addScopes: ({ cwd }) => (definition.projectAdd && cwd !== null ? ['user', 'project'] : ['user']),

    async list(context) {
      const files: [path: string, scope: McpScope][] = [
        ...projectFiles(context).map((path): [string, McpScope] => [path, 'project']),
        [definition.user(context.env), 'user'],
      ]
      const rows = new Map<string, McpServerRow | undefined>()
      for (const [path, scope] of files) {
        for (const [name, server] of Object.entries(serversOf(await readJsonFile(path, definition)))) {
          if (!rows.has(name)) rows.set(name, toRow(name, scope, server, context))
        }
      }
      return [...rows.values()].filter((row) => row !== undefined)
    },

    async add(context, { name, scope }, server) {
      const isProject = scope === 'project' && context.cwd !== null && definition.projectAdd
      const path = isProject ? isProject(context.cwd!) : definition.user(context.env)
      const plan = (file: JsonRecord) => {
        if (Object.hasOwn(serversOf(file), name)) throw serverExists(name)
        const missing = isProject
          ? []
          : Object.entries(definition.userDefaults ?? {}).filter(([member]) => !(member in file))
        return [
          ...missing.map(([member, value]) => ({ path: [member], value })),
          { path: [key, name], value: encode(server) },
        ]
      }
      if (isProject) refuseUntrustedLink(context, scope, path)
      await editJsonFile(path, definition, plan, definition.validateEdit)
    },

    change: (context, ref, change) =>
      editServer(context, ref, (path, server) =>
        specEdits({ describe, encode }, server, change).map(([member, value]) => ({ path: [...path, member], value })),
      ),

    remove: (context, ref) => editServer(context, ref, (path) => [{ path }]),
  }

  /** Changes a server where it is configured. `plan` gets the way to the server in its file. */
  async function editServer(
    context: McpContext,
    { name, scope }: McpServerRef,
    plan: (path: string[], server: unknown) => JsonFileEdit[],
  ): Promise<void> {
    for (const path of scope === 'project' ? projectFiles(context) : [definition.user(context.env)]) {
      if (!Object.hasOwn(serversOf(await readJsonFile(path, definition)), name)) continue
      refuseUntrustedLink(context, scope, path)
      const planFile = (file: JsonRecord) => plan([key, name], serversOf(file)[name])
      return editJsonFile(path, definition, planFile, definition.validateEdit)
    }
    throw noSuchServer(name)
  }

  function toRow(name: string, scope: McpScope, server: unknown, context: McpContext): McpServerRow | undefined {
    const description = describe(server)
    if (!description) return undefined
    const { enabled, spec } = description
    const canSignIn = definition.auth && definition.canSignIn?.(server) !== false
    return {
      server: {
        name,
        scope,
        enabled,
        toggleable: false,
        toggleLevel: toggleLevelOf(context),
        ...definition.row?.(context),
        ...(canSignIn && { auth: definition.auth }),
      },
      ...(spec && { spec }),
    }
  }
}

/** The members of a server's definition that a change sets, or takes away with an undefined value. */
export function specEdits(
  { describe, encode }: Required<Pick<JsonMcpDefinition, 'describe' | 'encode'>>,
  server: unknown,
  change: McpServerChange,
): [member: string, value: unknown][] {
  const spec = describe(server)?.spec
  const before = (spec && recordOf(encode(spec))) ?? {}
  const after = recordOf(encode(changedSpec(spec, change))) ?? {}
  return Object.keys({ ...before, ...after })
    .filter((member) => !isDeepStrictEqual(before[member], after[member]))
    .map((member) => [member, after[member]])
}

/** Reads a server's definition in the form that most agents share. */
export function describeServer(definition: unknown): ServerDescription | undefined {
  if (!isRecord(definition)) return undefined
  const enabled = definition.disabled !== true
  const command = textOf(definition.command)
  if (command) {
    const args = Array.isArray(definition.args) ? definition.args.filter((arg) => typeof arg === 'string') : []
    return { enabled, spec: { transport: 'stdio', command, args, env: textMembersOf(definition.env) } }
  }
  const url = textOf(definition.url)
  if (!url) return { enabled }
  return {
    enabled,
    spec: { transport: definition.type === 'sse' ? 'sse' : 'http', url, headers: textMembersOf(definition.headers) },
  }
}

export function encodeServer(server: McpServerSpec): JsonRecord {
  if (server.transport !== 'stdio')
    return { type: server.transport, url: server.url, ...filled({ headers: server.headers }) }
  return { command: server.command, args: server.args, ...filled({ env: server.env }) }
}

const filled = (members: Record<string, Environment>) =>
  Object.fromEntries(Object.entries(members).filter(([, value]) => Object.keys(value).length > 0))
