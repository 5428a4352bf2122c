import { homedir } from 'node:os'
import { resolve } from 'node:path'
import type { McpScope, McpTarget } from '#common/agents/mcp-servers.ts'
import type { AgentAdapter, Environment } from '#backend/agents/adapters/agent-adapter.ts'
import { noSuchServer } from '#backend/agents/adapters/mcp/mcp-support.ts'
import type { McpContext, McpServerRow, McpSupport } from '#backend/agents/adapters/mcp/mcp-support.ts'
import { accountSlotOf } from '../accounts.ts'
import type { AgentLaunching } from '../agent-launching.ts'
import { resolveTerminalCommand } from '../terminal-command.ts'
import type { CachePlace } from './target-cache.ts'

/** One agent's servers for an account and a folder, with all that is needed to work on them. */
export interface OpenTarget extends CachePlace {
  adapterId: string
  accountId: string | null
  adapter: AgentAdapter
  support: McpSupport
  context: McpContext
  /** Whether the person trusts the folder. The files of any other may start nothing. */
  isTrusted: boolean
}

export interface AgentCommand {
  command: string
  args: string[]
  cwd: string
  env: Environment
}

export interface McpTargets {
  /**
   * Opens an agent's servers. Null when the agent is unknown, or has no MCP support here. `forWrite` fails for an
   * account that is gone.
   */
  open(target: McpTarget, options?: { forWrite: boolean }): Promise<OpenTarget | null>
  /** One of the program's own MCP commands. */
  commandOf: (target: OpenTarget, args: readonly string[]) => AgentCommand
}

export interface McpTargetOptions {
  launching: Pick<AgentLaunching, 'getAdapterMap' | 'programs' | 'launchCommands' | 'accounts'>
  mayRunCodeOf: (folder: string) => Promise<boolean>
}

export function createMcpTargets({ launching, mayRunCodeOf }: McpTargetOptions): McpTargets {
  const { getAdapterMap, programs, launchCommands, accounts } = launching

  /** How to start the agent; null while its program is missing, since servers can be managed without it. */
  function findLaunchCommand(adapter: AgentAdapter) {
    return programs.isInstalled(adapter) ? launchCommands.buildLaunchCommand(adapter) : null
  }

  return {
    async open({ adapterId, cwd: folder, accountId: asked = null }, options) {
      const adapter = getAdapterMap().get(adapterId)
      const support = adapter?.mcp
      if (!adapter || !support) return null
      const accountId = accounts.scopes[options?.forWrite ? 'forWrite' : 'scope'](adapterId, asked)
      await Promise.all([programs.ready(), accounts.awaitReady(adapterId, accountId)])
      const extraEnv = accounts.spawnEnv(adapterId, accountId)
      const env = launchCommands.buildAgentEnv(adapter, findLaunchCommand(adapter), { accountId, extraEnv })
      const cwd = folder === null ? null : resolve(homedir(), folder)
      const normalEnv = accountId === null ? undefined : accounts.envOf(adapterId, null)
      const isTrusted = cwd === null || (await mayRunCodeOf(cwd))
      const context = { cwd, env, orvanePreTrusts: () => isTrusted, ...(normalEnv && { normalEnv }) }
      if (support.available?.(context) === false) return null
      return {
        adapterId,
        accountId,
        pair: accountSlotOf(adapterId, accountId),
        cwd,
        adapter,
        support,
        context,
        isTrusted,
      }
    },

    commandOf(target, args) {
      const { adapter, support, context } = target
      const name = support.auth?.program ?? adapter.terminalCommand ?? adapter.command
      const start = resolveTerminalCommand({ ...adapter, terminalCommand: name, pathBinaryName: name }, programs)!
      const extra = support.auth?.extraArgs?.(context) ?? []
      return {
        command: start.command,
        args: [...start.args, ...(adapter.homeArgs?.(context.env) ?? []), ...args, ...extra],
        cwd: workingFolderOf(target),
        env: { ...context.env, ...start.env },
      }
    },
  }
}

/**
 * The folder in which MCP commands run. Programs read and start what their working folder names, so they never run in
 * one that isn't trusted.
 */
export const workingFolderOf = ({ cwd, isTrusted }: OpenTarget) => (cwd !== null && isTrusted ? cwd : homedir())

export async function findRow(target: OpenTarget, name: string, scope?: McpScope): Promise<McpServerRow> {
  const rows = (await target.support.list(target.context)).filter(({ server }) => server.name === name)
  const row = rows.find(({ server }) => scope === undefined || server.scope === scope)
  if (!row) throw noSuchServer(name)
  return row
}
