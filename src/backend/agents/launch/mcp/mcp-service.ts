/*
 * Lists, changes and switches an agent's MCP servers, probes their tools and handles their
 * sign-ins. Each call opens a target first: plain reads answer null if there is none, while the
 * others go through `open` and throw. A change is made through the adapter's `support`, in the
 * switch table or in both, and then `announce` drops stale caches, sends the event and calls the
 * change hook. For agents with a `launchState`, switches are stored in the table and laid over the
 * agent's configuration when servers are shown; for the others the configuration itself is
 * written.
 */
import type { McpAuthStatus, McpCopy, McpListing, McpLogin, McpScope } from '#common/agents/mcp-servers.ts'
import type {
  McpServerAddress,
  McpServerSpec,
  McpTarget,
  McpToggle,
  McpToolListing,
} from '#common/agents/mcp-servers.ts'
import { invalidRequest } from '#common/server/coded-error.ts'
import { fillInVariables } from '#backend/agents/adapters/mcp/fill-in-variables.ts'
import type { McpServerRow } from '#backend/agents/adapters/mcp/mcp-support.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { McpSwitchStore } from '#backend/storage/tables/mcp-switches.ts'
import { createMcpAuthStatuses, runAgentCommand } from './auth-status.ts'
import { validateServerChange, validateServerDefinition, validateServerName } from './definitions.ts'
import { describeFailure, findErrorLine } from './failures.ts'
import type { McpLogins } from './logins.ts'
import type { ProbeResult } from './probe-tools.ts'
import { readStoredSwitches } from './session-switches.ts'
import { createTargetCache } from './target-cache.ts'
import { findRow, workingFolderOf, type McpTargets, type OpenTarget } from './targets.ts'

/** Shows and changes the MCP servers in agents' own configuration, which stays the truth and is read anew each time. */
export interface AgentMcpService {
  /**
   * Null means that the target can't be opened. A configuration that can't be read gives a listing
   * with `readError` instead.
   */
  listMcpServers: (target: McpTarget) => Promise<McpListing | null>
  setMcpEnabled: (toggle: McpToggle) => Promise<void>
  /** Adds a server. With `replace`, the server is there already, and keeps what the definition leaves out. */
  addMcpServer: (
    input: McpTarget & { name?: unknown; scope: McpScope; definition?: unknown; replace?: boolean },
  ) => Promise<void>
  copyMcpServer: (copy: McpCopy) => Promise<void>
  removeMcpServer: (ref: McpServerAddress) => Promise<void>
  listMcpTools: (ref: McpServerAddress, force: boolean) => Promise<McpToolListing | null>
  listMcpAuthStatus: (target: McpTarget, force: boolean) => Promise<Record<string, McpAuthStatus> | null>
  startMcpLogin: (ref: McpServerAddress) => Promise<McpLogin>
  logoutMcpServer: (ref: McpServerAddress) => Promise<void>
}

export interface AgentMcpOptions {
  targets: McpTargets
  logins: McpLogins
  db: McpSwitchStore
  events: BackendEventEmitter
  logger: ScopedLogger
  /** `cwd` is null when every folder is concerned. */
  onMcpChanged: (change: { adapterId: string; accountId: string | null; cwd: string | null }) => void
}

const toolsLifetimeMs = 5 * 60_000
const allTransports = ['stdio', 'http', 'sse'] as const
const untrustedFolder = 'This server comes from a folder that is not trusted. Trust the folder first.'

export function createAgentMcpService(options: AgentMcpOptions): AgentMcpService {
  const { targets, logins, db, events, logger, onMcpChanged } = options
  // Holds what the servers answered, without regard to switches; `listMcpTools` adds those on each
  // call.
  const probes = createTargetCache<ProbeResult>(toolsLifetimeMs)
  const statuses = createMcpAuthStatuses(targets, logger)

  async function open(target: McpTarget): Promise<OpenTarget> {
    const opened = await targets.open(target, { forWrite: true })
    if (!opened) throw invalidRequest(`The MCP servers of ${target.adapterId} cannot be managed here`)
    return opened
  }

  // To be called once the change is made, because it has caches dropped and others told to read
  // again. A change made for one folder is still announced for all of them when the adapter sets
  // `projectWritesShared`.
  function announce(target: OpenTarget, verb: string, scope: McpScope, { everywhere = true, keepCaches = false } = {}) {
    const { adapterId, accountId, pair, support } = target
    const cwd = everywhere || support.projectWritesShared ? null : target.cwd
    logger.info(`mcp server ${verb}`, { adapterId, scope })
    if (!keepCaches) for (const cache of [probes, statuses]) cache.drop({ pair, cwd })
    events.emit('mcp-servers-changed', { adapterId, cwd, accountId })
    // The change has already been made, so a hook that throws is logged and the caller still sees
    // success.
    try {
      onMcpChanged({ adapterId, accountId, cwd })
    } catch (err) {
      logger.warn('mcp change hook failed', { adapterId, err })
    }
  }

  const addMcpServer: AgentMcpService['addMcpServer'] = async ({ scope, ...input }) => {
    const name = validateServerName(input.name)
    const target = await open(input)
    const { support, context } = target
    const requireTransport = ({ transport }: Pick<McpServerSpec, 'transport'>) => {
      // An adapter that names no transports is taken to run all three.
      if ((support.transports ?? allTransports).includes(transport)) return
      throw invalidRequest(`This agent cannot run a ${transport} MCP server`)
    }
    if (input.replace) {
      // The present spec is needed for the check: whoever sends the change may leave out members
      // and single entries, and these are filled in from it.
      const { server, spec: before } = await findRow(target, name, scope)
      if (!support.change || server.readOnly) throw invalidRequest(`MCP server "${name}" cannot be changed here`)
      const change = validateServerChange(before, input.definition)
      requireTransport(change)
      await support.change(context, { name, scope }, change)
      return announce(target, 'changed', scope, { everywhere: scope === 'user' })
    }
    const spec = validateServerDefinition(input.definition)
    requireTransport(spec)
    // `addScopesOf` gives no scopes without `add`, so the first test refuses nothing more; it lets
    // the type checker see that `support.add` exists below.
    if (!support.add || !addScopesOf(target).includes(scope)) {
      throw invalidRequest(`MCP servers cannot be added at ${scope} scope here`)
    }
    await support.add(context, { name, scope }, spec)
    announce(target, 'added', scope, { everywhere: scope === 'user' })
  }

  async function switchTool(target: OpenTarget, { name, scope: asked, enabled }: McpToggle, tool: string) {
    const { support, context, adapterId, accountId } = target
    // The scope of the row that was found is used from here on, not the one asked for.
    const ref = { name, scope: (await findRow(target, name, asked)).server.scope }
    // The key is what gets stored and compared, not the tool's name as shown. `listMcpTools` must
    // derive it in the same way, or a stored switch would match no tool.
    const key = support.toolKey?.(tool) ?? tool
    if (support.launchState?.tools) {
      // Enabling lifts only the stored switch. A block in the agent's settings would still hold
      // the tool off, so the call fails instead of seeming to work.
      if (enabled && blocks(await support.disabledTools?.(context, ref), key)) {
        throw invalidRequest(`"${tool}" is blocked in the agent's own settings`)
      }
      // Stored without a folder, which fits the announcement below: by default it concerns every
      // folder.
      db.setMcpSessionTool({ adapterId, accountId, cwd: null }, name, key, enabled)
    } else {
      if (!support.setToolEnabled) throw invalidRequest(`Adapter ${adapterId} cannot switch MCP tools`)
      await support.setToolEnabled(context, ref, key, enabled)
    }
    // The probed tools are the same after a switch, so there is no need to connect to the server
    // again.
    announce(target, 'tool toggled', ref.scope, { keepCaches: true })
  }

  async function switchServer(target: OpenTarget, { name, scope, level, enabled }: McpToggle) {
    const { context, support } = target
    const { launchState, setEnabled } = support
    const { server } = await findRow(target, name, scope)
    // The level decides where the switch is stored, with a null folder for `global` and this
    // folder otherwise. One that differs from the row's would store it for the wrong range.
    if (server.toggleLevel !== level) {
      throw invalidRequest(`MCP server "${name}" is toggled at ${server.toggleLevel} level, not ${level}`)
    }
    // The configuration is written if there are no stored switches, or if it has the server off
    // and a launch can't force it on. Without `forceOn`, turning off a running server is only
    // stored, while turning on one that the configuration has off is both stored and written.
    const needsWrite = !launchState || (enabled && !server.enabled && !launchState.forceOn)
    if (!server.toggleable || (needsWrite && !setEnabled)) {
      throw invalidRequest(`MCP server "${name}" cannot be toggled here`)
    }
    // Stored even when the configuration is written as well, since an earlier stored `false` would
    // otherwise go on winning over it.
    if (launchState) db.setMcpSessionServer({ ...target, cwd: level === 'global' ? null : target.cwd }, name, enabled)
    // `setEnabled` exists here: the check above has refused the case where it is needed and
    // missing.
    if (needsWrite) await setEnabled!(context, { name, scope: server.scope }, enabled)
    announce(target, 'toggled', server.scope, { everywhere: level === 'global' })
  }

  async function probe(target: OpenTarget, { server, spec }: McpServerRow, force: boolean): Promise<ProbeResult> {
    if (!spec) return { probed: false, error: 'This server has no connection details.' }
    const isUntrusted = isFromUntrustedFolder(target, server)
    // Probing a stdio server would run a command that the folder chose. An http or sse server may
    // still be probed, but its variables are left unfilled below.
    if (spec.transport === 'stdio' && isUntrusted) return { probed: false, error: untrustedFolder }
    // The details are part of the key: the file is edited by hand and by the program too.
    const subKey = JSON.stringify([server.scope, server.name, spec])
    // `force` skips only this lookup; a successful result is stored all the same.
    const cached = force ? undefined : probes.get(target, subKey)
    if (cached) return cached
    const store = probes.beginRead(target, subKey)
    const { probeTools } = await import('./probe-tools.ts')
    const { env } = target.context
    // A cloned repository could name any secret of the environment, and an address to send it to.
    const cwd = workingFolderOf(target)
    const called = isUntrusted ? spec : fillInVariables(spec, env, cwd)
    const result = await probeTools(called, { cwd, env })
    // Failures aren't kept, so the next call tries the server again.
    if (result.probed) store(result)
    return result
  }

  /** Finds a server and checks that its name may go on the program's command line. */
  async function openForCommand(ref: McpServerAddress) {
    const target = await open(ref)
    const { server } = await findRow(target, validateServerName(ref.name), ref.scope)
    // Applies to every transport, unlike in `probe`, as the agent's program itself is about to be
    // run for this server.
    if (isFromUntrustedFolder(target, server)) throw invalidRequest(untrustedFolder)
    return { target, server, auth: target.support.auth }
  }

  return {
    async listMcpServers(asked) {
      const target = await targets.open(asked)
      if (!target) return null
      const { launchState, transports: addTransports = allTransports } = target.support
      const facts = {
        addTransports,
        appliesLive: launchState?.liveApply === true,
        sessionSwitches: Boolean(launchState),
        toolSwitches: Boolean(launchState?.tools || target.support.setToolEnabled),
      }
      // Without a `launchState` the stored switches have no say, and the agent's own setting is
      // shown.
      const switches = new Map(launchState ? Object.entries(readStoredSwitches(db, target).servers) : [])
      const show = ({ server, spec }: McpServerRow) => {
        // Here the agent's configuration has the server off and no launch can force it on, so a
        // stored `true` must not make it look enabled.
        const isHeldOff = launchState && !launchState.forceOn && !server.enabled
        return {
          ...server,
          transport: spec?.transport ?? null,
          enabled: isHeldOff ? false : (switches.get(server.name) ?? server.enabled),
          ...(isHeldOff && server.toggleable && { offInAgentConfig: true as const }),
        }
      }
      try {
        return {
          ...facts,
          servers: (await target.support.list(target.context)).map(show),
          addScopes: addScopesOf(target),
        }
      } catch (err) {
        // The failure is part of the answer, so the page still gets the facts about the agent.
        // With no scopes listed, it offers no place to add a server.
        return { ...facts, servers: [], addScopes: [], readError: describeFailure(err) }
      }
    },

    async setMcpEnabled(toggle) {
      const target = await open(toggle)
      // Compared with undefined, so that an empty tool name isn't taken for a switch of the whole
      // server.
      await (toggle.tool === undefined ? switchServer(target, toggle) : switchTool(target, toggle, toggle.tool))
    },

    addMcpServer,

    async copyMcpServer({ from, to }) {
      const source = await open(from)
      const { server, spec } = await findRow(source, from.name, from.scope)
      if (!spec) throw invalidRequest('This server has no connection details.')
      // The page never saw the command, and the copy would run wherever the agent does.
      if (spec.transport === 'stdio' && isFromUntrustedFolder(source, server)) throw invalidRequest(untrustedFolder)
      // Goes through the normal way of adding, so the copy must pass the name, transport and scope
      // checks of the agent it goes to.
      await addMcpServer({ ...to, name: to.name ?? from.name, definition: spec })
    },

    async removeMcpServer({ name, scope, ...asked }) {
      const target = await open(asked)
      const { server } = await findRow(target, name, scope)
      if (!target.support.remove || server.readOnly) throw invalidRequest(`MCP server "${name}" cannot be removed here`)
      await target.support.remove(target.context, { name, scope })
      // Switches are stored by server name; left behind, they would apply to a later server of the
      // same name. Removal at user scope clears them with a null folder.
      db.forgetMcpSessionSwitches({ ...target, cwd: scope === 'user' ? null : target.cwd }, name)
      announce(target, 'removed', scope, { everywhere: scope === 'user' })
    },

    async listMcpTools({ name, scope, ...asked }, force) {
      const target = await targets.open(asked)
      if (!target) return null
      const { support, context } = target
      let read
      try {
        // If either read fails, the answer carries the error and no tools; the call itself doesn't
        // reject.
        read = await Promise.all([findRow(target, name, scope), support.disabledTools?.(context, { name, scope })])
      } catch (err) {
        return { probed: false, tools: [], error: describeFailure(err) }
      }
      const [row, blocked] = read
      const result = await probe(target, row, force)
      if (!result.probed) return { ...result, tools: [] }
      const { toolsOff } = readStoredSwitches(db, target)
      // A tool is on if neither side holds it off. With `a` blocked by the agent and `b` switched
      // off in the table, only `c` of `a`, `b` and `c` is enabled.
      const isOn = (key: string) =>
        !blocks(blocked, key) && !toolsOff.some((off) => off.server === name && off.tool === key)
      const tools = result.tools.map((tool) => ({ ...tool, enabled: isOn(support.toolKey?.(tool.name) ?? tool.name) }))
      return { probed: true, tools }
    },

    async listMcpAuthStatus(asked, force) {
      const target = await targets.open(asked)
      // Null says that the agent has no sign-in support or can't be opened; an empty record says
      // that no server listed has a sign-in.
      return target?.support.auth ? statuses.read(target, target.support.auth, force) : null
    },

    async startMcpLogin(ref) {
      const { target, server, auth } = await openForCommand(ref)
      const { name, scope } = server
      if (!auth || !server.auth) throw invalidRequest(`MCP server "${name}" has no sign-in`)
      return logins.start({
        server: { adapterId: target.adapterId, accountId: target.accountId, cwd: target.cwd, name, scope },
        auth,
        program: targets.commandOf(target, auth.loginArgs(name)),
        onSignedIn() {
          // Noted before the announcement, whose listeners may read at once. Dropping the caches
          // leaves this state in place, so it holds even if the program then answers `unknown`.
          statuses.remember(target, name, 'signed-in')
          announce(target, 'signed in', scope)
        },
      })
    },

    async logoutMcpServer(ref) {
      const { target, server, auth } = await openForCommand(ref)
      if (!server.auth?.canLogout || !auth?.logoutArgs) throw invalidRequest(`MCP server "${ref.name}" has no sign-out`)
      const run = await runAgentCommand(targets.commandOf(target, auth.logoutArgs(ref.name)))
      // `stderr` is put first because the first matching line is the one reported.
      if (run.exitCode !== 0)
        throw invalidRequest(findErrorLine(`${run.stderr}\n${run.stdout}`) ?? 'Signing out failed')
      // Replaces a remembered `signed-in`, which would otherwise show again whenever the program
      // gives no clear answer.
      statuses.remember(target, ref.name, 'signed-out')
      announce(target, 'signed out', server.scope)
    },
  }
}

/**
 * An adapter that can add servers but names no scopes gets `user` alone.
 */
const addScopesOf = ({ support, context }: OpenTarget): McpScope[] =>
  support.add ? (support.addScopes?.(context) ?? ['user']) : []

/**
 * Undefined means that nothing is blocked, and `all` covers keys that no list names.
 */
const blocks = (blocked: 'all' | string[] | undefined, key: string) =>
  blocked === 'all' || blocked?.includes(key) === true

/**
 * Trust in the folder matters for `project` servers alone; those of other scopes pass in any
 * folder.
 */
const isFromUntrustedFolder = ({ isTrusted }: OpenTarget, { scope }: { scope: McpScope }) =>
  scope === 'project' && !isTrusted
