import { isAbsolute } from 'node:path'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import type { AgentAdapter, Environment } from '#backend/agents/adapters/agent-adapter.ts'
import { reachThisMachineDirectly } from '#backend/foundation/utilities/no-proxy.ts'
import type { AgentAuthEnvStore } from './auth-environment.ts'
import type { BridgeBundles } from './bridge-bundles.ts'
import { scriptStart } from './discovery/agent-program.ts'
import type { AgentPrograms } from './discovery/program-lookup.ts'
import { AgentNotInstalledError } from './launch-errors.ts'
import { readableOf, requireOpen, type StoredSecrets } from './readiness/stored-secrets.ts'
import { optionsWithStartUpModule, scriptHost } from './script-host.ts'

/** How to start an agent program that speaks the Agent Client Protocol on its standard input and output. */
export interface LaunchCommand {
  command: string
  args: string[]
  /** Variables that are added to the inherited environment. */
  env: Environment
}

export interface LaunchCommands {
  /**
   * The command for an agent. Null when no program is found, and the adapter has no environment of its own to start one
   * with.
   */
  buildLaunchCommand(adapter: AgentAdapter, options?: { omitRuntimeArgs?: boolean }): LaunchCommand | null
  /**
   * The whole environment in which the agent runs under an account. `extraEnv` is what the account brings. Fails while
   * anything that was entered for the agent can't be decrypted.
   */
  buildAgentEnv(adapter: AgentAdapter, launch: LaunchCommand | null, account?: AccountEnv): Environment
}

export interface AccountEnv {
  accountId?: string | null
  extraEnv?: Environment
  /** The agent runs already, or is only asked where its files are: it can then do without what can't be decrypted. */
  startsNothing?: boolean
}

export function createLaunchCommands({
  programs,
  bridges,
  authEnv,
  env: inherited = process.env,
}: {
  programs: Pick<AgentPrograms, 'resolve'>
  bridges: BridgeBundles
  authEnv: Pick<AgentAuthEnvStore, 'get'>
  env?: NodeJS.ProcessEnv
}): LaunchCommands {
  return {
    buildLaunchCommand(adapter, { omitRuntimeArgs = false } = {}) {
      const args = omitRuntimeArgs ? [] : [...adapter.args]
      if (adapter.bridge !== undefined) return bridgeCommand(adapter, adapter.bridge, args)
      const program = programs.resolve(adapter)
      if (program) {
        return { ...scriptStart(program.path, args), env: { ...program.env, ...adapter.env } }
      }
      if (!adapter.env) return null
      if (process.platform === 'win32' && !isAbsolute(adapter.command)) {
        // Windows looks for a bare name in the working folder first, and that is the repository.
        throw new AgentNotInstalledError(adapter.id, adapter.name, `${adapter.command} was not found on this computer.`)
      }
      return { command: adapter.command, args, env: adapter.env }
    },
    buildAgentEnv(adapter, launch, { accountId = null, extraEnv, startsNothing = false } = {}) {
      const open = (secrets: StoredSecrets) =>
        startsNothing ? readableOf(secrets) : requireOpen(secrets, adapter.name)
      if (adapter.closedEnv) open(adapter.closedEnv)
      return reachThisMachineDirectly({
        ...(inherited as Environment),
        ...launch?.env,
        ...open(authEnv.get(adapter.id, accountId)),
        ...extraEnv,
      })
    },
  }

  function bridgeCommand(adapter: AgentAdapter, bridge: string, args: string[]): LaunchCommand | null {
    const bundle = bridges.resolveBridgeBundlePath(bridge)
    try {
      const { command, startUpModule } = scriptHost()
      const env: Environment = {}
      if (startUpModule) env.NODE_OPTIONS = optionsWithStartUpModule(startUpModule, inherited.NODE_OPTIONS)
      Object.assign(env, adapter.prepareBridgeEnv?.(adapter), adapter.env)
      return { command, args: [bundle, ...args], env }
    } catch (err) {
      if (err instanceof AgentNotInstalledError) throw err
      return null
    }
  }
}

/**
 * All arguments of a launch. `env` is that of the account. Pass the adapter as `prepareLaunch` left it
 * (`withLaunchConfig`).
 */
export function buildAcpLaunchArgs(
  adapter: AgentAdapter,
  launch: Pick<LaunchCommand, 'args'> | null,
  { env = {}, overrides = {} }: { env?: Environment; overrides?: LaunchOverrides } = {},
): string[] {
  return [
    ...(launch?.args ?? adapter.args),
    ...(adapter.homeArgs?.(env) ?? []),
    ...(adapter.acpLaunchConfigArgs?.(overrides) ?? []),
  ]
}
