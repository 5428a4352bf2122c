/*
 * Starts the agent of a chat session, as a child process or inside an Orbiter, and cleans up when
 * that fails. initializeSession puts the options on the session, startAgent picks the road and
 * opens the conversation unless the session is ready by then, and giveUpStart takes back a failed
 * start. The steps hand their results on through fields of the session. It can be stopped while a
 * step is awaited, so the stop check is repeated between them.
 */
import { randomBytes } from 'node:crypto'
import { isOver } from '#common/session/state.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { toLaunchErrorWire } from '#backend/agents/launch/launch-error-wire.ts'
import { blameOldProgram } from '#backend/agents/launch/old-program.ts'
import { connectAcpAgent } from '#backend/agents/sessions/acp/direct-connection.ts'
import { decideArtifacts } from '../options/mcp-servers.ts'
import { settleLostTurn } from '../orbiter/lost-turn.ts'
import { pointReattachedMcpUpstream } from '../orbiter/mcp-forwarder.ts'
import { assertNotStopped, createOrbiterTransport } from '../orbiter/orbiter-hosting.ts'
import { resumeRunningAgent } from '../orbiter/reattach.ts'
import { readRecoverySnapshot, recoverySnapshotOf, restoreSession } from '../orbiter/recovery-snapshot.ts'
import type { AgentProcessLaunch, ChatLaunchOptions } from '../session-launch.ts'
import { setState } from '../state-changes.ts'
import type { ChatSession } from '../state.ts'
import { within } from '../within.ts'
import { watchAgentProcess } from './agent-exit.ts'
import { assertLaunchCurrent, prepareAgentLaunch } from './agent-launch.ts'
import { startAgentProcess, type AgentProcess } from './agent-process.ts'
import { createClient } from './agent-requests.ts'
import { openConversation } from './open-conversation.ts'
import { trackRunningProcess } from './running-process.ts'
import { stderrLines } from './stderr.ts'
import type { NativeHooks } from '../session-services.ts'

/** Starts the agent, or takes up one that still runs, and opens its conversation. */
export async function initializeSession(
  session: ChatSession,
  adapter: AgentAdapter,
  options: ChatLaunchOptions = {},
): Promise<void> {
  const { resumeHandle, resumeMode = 'load', overrides = {} } = options
  // A handle without stored updates means that the history is still to be told, which makes
  // openingOf prefer session/load. The finally clears it, as it holds for this start alone.
  session.historyEpochPending = resumeHandle !== undefined && session.persistedUpdates.length === 0
  session.initializedAdapter = adapter
  session.launchOverrides = overrides
  // Starts as the same object as launchOverrides, but may be replaced during the start;
  // openConversation applies it until it stays the same.
  session.wantedOverrides = overrides
  session.mcpSwitches = overrides.mcpServers ?? {}
  decideArtifacts(session, overrides)
  if (resumeHandle !== undefined && resumeMode === 'load') session.recoveryPhase = 'reconnecting'
  try {
    const starting = startAgent(session, options)
    // Only a probe has a time limit here.
    await (session.ephemeralProbe ? within(session.limits.probeMs, 'probe initialize', starting) : starting)
  } catch (cause) {
    // Read before giveUpStart, which sets stopRequested itself. A stop, a probe or a reattach says
    // nothing about the age of the program, so its version isn't asked for then.
    const isOwnFailure = !session.stopRequested && !session.ephemeralProbe && !options.orbiterReattach
    const err = isOwnFailure ? await blameOldProgram(cause, adapter, session.services.programVersion) : cause
    session.nativeHookLaunch?.close()
    await giveUpStart(session, err, options.orbiterReattach === true)
    throw err
  } finally {
    session.historyEpochPending = false
    session.persistedUpdates = []
    session.recoveryPhase = undefined
  }
}

async function startAgent(session: ChatSession, options: ChatLaunchOptions): Promise<void> {
  const { services, ephemeralProbe } = session
  // A probe runs as a child even where Orbiters are available.
  if (services.orbiters && !ephemeralProbe) await startInOrbiter(session, options)
  else await startAsChild(session, options)
  // Taking up a running agent can leave the session ready. Another initialize and opening request
  // would then reach an agent that is already in a conversation.
  if (!session.ready) await openConversation(session, options)
}

async function prepareLaunch(session: ChatSession, options: ChatLaunchOptions): Promise<AgentProcessLaunch> {
  const prepared = await prepareAgentLaunch(session, options)
  session.readsMcpToken = session.initializedAdapter.acpExpandsMcpVariables === true
  const launch = { ...prepared, readsMcpToken: session.readsMcpToken }
  const hooked = session.ephemeralProbe ? undefined : await session.services.nativeHooks?.prepare(session, launch)
  // Without hooks the launch goes on as prepared. With them, their environment replaces the
  // prepared one, on the session and in the launch alike.
  if (!hooked) return launch
  session.nativeHookLaunch = hooked.launch
  session.nativeHookRun = hooked.launch?.run
  session.launchEnv = hooked.env
  return { ...launch, env: hooked.env }
}

function attachNativeHooks(
  session: ChatSession,
  process: Parameters<NativeHooks['attach']>[2],
  isReattach = false,
): void {
  const { id, nativeHookRun, services } = session
  // Not awaited, so the start goes on while the hooks attach.
  if (nativeHookRun) void services.nativeHooks?.attach(id, nativeHookRun, process, isReattach)
}

async function startAsChild(session: ChatSession, options: ChatLaunchOptions): Promise<void> {
  const launch = await prepareLaunch(session, options)
  // The token has to exist before the process does, because the environment may carry it as
  // MCP_TOKEN. The 32 random bytes become 43 characters of base64url.
  await openWorkspaceMcp(session, randomBytes(32).toString('base64url'))
  session.mcpPort = session.mcpServer?.port ?? 0
  // Checked after the awaits above and right before the spawn, as from then on there is a process
  // to end.
  assertNotStopped(session)
  assertLaunchCurrent(session, launch, options.resumeHandle !== undefined)
  session.nativeHookLaunch?.starting()
  let agent: AgentProcess
  try {
    const { env, readsMcpToken } = launch
    agent = await startAgentProcess({
      ...launch,
      env: { ...env, ...(readsMcpToken && { MCP_TOKEN: session.mcpToken }) },
    })
  } catch (err) {
    // After starting(), the hook launch hears how the spawn went: no-child here, spawned below.
    session.nativeHookLaunch?.observe({ status: 'no-child' })
    throw err
  }
  session.nativeHookLaunch?.observe({ status: 'spawned' })
  // Stored before the next stop check, so that giveUpStart finds the process and ends it if the
  // session was stopped during the spawn.
  session.agentProcess = agent
  attachNativeHooks(session, { pid: agent.pid })
  void trackRunningProcess(session, agent)
  agent.onStderr(stderrLines(session))
  assertNotStopped(session)
  session.connection = connectAcpAgent(createClient(session), agent)
  watchAgentProcess(session, agent)
  session.attachedGate.open()
}

async function startInOrbiter(session: ChatSession, options: ChatLaunchOptions): Promise<void> {
  const { id: sessionId, adapterId, services } = session
  // On a reattach the agent is expected to run already, so nothing is prepared and launch stays
  // undefined.
  const launch = options.orbiterReattach ? undefined : await prepareLaunch(session, options)
  if (launch) await settleLostTurn(session, options)
  assertNotStopped(session)
  const binding = await services.orbiters!.open({
    sessionId,
    adapterId,
    launch,
    // Relies on launch being there, so it may be called only for an Orbiter that starts an agent,
    // not on a reattach.
    assertLaunchCurrent() {
      assertLaunchCurrent(session, launch!, options.resumeHandle !== undefined)
      session.nativeHookLaunch?.starting()
    },
    recovery: { version: 1, state: recoverySnapshotOf(session) },
    onSpawnDisposition: (disposition) => session.nativeHookLaunch?.observe(disposition),
  })
  // On the session before the next stop check, so that giveUpStart can stop or detach it when a
  // later step fails.
  session.orbiterBinding = binding
  session.reportedAgentProcess = binding.record.agent
  assertNotStopped(session)
  // Unlike for a child, the token and the port come from the binding. The server opened here has a
  // port of its own, to which the upstream is pointed afterwards.
  await openWorkspaceMcp(session, binding.mcpToken)
  session.mcpPort = binding.mcpPort
  if (session.mcpServer) await pointReattachedMcpUpstream(session, binding, session.mcpServer.port)
  const link = createOrbiterTransport(session)
  const snapshot = options.orbiterReattach && readRecoverySnapshot(binding.record.recovery.state)
  if (snapshot) restoreSession(session, snapshot)
  const { agent } = binding.record
  if (agent) attachNativeHooks(session, { ...agent, incarnationId: binding.scope.incarnationId }, Boolean(snapshot))
  // Without a snapshot, which a reattach may lack too, the link is only attached, and startAgent
  // goes on to open the conversation.
  if (!snapshot) return link.attach()
  await resumeRunningAgent(session, link)
}

async function openWorkspaceMcp(session: ChatSession, token: string): Promise<void> {
  const { services, ephemeralProbe } = session
  // Kept even when no server is opened, since startAsChild may still put it into the agent's
  // environment.
  session.mcpToken = token
  if (!services.workspaceMcp || ephemeralProbe || session.initializedAdapter.acpIgnoresMcpServers) return
  session.mcpServer = await services.workspaceMcp.open(session, token)
}

/** Ends what a failed start has left running. An agent that ran before it goes on. */
async function giveUpStart(session: ChatSession, err: unknown, isReattach: boolean): Promise<void> {
  if (session.isLetGo) return
  // Set before the cleanup, because parts of the start may still be running, such as a probe that
  // ran out of time. They are to end at their next stop check.
  session.stopRequested = true
  const { orbiterBinding: binding, logger, id: sessionId } = session
  session.readyGate.fail(err as Error)
  session.connection = null
  session.transport.detach()
  session.mcpServer?.stop()
  session.mcpServer = null
  await session.agentProcess?.end(0)
  session.orbiterBinding = undefined
  if (binding && !isReattach) {
    await binding.stop().catch((cause: unknown) => {
      logger.warn('the Orbiter of a failed start could not be stopped', { sessionId, err: cause })
    })
  } else {
    await binding?.detach()
  }
  // The start may have failed because the session is being stopped, which is no error.
  await session.orbiterStopTask?.catch(() => {})
  // A stop may have brought the session to its end meanwhile, and that state must not be
  // overwritten with errored.
  if (isOver(session.state)) return
  session.lastError = toLaunchErrorWire(err)
  setState(session, 'errored')
}
