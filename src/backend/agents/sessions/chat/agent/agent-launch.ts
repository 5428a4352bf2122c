import { SessionAccountUnknownError } from '#backend/agents/launch/launch-errors.ts'
import { programNotFound } from '#backend/agents/launch/program-not-found.ts'
import { buildAcpLaunchArgs } from '#backend/agents/launch/launch-command.ts'
import { accountSlotOf } from '#backend/agents/launch/accounts.ts'
import { withLaunchConfig } from '#backend/agents/adapters/overlays.ts'
import type { Environment } from '#backend/agents/adapters/agent-adapter.ts'
import type { LaunchCommand } from '#backend/agents/launch/launch-command.ts'
import type { AgentProcessLaunch, ChatLaunchOptions } from '../session-launch.ts'
import type { ChatSession } from '../state.ts'
import { seedSpawnCapabilities } from './capabilities-snapshot.ts'

/** Puts together how the agent is started for this session and account. */
export async function prepareAgentLaunch(
  session: ChatSession,
  { resumeHandle, resumeSource, signIn }: ChatLaunchOptions,
): Promise<AgentProcessLaunch> {
  const { services, adapterId, accountId, worktreePath: cwd, launchOverrides: overrides } = session
  const { accounts, capabilities, launchCommands, signIns } = services
  const declared = await session.callbacks.admitLaunch(session)
  session.initializedAdapter = declared
  await accounts.awaitReady(adapterId, accountId)
  const commands = capabilities.cachedCommands(adapterId, cwd)
  seedSpawnCapabilities(session, capabilities.cached(adapterId, accountId), commands)
  // Both checks start the agent's program, and the person waits for them, so they run together.
  const [cliVersion] = await Promise.all([
    // Only a launch that depends on the version waits for it.
    declared.prepareLaunch ? services.programVersion(declared) : null,
    // A probe has had its own preflight, and a launch that signs in needs none.
    !session.ephemeralProbe && !signIn && signIns.assertSignedIn(declared, accountId),
  ])
  const slot = accountSlotOf(adapterId, accounts.effectiveAccount(adapterId, accountId))
  session.launchedAtGeneration = signIns.generation(slot)

  const command = launchCommands.buildLaunchCommand(declared)
  const baseEnv = environmentOf(session, command)
  const env = { ...baseEnv, ...(await services.agentEnvironment(session, baseEnv)) }
  if (!session.ephemeralProbe) {
    const { repoId } = session
    session.capabilityObserver = capabilities.observeSession({ adapter: declared, accountId, repoId, cwd })
  }
  session.cliVersion = cliVersion ?? session.cliVersion
  const prepared = await declared.prepareLaunch?.({
    cliVersion,
    resumeHandle,
    resumeSource,
    overrides,
    env,
    cwd,
    strategy: 'acp',
  })
  const adapter = prepared ? withLaunchConfig(declared, prepared) : declared
  session.initializedAdapter = adapter
  const preparedEnv = { ...env, ...prepared?.env }
  const mcp = mcpOverlayOf(session, preparedEnv)
  session.launchEnv = mcp.env?.(preparedEnv) ?? preparedEnv
  if (!command) throw programNotFound(adapter)
  const args = [...buildAcpLaunchArgs(adapter, command, { env: session.launchEnv, overrides }), ...(mcp.args ?? [])]
  return { command: command.command, args, env: session.launchEnv, cwd }
}

/** The MCP settings that make the session's switches hold. */
export function mcpOverlayOf(session: ChatSession, env: Environment) {
  const { services, initializedAdapter: adapter, accountId, worktreePath: cwd, mcpSwitches: sessionSwitches } = session
  return services.launchMcp.overlayFor(adapter, 'acp', { accountId, cwd, env, sessionSwitches })
}

/**
 * The environment that the agent was launched with. After a restart the back end has to work it out again, because
 * secrets are not stored.
 */
export function rebuildLaunchEnv(session: ChatSession): Environment {
  const isKnown = Object.keys(session.launchEnv).length > 0
  if (isKnown) return session.launchEnv
  const command = session.services.launchCommands.buildLaunchCommand(session.initializedAdapter)
  return environmentOf(session, command, { startsNothing: true })
}

function environmentOf(
  session: ChatSession,
  command: LaunchCommand | null,
  { startsNothing = false } = {},
): Environment {
  const { services, initializedAdapter: adapter, adapterId, accountId, artifactsOn, artifactsEnv } = session
  return {
    ...services.launchCommands.buildAgentEnv(adapter, command, {
      accountId,
      extraEnv: services.accounts.spawnEnv(adapterId, accountId),
      startsNothing,
    }),
    ...(artifactsOn && artifactsEnv),
  }
}

/** Fails when what the launch was prepared from has changed since; asked right before the process starts. */
export function assertLaunchCurrent(session: ChatSession, launch: AgentProcessLaunch, isResume: boolean): void {
  const { initializedAdapter: adapter, services, retainedConversationScope, nativeHookLaunch } = session
  adapter.assertLaunchCurrent?.(launch.env)
  const scope = services.nativeHooks?.conversationScope(session, launch.env)
  // A resume must run under the account store that holds the conversation.
  if (isResume && adapter.conversationStore && (!retainedConversationScope || scope !== retainedConversationScope)) {
    throw new SessionAccountUnknownError()
  }
  session.conversationScopeAtSpawn = scope
  if (!nativeHookLaunch) return
  if (scope !== nativeHookLaunch.conversationScope) {
    throw new Error('The native hook conversation store changed while preparing the ACP launch')
  }
  if (!launch.command || !nativeHookLaunch.matches(launch)) {
    throw new Error('The native hook source changed while preparing the ACP launch')
  }
}
