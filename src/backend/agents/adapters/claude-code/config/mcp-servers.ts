/*
 * Lists and edits the MCP servers that Claude Code knows, and translates servers and tools that
 * are turned off into its settings. Servers come from the folder's entry in the configuration, the
 * project's `.mcp.json`, the user level of the configuration and plugins. Edits try the person's
 * configuration first and fall back to the project file. For a named account they may have to go
 * to the shared configuration, from which the account's copy is then refreshed. Writes to the
 * configuration go through `changeConfig`, so the edit functions work on content read under the
 * lock.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { McpAuthStatus, McpScope, McpServerRef } from '#common/agents/mcp-servers.ts'
import { isText } from '#common/json/checks.ts'
import { listOf, recordOf, type JsonRecord } from '#common/json/read.ts'
import { createJsonMcpSupport, describeServer } from '#backend/agents/adapters/mcp/json-mcp-support.ts'
import { encodeServer, specEdits } from '#backend/agents/adapters/mcp/json-mcp-support.ts'
import { noSuchServer, serverExists, toggleLevelOf } from '#backend/agents/adapters/mcp/mcp-support.ts'
import type { McpContext, McpServerRow, McpSupport } from '#backend/agents/adapters/mcp/mcp-support.ts'
import { readJsonFile } from '#backend/agents/adapters/shared/json-settings-file.ts'
import { mainRepositoryOfWorktree } from '#backend/agents/adapters/shared/linked-worktree.ts'
import { claudeConfigDir, claudeConfigPath } from '../home.ts'
import { carrySharedConfig, isWorthCarrying } from './account-sync.ts'
import { changeConfig, projectKeyOf, readJsonObject } from './config-file.ts'
import { managedDirs } from './managed-settings.ts'
import { pluginMcpServers } from './plugin-servers.ts'

const projectFileOf = (cwd: string) => join(cwd, '.mcp.json')
const projectFile = createJsonMcpSupport({
  mode: 0o644,
  user: claudeConfigPath,
  project: (cwd) => [projectFileOf(cwd)],
  projectAdd: projectFileOf,
})

/**
 * Answers an empty object for a missing holder or one without servers, so that callers can spread
 * and search it without a check.
 */
const serversOf = (holder: JsonRecord | undefined) => recordOf(holder?.mcpServers) ?? {}

/**
 * The name of a folder's entry in the configuration. The program keeps one entry for a repository and all its
 * worktrees.
 */
const entryKeyOf = (cwd: string) => projectKeyOf(mainRepositoryOfWorktree(cwd) ?? cwd)
const entryOf = (config: JsonRecord, cwd: string | null) =>
  cwd === null ? undefined : recordOf(recordOf(config.projects)?.[entryKeyOf(cwd)])
/**
 * Builds new objects and leaves `config` as it was. Fields in `change` replace those of the entry,
 * its other fields stay, and a missing entry is created.
 */
const withEntry = (config: JsonRecord, cwd: string, change: JsonRecord) => ({
  ...config,
  projects: { ...recordOf(config.projects), [entryKeyOf(cwd)]: { ...entryOf(config, cwd), ...change } },
})

/** How the program writes the name of a server or a tool into its rules. */
const ruleName = (name: string) => name.replace(/[^\w-]/g, '_')

/**
 * Goes from the user's settings to the project's and then the local ones. A missing or damaged
 * file counts as empty but keeps its place in the list.
 */
function settingsOf({ cwd, env }: McpContext): JsonRecord[] {
  const ofProject =
    cwd === null ? [] : ['settings.json', 'settings.local.json'].map((name) => join(cwd, '.claude', name))
  return [join(claudeConfigDir(env), 'settings.json'), ...ofProject].map((path) => readJsonObject(path) ?? {})
}

async function list(context: McpContext): Promise<McpServerRow[]> {
  const { cwd, env } = context
  const config = await readJsonFile(claudeConfigPath(env), {})
  const entry = entryOf(config, cwd)
  // Both lists hold bare names, so a name in either turns off the row of that name, whatever its
  // scope.
  const off = [entry?.disabledMcpServers, entry?.disabledMcpjsonServers].flatMap(listOf)
  const rows = new Map<string, McpServerRow>()
  const take = (servers: JsonRecord, scope: McpScope, more?: { readOnly: true }) => {
    for (const [name, definition] of Object.entries(servers)) {
      const description = describeServer(definition)
      // The first definition of a name wins, which makes the order of the `take` calls below the
      // order of precedence. If `db` is in both the folder's entry and the user's servers, one row
      // appears, with scope `project`.
      if (!description || rows.has(name)) continue
      const { spec } = description
      // Logging out makes sense for remote servers only; a local `stdio` process, a plugin's
      // server and a definition without a readable spec get no `auth`.
      const auth = spec && spec.transport !== 'stdio' && !more && { auth: { canLogout: true } }
      const toggle = { enabled: !off.includes(name), toggleable: true, toggleLevel: toggleLevelOf(context) }
      rows.set(name, { server: { name, scope, ...toggle, ...auth, ...more }, ...(spec && { spec }) })
    }
  }
  take(serversOf(entry), 'project')
  if (cwd !== null) take(serversOf(await readJsonFile(projectFileOf(cwd), {})), 'project')
  take(serversOf(config), 'user')
  // Taken last, so a server that the person configured hides a plugin's server of the same name.
  // These rows are read-only, since their definitions belong to the plugin.
  for (const { name, resolved } of pluginMcpServers(claudeConfigDir(env), settingsOf(context))) {
    take({ [name]: resolved }, 'user', { readOnly: true })
  }
  return [...rows.values()]
}

/** `edit` answers the new content, or why it refuses. */
async function editConfig(path: string, edit: (config: JsonRecord) => JsonRecord | Error): Promise<void> {
  // `changeConfig` knows just new content or no change, so the reason for a refusal is carried out
  // of the callback in this variable.
  let refusal: Error | undefined
  const { outcome } = await changeConfig(path, (config) => {
    const edited = edit(config)
    return edited instanceof Error ? void (refusal = edited) : edited
  })
  // Has to come before the outcome check: a refused edit ends as `unchanged`, which would
  // otherwise be reported as a failed write.
  if (refusal) throw refusal
  if (outcome !== 'written') throw new Error(`${path} could not be ${outcome === 'unreadable' ? 'read' : 'written'}.`)
}

/**
 * Edits the file that decides. A named account gets the shared file's servers again before each use, so those are
 * changed in the shared file: in the account's own, the change would be undone at once.
 */
async function editDecidingConfig(
  { env, normalEnv }: McpContext,
  decides: (shared: JsonRecord) => boolean,
  edit: (config: JsonRecord) => JsonRecord,
): Promise<void> {
  const own = claudeConfigPath(env)
  const shared = normalEnv && claudeConfigPath(normalEnv)
  // Without a normal environment, or when the shared file has no say in the matter, the account's
  // own file is changed.
  if (!shared || !decides(await readJsonFile(shared, {}))) return editConfig(own, edit)
  await editConfig(shared, edit)
  // Brings the change into the account's file right away. If both paths are the same file, there
  // is nothing to carry.
  await carrySharedConfig(shared, own)
}

/**
 * Edits a server of the person's configuration. False when it isn't there, as for a server of the project's own file.
 */
async function editOwnServers(
  context: McpContext,
  { name, scope }: McpServerRef,
  edit: (servers: JsonRecord) => JsonRecord,
): Promise<boolean> {
  const cwd = scope === 'project' ? context.cwd : null
  // With project scope but no folder there is no entry, so the server isn't found and the answer
  // is false.
  const holderOf = (config: JsonRecord) => (scope === 'user' ? config : entryOf(config, cwd))
  // An own-property test, so that a server named `constructor` isn't found on the prototype.
  const hasServer = (config: JsonRecord) => Object.hasOwn(serversOf(holderOf(config)), name)
  if (!hasServer(await readJsonFile(claudeConfigPath(context.env), {}))) {
    // A user server has no other place to be, so this is an error. A project server may still be
    // in `.mcp.json`, and false sends the caller there.
    if (scope === 'user') throw noSuchServer(name)
    return false
  }
  // `hasServer` also picks the file: if the shared one has the server, that one is edited. The
  // servers passed to `edit` are read again from the chosen file, not taken from the check above.
  await editDecidingConfig(context, hasServer, (config) => {
    const change = { mcpServers: edit(serversOf(holderOf(config))) }
    return cwd === null ? { ...config, ...change } : withEntry(config, cwd, change)
  })
  return true
}

const without = (servers: JsonRecord, name: string) =>
  Object.fromEntries(Object.entries(servers).filter(([other]) => other !== name))

/**
 * Reads the first `Status:` line. `Status: Needs authentication` gives `signed-out` and `Status: ✓
 * Connected` gives `signed-in`; a failed connection or no such line says nothing about the login
 * and gives `unknown`. `Connected` is matched as a whole word with its capital, so `Disconnected`
 * doesn't count.
 */
export function parseServerStatus(output: string): McpAuthStatus {
  const status = /^\s*Status:(.*)$/m.exec(output)?.[1] ?? ''
  return /needs auth/i.test(status) ? 'signed-out' : /\bConnected\b/.test(status) ? 'signed-in' : 'unknown'
}

export const claudeMcp: McpSupport = {
  list,
  addScopes: projectFile.addScopes,
  projectWritesShared: true,
  async add(context, ref, server) {
    if (ref.scope === 'project') return projectFile.add(context, ref, server)
    // Goes straight to the account's own file, because carrying leaves servers that the account
    // added itself in place. The test for an existing name runs inside the edit, so it sees the
    // current content.
    await editConfig(claudeConfigPath(context.env), (config) =>
      Object.hasOwn(serversOf(config), ref.name)
        ? serverExists(ref.name)
        : { ...config, mcpServers: { ...serversOf(config), [ref.name]: encodeServer(server) } },
    )
  },
  async change(context, ref, change) {
    const isOwn = await editOwnServers(context, ref, (servers) => {
      const edits = specEdits({ describe: describeServer, encode: encodeServer }, servers[ref.name], change)
      // Edits are laid over the old definition, so keys that the edit doesn't mention survive. An
      // edit with the value undefined removes its key: `{command, env}` with `env` undefined
      // becomes `{command}`.
      const changed = Object.entries({ ...recordOf(servers[ref.name]), ...Object.fromEntries(edits) })
      return { ...servers, [ref.name]: Object.fromEntries(changed.filter(([, value]) => value !== undefined)) }
    })
    if (!isOwn) await projectFile.change(context, ref, change)
  },
  async remove(context, ref) {
    if (!(await editOwnServers(context, ref, (servers) => without(servers, ref.name)))) {
      await projectFile.remove(context, ref)
    }
  },
  // The program turns servers off for one project only, so without a folder all are on.
  async setEnabled(context, { name }, enabled) {
    const { cwd } = context
    if (cwd === null) return
    // The shared file decides when its entry for this folder is one that gets carried, since
    // carrying overwrites the account's switches.
    const isCarried = (shared: JsonRecord) => isWorthCarrying(entryOf(shared, cwd) ?? {})
    await editDecidingConfig(context, isCarried, (config) => {
      // The name is taken out of both lists, because `list` treats a name in either as off.
      // Turning off `db` with `x` already off gives `[x, db]`; repeating it adds no second `db`,
      // and turning it on leaves `[x]`.
      const others = (key: string) => listOf(entryOf(config, cwd)?.[key]).filter((other) => other !== name)
      const disabledMcpServers = [...others('disabledMcpServers'), ...(enabled ? [] : [name])]
      return withEntry(config, cwd, { disabledMcpServers, disabledMcpjsonServers: others('disabledMcpjsonServers') })
    })
  },
  toolKey: ruleName,
  async disabledTools(context, { name }) {
    // Rules have the form `mcp__server__tool`. For a server `my server`, the rule
    // `mcp__my_server__search` yields the tool `search`.
    const server = `mcp__${ruleName(name)}`
    const rules = settingsOf(context).flatMap(({ permissions }) => listOf(recordOf(permissions)?.deny).filter(isText))
    // A rule for the bare server or with `__*` denies the whole server, so single tools no longer
    // matter.
    if (rules.includes(server) || rules.includes(`${server}__*`)) return 'all'
    return rules.flatMap((rule) => (rule.startsWith(`${server}__`) ? rule.slice(server.length + 2) : []))
  },
  launchState: { liveApply: true, tools: true },
  overlay({ serversOff, toolsOff }) {
    // The list of denied servers takes plain names only; the rules cover the others.
    const deniedMcpServers = serversOff.flatMap((serverName) =>
      ruleName(serverName) === serverName ? { serverName } : [],
    )
    const deny = [
      ...serversOff.map((server) => `mcp__${ruleName(server)}`),
      ...toolsOff.map(({ server, tool }) => `mcp__${ruleName(server)}__${tool}`),
    ]
    // Null when nothing is off, so that no empty settings are laid over the person's own.
    return deny.length > 0 ? { settings: { deniedMcpServers, permissions: { deny } } } : null
  },
  auth: {
    // `mcp list` would start every server.
    status: { per: 'server', args: (name) => ['mcp', 'get', name], parse: parseServerStatus },
    loginArgs: (name) => ['mcp', 'login', name],
    logoutArgs: (name) => ['mcp', 'logout', name],
  },
  managedConfigPath() {
    // Sits in the same folder as the managed settings, with the same fallback for platforms that
    // the table doesn't list.
    const path = join(managedDirs[process.platform] ?? '/etc/claude-code', 'managed-mcp.json')
    return existsSync(path) ? path : undefined
  },
}
