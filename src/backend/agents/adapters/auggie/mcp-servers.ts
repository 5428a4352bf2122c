import { join, win32 } from 'node:path'
import type { McpServer } from '@agentclientprotocol/sdk/unstable'
import { parse, visit, type ParseError } from 'jsonc-parser'
import type { McpScope } from '#common/agents/mcp-servers.ts'
import { isText } from '#common/json/checks.ts'
import { isRecord, parseJson, recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { invalidRequest } from '#common/server/coded-error.ts'
import { isMissing } from '#backend/foundation/files/error-codes.ts'
import { readOutsideTextSync } from '#backend/foundation/files/outside-files.ts'
import type { Environment } from '../agent-adapter.ts'
import { createJsonMcpSupport, describeServer } from '../mcp/json-mcp-support.ts'
import { toggleLevelOf, type McpContext, type McpServerRow, type McpSupport } from '../mcp/mcp-support.ts'
import { homeOf } from '../shared/stored-files.ts'
import { dataFolderOf, type VersionClass } from './program.ts'

const forbiddenNames = ['__proto__', 'prototype', 'constructor']

export function managedPolicyPath(env: Environment, versionClass: VersionClass, platform = process.platform): string {
  const chosen = versionClass === '1.2.1' && env.AUGGIE_CODING_AGENT_DIR_MANAGED
  if (chosen === '~') return join(homeOf(env), 'settings.json')
  if (chosen) return chosen.startsWith('~/') ? join(homeOf(env), chosen.slice(2)) : chosen
  if (platform !== 'win32') return '/etc/augment/settings.json'
  return win32.join(env.ProgramData || 'C:\\ProgramData', 'augment', 'settings.json')
}

/** `names` are the member names as the text has them, because parsing loses one called `__proto__`. */
export function isValidManagedPolicy(policy: unknown, names: readonly string[] = []): boolean {
  if (names.some((name) => forbiddenNames.includes(name))) return false
  for (const open = [policy]; open.length > 0;) {
    const value = open.pop()
    for (const [name, member] of typeof value === 'object' ? Object.entries(value ?? {}) : []) {
      if (forbiddenNames.includes(name)) return false
      open.push(member)
    }
  }
  if (!hasSoundServers(policy)) return false
  const { toolPermissions: rules = [] } = policy
  return Array.isArray(rules) && rules.every(isValidRule)
}

const hasSoundServers = (file: unknown): file is JsonRecord =>
  isRecord(file) && (file.mcpServers === undefined || isRecord(file.mcpServers))

function isValidRule(rule: unknown): boolean {
  const { toolName, permission, eventType = 'tool-call', shellInputRegex = '' } = recordOf(rule) ?? {}
  const { type, webhookUrl, script } = recordOf(permission) ?? {}
  const isPermission =
    type === 'webhook-policy'
      ? isText(webhookUrl) && URL.canParse(webhookUrl)
      : type === 'script-policy'
        ? textOf(script) !== undefined
        : type === 'allow' || type === 'deny' || type === 'ask-user'
  const isEvent = eventType === 'tool-call' || eventType === 'tool-response'
  return textOf(toolName) !== undefined && isPermission && isEvent && isPattern(shellInputRegex)
}

function isPattern(value: unknown): boolean {
  try {
    return isText(value) && Boolean(new RegExp(value))
  } catch {
    return false
  }
}

/** Reads the MCP servers of a settings file. With `strict`, as for the administrator's file, anything odd fails. */
export function readMcpSettings(path: string, strict: boolean): { servers: JsonRecord; writable: boolean } {
  let text: string
  try {
    text = readOutsideTextSync(path)
  } catch (cause) {
    if (isMissing(cause)) return { servers: {}, writable: true }
    throw new Error('Auggie MCP settings could not be read', { cause })
  }
  const names: string[] = []
  if (strict) visit(text, { onObjectProperty: (name) => void names.push(name) })
  const errors: ParseError[] = []
  const parsed: unknown = parse(text, errors, { allowTrailingComma: true, allowEmptyContent: true })
  const file = parsed === undefined ? {} : parsed
  if (errors.length > 0 || !hasSoundServers(file) || (strict && !isValidManagedPolicy(file, names))) {
    throw new Error('Auggie MCP settings could not be validated')
  }
  return { servers: recordOf(file.mcpServers) ?? {}, writable: isRecord(parseJson(text)) }
}

const userFile = (env: Environment) => join(dataFolderOf(env), 'settings.json')
const sharedFile = (cwd: string) => join(cwd, '.augment', 'settings.json')
const projectFiles = (cwd: string) => [join(cwd, '.augment', 'settings.local.json'), sharedFile(cwd)]

/** The definition that counts for each server name. */
function readServers({ cwd, env }: McpContext, versionClass: VersionClass) {
  const ofProject = cwd === null ? [] : projectFiles(cwd).filter((path) => path !== userFile(env))
  const files: { path: string; scope: McpScope; isManaged?: true }[] = [
    { path: managedPolicyPath(env, versionClass), scope: 'user', isManaged: true },
    ...ofProject.map((path) => ({ path, scope: 'project' as const })),
    { path: userFile(env), scope: 'user' },
  ]
  const found = new Map<string, { definition: unknown; scope: McpScope; isFixed: boolean }>()
  for (const { path, scope, isManaged = false } of files) {
    const { servers, writable } = readMcpSettings(path, isManaged)
    for (const [name, definition] of Object.entries(servers)) {
      if (!found.has(name)) found.set(name, { definition, scope, isFixed: isManaged || !writable })
    }
  }
  return found
}

/** The servers to pass to a launch: one that brings any server of its own loses those of the settings. */
export function serversToBringAlong(context: McpContext): JsonRecord {
  try {
    const enabled = [...readServers(context, 'legacy')].filter(
      ([, { definition }]) => describeServer(definition)?.enabled,
    )
    return Object.fromEntries(enabled.map(([name, { definition }]) => [name, definition]))
  } catch {
    // The list of servers shows what is wrong with the settings.
    return {}
  }
}

/** The same servers as the Agent Client Protocol describes them. */
export function chatServersOf(cwd: string, env: Environment): McpServer[] {
  const pairsOf = (values: Environment) => Object.entries(values).map(([name, value]) => ({ name, value }))
  return Object.entries(serversToBringAlong({ cwd, env })).flatMap(([name, definition]): McpServer[] => {
    const spec = describeServer(definition)?.spec
    if (spec?.transport === 'stdio') return [{ name, command: spec.command, args: spec.args, env: pairsOf(spec.env) }]
    return spec ? [{ type: spec.transport, name, url: spec.url, headers: pairsOf(spec.headers) }] : []
  })
}

export function createAuggieMcp(readVersionClass: () => Promise<VersionClass>): McpSupport {
  const files = createJsonMcpSupport({
    mode: 0o600,
    jsonc: true,
    user: userFile,
    project: projectFiles,
    projectAdd: sharedFile,
  })
  return {
    addScopes: files.addScopes,
    change: files.change,
    remove: files.remove,
    list: async (context) =>
      [...readServers(context, await readVersionClass())].flatMap(
        ([name, { definition, scope, isFixed }]): McpServerRow[] => {
          const { enabled, spec } = describeServer(definition) ?? {}
          const fixed = {
            toggleable: false,
            toggleLevel: toggleLevelOf(context),
            ...(isFixed && { readOnly: true as const }),
          }
          return enabled === undefined ? [] : [{ server: { name, scope, enabled, ...fixed }, ...(spec && { spec }) }]
        },
      ),
    async add(context, ref, server) {
      const path = ref.scope === 'project' ? sharedFile(context.cwd!) : userFile(context.env)
      if (!readMcpSettings(path, false).writable)
        throw invalidRequest(`${path} is not plain JSON. Add the server there by hand.`)
      await files.add(context, ref, server)
    },
  }
}
