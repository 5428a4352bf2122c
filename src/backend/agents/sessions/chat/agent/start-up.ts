import { randomBytes } from 'node:crypto'
import {
  methods,
  PROTOCOL_VERSION,
  type InitializeRequest,
  type InitializeResponse,
  type PromptResponse,
  type SessionModeState,
} from '@agentclientprotocol/sdk/unstable'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { toLaunchErrorWire } from '#backend/agents/launch/launch-error-wire.ts'
import { LaunchConversationMissingError } from '#backend/agents/launch/launch-errors.ts'
import { probeProcessIdentity } from '#backend/foundation/processes/identity.ts'
import type { DurableOrbiterRpc } from '#backend/terminals/orbiter-link/durable-rpc.ts'
import { toRpcId } from '#backend/terminals/orbiter-link/rpc-lines.ts'
import type { AdvertisedAuthMethod } from '#common/agents/auth-methods.ts'
import { recordOf } from '#common/json/read.ts'
import type { SessionConfigOption } from '#common/session/acp.ts'
import { connectAcpAgent } from '#backend/agents/sessions/acp/direct-connection.ts'
import { readLegacyModelState } from '#backend/agents/sessions/content/legacy-models.ts'
import { callAuthenticate, callWithStderr, messageOf } from './agent-calls.ts'
import { watchAgentProcess } from './agent-exit.ts'
import { assertLaunchCurrent, prepareAgentLaunch } from './agent-launch.ts'
import { startAgentProcess, type AgentProcess } from './agent-process.ts'
import { createClient } from './agent-requests.ts'
import { seedSpawnCapabilities } from './capabilities-snapshot.ts'
import { pointReattachedMcpUpstream } from '../orbiter/mcp-forwarder.ts'
import { decideArtifacts, getMcpServers, getSessionMeta } from '../options/mcp-servers.ts'
import {
  awaitStartupRequest,
  createOrbiterTransport,
  orbiterStartupSession,
  type OrbiterLink,
} from '../orbiter/orbiter-hosting.ts'
import { applyConfigState, applyModes, applyOverrides, rememberAgentDefaults } from '../options/picks.ts'
import { runOnPromptChain } from '../queue/prompt-dispatch.ts'
import type { InFlightPrompt } from '../queue/queued-prompt.ts'
import { readRecoverySnapshot, recoverySnapshotOf, restoreSession } from '../orbiter/recovery-snapshot.ts'
import { scheduleRestored } from '../queue/restored-queue.ts'
import type { ChatLaunchOptions } from '../session-launch.ts'
import { setState } from '../state-changes.ts'
import type { ChatSession } from '../state.ts'
import { stderrLines } from './stderr.ts'
import { resumeOrbiterSteering } from '../queue/steering.ts'
import { isOver, publishState } from '../stream.ts'
import { followTurn } from '../turn/turns.ts'
import { within } from '../within.ts'

/** Starts the agent, or takes up one that still runs, and opens its conversation. */
export async function initializeSession(
  session: ChatSession,
  adapter: AgentAdapter,
  options: ChatLaunchOptions = {},
): Promise<void> {
  const { resumeHandle, resumeMode = 'load', overrides = {} } = options
  session.historyEpochPending = resumeHandle !== undefined && !session.restored.updates?.length
  session.initializedAdapter = adapter
  session.launchOverrides = overrides
  session.mcpSwitches = overrides.mcpServers ?? {}
  decideArtifacts(session, overrides)
  if (resumeHandle !== undefined && resumeMode === 'load') session.recoveryPhase = 'reconnecting'
  try {
    const starting = startAgent(session, options)
    await (session.ephemeralProbe ? within(session.limits.probeMs, 'probe initialize', starting) : starting)
  } catch (err) {
    session.nativeHookLaunch?.close()
    await giveUpStart(session, err, options.orbiterReattach === true)
    throw err
  } finally {
    session.historyEpochPending = false
    session.recoveryPhase = undefined
  }
}

async function startAgent(session: ChatSession, options: ChatLaunchOptions): Promise<void> {
  const { services, ephemeralProbe } = session
  if (services.orbiters && !ephemeralProbe) await startInOrbiter(session, options)
  else await startAsChild(session, options)
  if (!session.ready) await openConversation(session, options)
}

/* Where the agent runs */

async function startAsChild(session: ChatSession, options: ChatLaunchOptions): Promise<void> {
  const launch = await prepareAgentLaunch(session, options)
  await openWorkspaceMcp(session, randomBytes(32).toString('base64url'))
  session.mcpPort = session.mcpServer?.port ?? 0
  assertNotStopped(session)
  assertLaunchCurrent(session, launch, options.resumeHandle !== undefined)
  session.nativeHookLaunch?.starting()
  let agent: AgentProcess
  try {
    agent = await startAgentProcess(launch)
  } catch (err) {
    session.nativeHookLaunch?.observe({ status: 'no-child' })
    throw err
  }
  session.nativeHookLaunch?.observe({ status: 'spawned' })
  session.agentProcess = agent
  void probeProcessIdentity(agent.pid).then((probe) => {
    if (probe.status === 'found') session.reportedAgentProcess = probe.identity
  })
  agent.onStderr(stderrLines(session))
  session.connection = connectAcpAgent(createClient(session), agent)
  watchAgentProcess(session, agent)
  session.attachedGate.open()
}

async function startInOrbiter(session: ChatSession, options: ChatLaunchOptions): Promise<void> {
  const { id: sessionId, adapterId, services } = session
  const launch = options.orbiterReattach ? undefined : await prepareAgentLaunch(session, options)
  assertNotStopped(session)
  const binding = await services.orbiters!.open({
    sessionId,
    adapterId,
    launch,
    assertLaunchCurrent(current) {
      assertLaunchCurrent(session, current, options.resumeHandle !== undefined)
      session.nativeHookLaunch?.starting()
    },
    recovery: { version: 1, state: recoverySnapshotOf(session) },
    onSpawnDisposition: (disposition) => session.nativeHookLaunch?.observe(disposition),
  })
  session.orbiterBinding = binding
  session.reportedAgentProcess = binding.record.agent
  await openWorkspaceMcp(session, binding.mcpToken)
  session.mcpPort = binding.mcpPort
  if (session.mcpServer) await pointReattachedMcpUpstream(session, binding, session.mcpServer.port)
  const link = createOrbiterTransport(session)
  const snapshot = options.orbiterReattach && readRecoverySnapshot(binding.record.recovery.state)
  if (!snapshot) return link.attach()
  restoreSession(session, snapshot)
  await resumeRunningAgent(session, link)
}

/** The agent has worked on alone. What it said meanwhile comes with the replay, after what waits for it was restored. */
async function resumeRunningAgent(session: ChatSession, { ledger, attach }: OrbiterLink): Promise<void> {
  session.holdsRecoveryWrites = false
  session.ready = true
  const turn = session.inFlightPrompt
  if (turn) {
    const answer = recoverTurnAnswer(session, ledger, turn)
    void runOnPromptChain(session, () => followTurn(session, turn, answer))
  }
  scheduleRestored(session)
  resumeOrbiterSteering(session)
  const { requestPermission } = methods.client.session
  const asked = [requestPermission, methods.client.elicitation.create, ...Object.keys(session.acpExtensions.requests)]
  ledger.restoreOpenRequests(asked)
  await attach()
  session.readyGate.open()
  publishState(session)
}

function recoverTurnAnswer(
  { orbiterBinding }: ChatSession,
  ledger: DurableOrbiterRpc,
  { rpcId }: InFlightPrompt,
): Promise<PromptResponse> {
  const { sessionId, incarnationId } = orbiterBinding!.scope
  const id = rpcId === undefined ? undefined : toRpcId(rpcId)
  // Only what was answered leaves the ledger.
  if (!id || !orbiterBinding!.db.getOrbiterLedgerEntry(sessionId, incarnationId, 'tx', id)) {
    return Promise.resolve({ stopReason: 'end_turn' })
  }
  return ledger.waitForRecoveredRequest(id) as Promise<PromptResponse>
}

async function openWorkspaceMcp(session: ChatSession, token: string): Promise<void> {
  const { services, ephemeralProbe } = session
  session.mcpToken = token
  if (!services.workspaceMcp || ephemeralProbe) return
  session.mcpServer = await services.workspaceMcp.open(session, token)
}

function assertNotStopped(session: ChatSession): void {
  if (session.stopRequested) throw new Error('The session was stopped while it started')
}

/* The conversation */

async function openConversation(session: ChatSession, options: ChatLaunchOptions): Promise<void> {
  const { services, adapterId, accountId, callbacks } = session
  const about = aboutClient(services.version)
  takeAgentFacts(session, (await startupRequest(session, methods.agent.initialize, about, 'initialize')) ?? {})
  services.signIns.rememberAdvertisedMethods(adapterId, session.authMethods)
  if (options.signIn) await callAuthenticate(session, options.signIn.methodId, options.signIn.meta)
  seedSpawnCapabilities(session, services.capabilities.cached(adapterId, accountId))

  const opening = openingOf(session, options)
  session.suppressLoadReplay = opening.method === methods.agent.session.load
  let response: unknown
  try {
    response = await startupRequest(session, opening.method, opening.params, opening.label)
  } catch (err) {
    const isMissing = opening.label !== 'newSession' && recordOf(err)?.code === resourceNotFound
    throw isMissing ? new LaunchConversationMissingError(messageOf(err)) : err
  } finally {
    session.suppressLoadReplay = false
  }
  const opened = orbiterStartupSession(session, opening, response)
  if (!opened?.sessionId) throw new Error(`${session.adapterName} opened no conversation`)
  session.acpSessionId = opened.sessionId
  const { modes, configOptions, models } = opened.answer
  applyModes(session, modes as SessionModeState | undefined)
  applyConfigState(session, configOptions as SessionConfigOption[] | undefined, readLegacyModelState(models))
  rememberAgentDefaults(session)
  const isFresh = opening.label === 'newSession'
  if (isFresh && (options.resumeHandle !== undefined || options.unwrittenConversation)) {
    callbacks.onFreshConversation?.(session.id, options.unwrittenConversation ?? false)
  }
  await applyOverrides(session, session.launchOverrides)
  becomeReady(session, isFresh ? 'initialized' : 'idle')
}

const resourceNotFound = -32002

const aboutClient = (version: string): InitializeRequest => ({
  protocolVersion: PROTOCOL_VERSION,
  clientInfo: { name: 'orvane', title: 'Orvane', version },
  clientCapabilities: {
    fs: { readTextFile: true, writeTextFile: true },
    terminal: false,
    elicitation: { form: {} },
    session: { configOptions: { boolean: {} }, compaction: {}, notices: {} },
    plan: {},
    subagents: {},
  },
})

/** In an Orbiter the request may have been sent by an earlier back end, and even answered. */
function startupRequest(session: ChatSession, method: string, params: object, label: string): Promise<unknown> {
  return callWithStderr(
    session,
    () => {
      const { transport, connection } = session
      if (!connection) throw new Error('Session not initialized')
      const request = transport.ledger?.resumeStartupRequest(method, params) ?? connection.request(method, params)
      return awaitStartupRequest(session, request, method, params, label)
    },
    label,
  )
}

function takeAgentFacts(session: ChatSession, answer: Partial<InitializeResponse>): void {
  const { agentCapabilities: offers = {}, authMethods = [], agentInfo, _meta } = answer
  const { promptCapabilities, mcpCapabilities, sessionCapabilities, loadSession } = offers
  session.authMethods = authMethods as AdvertisedAuthMethod[]
  session.agentPromptSupport = { ...promptCapabilities }
  session.agentMcpCapabilities = { http: mcpCapabilities?.http === true }
  session.agentSupportsLoad = loadSession === true
  session.agentSupportsResume = Boolean(sessionCapabilities?.resume)
  session.agentSupportsFork = Boolean(sessionCapabilities?.fork)
  session.agentListsSessions = Boolean(sessionCapabilities?.list)
  session.agentTakesDirectories = Boolean(sessionCapabilities?.additionalDirectories)
  session.agentAdvertisedSteering = Boolean(_meta?.steering ?? offers._meta?.steering)
  session.agentSupportsSteering = session.agentAdvertisedSteering
  session.cliVersion ??= agentInfo?.version
}

interface Opening {
  method: string
  params: { cwd: string; sessionId?: string }
  label: 'newSession' | 'loadSession' | 'resumeSession' | 'forkSession'
}

/** A conversation of which nothing is stored is loaded, so that the agent tells its history. */
function openingOf(session: ChatSession, { resumeHandle: sessionId, resumeMode }: ChatLaunchOptions): Opening {
  const { agentSupportsLoad, agentSupportsResume, historyEpochPending } = session
  const { session: requests } = methods.agent
  const base = conversationParams(session)
  if (sessionId === undefined) return { method: requests.new, params: base, label: 'newSession' }
  const params = { sessionId, ...base }
  if (resumeMode === 'fork') return { method: requests.fork, params, label: 'forkSession' }
  if (agentSupportsResume && !(agentSupportsLoad && historyEpochPending)) {
    return { method: requests.resume, params, label: 'resumeSession' }
  }
  if (agentSupportsLoad) return { method: requests.load, params, label: 'loadSession' }
  return { method: requests.new, params: base, label: 'newSession' }
}

/** What every request carries that opens a conversation. */
export function conversationParams(session: ChatSession) {
  const { worktreePath: cwd, descriptor, agentTakesDirectories } = session
  const additionalDirectories = [...descriptor.additionalDirectories]
  return {
    cwd,
    ...(agentTakesDirectories && additionalDirectories.length > 0 && { additionalDirectories }),
    mcpServers: getMcpServers(session),
    _meta: getSessionMeta(session),
  }
}

function becomeReady(session: ChatSession, state: 'initialized' | 'idle'): void {
  session.ready = true
  session.holdsRecoveryWrites = false
  session.transport.persistRecovery()
  const { launched, firstStderr } = session.startTiming
  const ms = Date.now() - launched
  session.logger.info('chat session ready', {
    sessionId: session.id,
    adapterId: session.adapterId,
    ms,
    ...(firstStderr && { firstStderrMs: firstStderr - launched }),
  })
  setState(session, state)
  scheduleRestored(session)
  session.readyGate.open()
}

/** Nothing of a failed start is left running. An agent that ran before it goes on. */
async function giveUpStart(session: ChatSession, err: unknown, isReattach: boolean): Promise<void> {
  if (session.isLetGo) return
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
  if (isOver(session.state)) return
  session.lastError = toLaunchErrorWire(err)
  setState(session, 'errored')
}
