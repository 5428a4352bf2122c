/*
 * Takes a connected session from its first ACP request to the point where prompts may run. The
 * initialize answer fills the capability fields on the session, and those fields decide with the
 * launch options which request opens the conversation. The modes and options the agent reports go
 * onto the session next, then the wanted overrides, and becomeReady ends the start. The order is
 * fixed, because the opening request and its params read what the initialize answer has set.
 */
import {
  methods,
  PROTOCOL_VERSION,
  type InitializeRequest,
  type InitializeResponse,
} from '@agentclientprotocol/sdk/unstable'
import { readAdvertisedMethods } from '#backend/agents/launch/auth-methods.ts'
import { LaunchConversationMissingError } from '#backend/agents/launch/launch-errors.ts'
import { readLegacyModelState } from '#backend/agents/sessions/content/legacy-models.ts'
import { recordOf } from '#common/json/read.ts'
import { rpcCodes } from '#common/json/rpc-codes.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import { getMcpServers, getSessionMeta } from '../options/mcp-servers.ts'
import { applyOverrides } from '../options/overrides.ts'
import { applyConfigState, applyModes, rememberAgentDefaults } from '../options/reported-options.ts'
import { assertNotStopped, awaitStartupRequest, orbiterStartupSession } from '../orbiter/orbiter-hosting.ts'
import { scheduleRestored } from '../queue/restored-queue.ts'
import type { ChatLaunchOptions } from '../session-launch.ts'
import { setState } from '../state-changes.ts'
import type { ChatSession } from '../state.ts'
import { emitUpdate } from '../stream.ts'
import { callAuthenticate, callWithStderr, messageOf } from './agent-calls.ts'
import { reportOpenedConversation } from './capabilities-snapshot.ts'

/** Initializes the agent, and opens a conversation or goes on with one. */
export async function openConversation(session: ChatSession, options: ChatLaunchOptions): Promise<void> {
  const { services, adapterId, callbacks } = session
  const about = aboutClient(services.version, session.initializedAdapter.acpClientMeta)
  // An agent that answers with nothing counts as one that offers nothing: the empty object turns
  // the capability flags false, so a resume handle without a fork ends in a new conversation.
  takeAgentFacts(session, (await startupRequest(session, methods.agent.initialize, about, 'initialize')) ?? {})
  services.signIns.rememberAdvertisedMethods(adapterId, session.authMethods)
  // Needs the connection that initialize has set up, and comes before the opening request, which
  // an agent may refuse without a sign-in.
  if (options.signIn) await callAuthenticate(session, options.signIn.methodId, options.signIn.meta)

  const opening = openingOf(session, options)
  // An ACP agent streams the history while session/load is still pending, so the flag has to be up
  // before the request leaves. The finally takes it down whether the request is answered or fails.
  session.suppressLoadReplay = opening.method === methods.agent.session.load
  let response: unknown
  try {
    response = await startupRequest(session, opening.method, opening.params, opening.label)
  } catch (err) {
    // A new conversation has no handle that could be unknown, so the same code from session/new
    // stays an ordinary error.
    const isMissing = opening.label !== 'newSession' && recordOf(err)?.code === rpcCodes.resourceNotFound
    throw isMissing ? new LaunchConversationMissingError(messageOf(err)) : err
  } finally {
    session.suppressLoadReplay = false
  }
  const opened = orbiterStartupSession(session, opening, response)
  // An absent or empty id ends the start before the id, modes and options below go onto the
  // session.
  if (!opened?.sessionId) throw new Error(`${session.adapterName} opened no conversation`)
  session.acpSessionId = opened.sessionId
  const { modes, configOptions, models } = opened.answer
  applyModes(session, modes)
  applyConfigState(session, configOptions, readLegacyModelState(models))
  // Runs on what the agent has just reported, before the overrides further down can change it.
  rememberAgentDefaults(session)
  // Judged by the request that went out, not by the options: a handle that the agent can neither
  // resume nor load also ends as newSession and counts as fresh.
  const isFresh = opening.label === 'newSession'
  reportOpenedConversation(session, isFresh)
  // A first start is fresh too, but has neither a handle nor an unwritten conversation, so nothing
  // is reported for it.
  if (isFresh && (options.resumeHandle !== undefined || options.unwrittenConversation)) {
    callbacks.onFreshConversation(session.id, options.unwrittenConversation ?? false)
    if (!options.unwrittenConversation) reportForgotten(session)
  }
  // The first prompt goes out right after this, and has to run with what was picked last.
  let applied: LaunchOverrides | undefined
  // The wanted overrides may be replaced while applyOverrides is awaited. The comparison is by
  // identity: if A is being applied and B is picked, the loop runs again with B, and it ends once
  // the object is still the same after the await. A change made inside the same object would go
  // unnoticed.
  while (applied !== session.wantedOverrides) {
    applied = session.wantedOverrides
    await applyOverrides(session, applied)
  }
  becomeReady(session, isFresh ? 'initialized' : 'idle')
}

const aboutClient = (version: string, meta: object | undefined): InitializeRequest => ({
  protocolVersion: PROTOCOL_VERSION,
  clientInfo: { name: 'orvane', title: 'Orvane', version },
  clientCapabilities: {
    fs: { readTextFile: true, writeTextFile: true },
    terminal: false,
    elicitation: { form: {} },
    session: { configOptions: { boolean: {} }, compaction: {}, notices: {} },
    plan: {},
    subagents: {},
    // Without it, agents that sign in through a terminal offer no way to.
    auth: { terminal: true },
    _meta: { terminal_output: true, ...meta },
  },
})

/**
 * Sends a request that starts the agent. In an Orbiter, an earlier back end may have sent it already, and it may even
 * be answered.
 */
function startupRequest(session: ChatSession, method: string, params: object, label: string): Promise<unknown> {
  return callWithStderr(
    session,
    () => {
      // Read when the callback runs, so that it uses the transport and connection the session has
      // at that moment.
      const { transport, connection } = session
      if (!connection) throw new Error('Session not initialized')
      // A ledger that knows the request hands back its answer, pending or finished. Only when it
      // returns nothing, or there is no ledger, is the request sent; sending session/new twice
      // would open two conversations.
      const request = transport.ledger?.resumeStartupRequest(method, params) ?? connection.request(method, params)
      return awaitStartupRequest(session, request, method, params, label)
    },
    label,
  )
}

function takeAgentFacts(session: ChatSession, answer: Partial<InitializeResponse>): void {
  const { agentCapabilities, authMethods, agentInfo, _meta } = answer
  // Some agents send null for what they leave out.
  const offers = agentCapabilities ?? {}
  const { promptCapabilities, mcpCapabilities, sessionCapabilities, loadSession } = offers
  session.authMethods = readAdvertisedMethods(authMethods)
  session.agentPromptSupport = { ...promptCapabilities }
  session.agentMcpCapabilities = { http: mcpCapabilities?.http === true }
  session.agentSupportsLoad = loadSession === true
  // These capabilities are told as objects, so presence counts: an empty object means yes, null or
  // undefined means no. loadSession, in contrast, has to be exactly true.
  session.agentSupportsResume = Boolean(sessionCapabilities?.resume)
  session.agentSupportsFork = Boolean(sessionCapabilities?.fork)
  session.agentListsSessions = Boolean(sessionCapabilities?.list)
  session.agentTakesDirectories = Boolean(sessionCapabilities?.additionalDirectories)
  // The answer's own _meta goes first. Since ?? passes on only null and undefined, an explicit
  // false there wins over a true in the capabilities.
  session.agentAdvertisedSteering = Boolean(_meta?.steering ?? offers._meta?.steering)
  session.agentSupportsSteering = session.agentAdvertisedSteering
  // A bridge tells its own version.
  if (session.initializedAdapter.bridge === undefined) session.cliVersion ??= agentInfo?.version
}

/**
 * The label also steers the flow: openConversation tells a fresh conversation from a continued one
 * by it, and picks the error for a missing one. A sessionId is in the params of load, resume and
 * fork alone.
 */
interface Opening {
  method: string
  params: { cwd: string; sessionId?: string }
  label: 'newSession' | 'loadSession' | 'resumeSession' | 'forkSession'
}

/**
 * The request that opens the conversation. When nothing of the conversation is stored, it is loaded, so that the agent
 * tells its history.
 */
function openingOf(session: ChatSession, { resumeHandle: sessionId, resumeMode }: ChatLaunchOptions): Opening {
  const { agentSupportsLoad, agentSupportsResume, historyEpochPending } = session
  const { session: requests } = methods.agent
  const base = conversationParams(session)
  if (sessionId === undefined) return { method: requests.new, params: base, label: 'newSession' }
  const params = { sessionId, ...base }
  // Decided before resume and load, since those go on with the original conversation instead of a
  // copy.
  if (resumeMode === 'fork') return { method: requests.fork, params, label: 'forkSession' }
  // Resuming replays nothing, so it is preferred while the history is stored. With
  // historyEpochPending set, an agent that can do both gets session/load; one that can only resume
  // still gets session/resume.
  if (agentSupportsResume && !(agentSupportsLoad && historyEpochPending)) {
    return { method: requests.resume, params, label: 'resumeSession' }
  }
  if (agentSupportsLoad) return { method: requests.load, params, label: 'loadSession' }
  return { method: requests.new, params: base, label: 'newSession' }
}

/** The params that every request carries that opens a conversation. */
export function conversationParams(session: ChatSession) {
  const { worktreePath: cwd, descriptor, agentTakesDirectories } = session
  const additionalDirectories = [...descriptor.additionalDirectories]
  // Spreading false adds no key, so additionalDirectories is left out, not sent empty, when the
  // agent doesn't take it or there are none.
  return {
    cwd,
    ...(agentTakesDirectories && additionalDirectories.length > 0 && { additionalDirectories }),
    mcpServers: getMcpServers(session),
    _meta: getSessionMeta(session),
  }
}

/** Tells the user that the agent has forgotten the conversation, which the transcript still shows. */
function reportForgotten(session: ChatSession): void {
  emitUpdate(session, {
    type: 'status',
    state: session.state,
    message: "This agent can't go on with an earlier conversation. It knows nothing of what stands above.",
    notice: { kind: 'conversation_forgotten' },
  })
}

/**
 * The stop check comes first, so that a session stopped during the start doesn't turn ready. The
 * state is set before it is persisted, and the gate opens last, when the state and the restored
 * queue have been dealt with.
 */
function becomeReady(session: ChatSession, state: 'initialized' | 'idle'): void {
  assertNotStopped(session)
  session.ready = true
  session.holdsRecoveryWrites = false
  const { launched, firstStderr } = session.startTiming
  // Both durations count from launched: with launched at 1000 and firstStderr at 1250,
  // firstStderrMs is 250.
  const ms = Date.now() - launched
  session.logger.info('chat session ready', {
    sessionId: session.id,
    adapterId: session.adapterId,
    ms,
    ...(firstStderr && { firstStderrMs: firstStderr - launched }),
  })
  setState(session, state)
  // The next back end finds the agent in this state.
  session.transport.persistRecovery()
  scheduleRestored(session)
  session.readyGate.open()
}
