/*
 * Connects a chat session to an agent in an Orbiter, keeps the start going over dropped
 * connections, and ends the hold by letting go or by stopping. The transport made here reports
 * exits and broken links back to this code, and flags on the session decide what becomes of them:
 * a drop during the start is left to the redial loop, events during a stop are held, and others
 * are acted on at once. A stop that succeeds throws the held events away; one that fails reports
 * them. Once `isLetGo` is set, this object no longer owns the conversation.
 */
import { methods } from '@agentclientprotocol/sdk/unstable'
import { isOver } from '#common/session/state.ts'
import { durableAcpClient, readForkResult } from '#backend/agents/sessions/acp/acp-client.ts'
import { DirectTransport } from '#backend/agents/sessions/acp/direct-transport.ts'
import { explainUnsaved } from '#backend/storage/storage-failures.ts'
import type { DurableOrbiterRpc } from '#backend/terminals/orbiter-link/durable-rpc.ts'
import { OrbiterPeerGoneError, OrbiterReplayError } from '#backend/terminals/orbiter-link/errors.ts'
import { isRecord, textOf } from '#common/json/read.ts'
import { reportAgentExit } from '../agent/agent-exit.ts'
import type { AgentExit } from '../agent/agent-process.ts'
import { closeSession, type TerminateOptions } from '../agent/close-session.ts'
import { stderrLines } from '../agent/stderr.ts'
import { scheduleNext } from '../queue/prompt-dispatch.ts'
import { releaseSenders } from '../queue/prompt-queue.ts'
import { setState } from '../state-changes.ts'
import type { ChatSession } from '../state.ts'
import { publishState, runEffect } from '../stream.ts'
import { settleFailedTurn } from '../turn/turn-settlement.ts'
import { endTurn } from '../turn/turns.ts'
import { within } from '../within.ts'
import { createDiscardLog } from './discard-log.ts'
import type { HeldDuringStop } from './held-during-stop.ts'
import { resumeMcpForwarding, pointReattachedMcpUpstream } from './mcp-forwarder.ts'
import { OrbiterTransport } from './orbiter-transport.ts'
import { transportHostOf } from './transport-host.ts'

/** What a session does for an agent that runs in an Orbiter and may outlive the back end. */

export interface OrbiterLink {
  ledger: DurableOrbiterRpc
  /** Takes the conversation up where the ledger ends. */
  attach: () => Promise<void>
}

/**
 * Puts a new transport and client on the session at once but leaves attaching to the caller,
 * because a redial has work to do between the two steps. Needs `orbiterBinding` to be set.
 */
export function createOrbiterTransport(session: ChatSession): OrbiterLink {
  const { orbiterBinding: binding, logger } = session
  if (!binding) throw new Error('The session has no Orbiter')
  const { connection, db, scope } = binding
  let isAttached = false
  let isReported = false
  const showStatus = () => {
    session.orbiterStatus = { status: session.orbiterPauseReason === null ? 'attached' : 'paused' }
    publishState(session)
  }
  // A status that arrives before the attachment is finished is only remembered; `attach` publishes
  // it afterwards.
  connection.onStatusChanged((reason) => {
    isReported = true
    session.orbiterPauseReason = reason
    if (isAttached) showStatus()
  })
  const warn = (message: string) => (err: Error) => logger.warn(message, { sessionId: session.id, err })
  const transport = new OrbiterTransport(transportHostOf(session), connection, db, scope, {
    stderr: stderrLines(session),
    exited: ({ code, at: endedAt = Date.now() }, { replayed }) => agentExited(session, { code, endedAt, replayed }),
    stagedStateInvalidated: (error) => void (session.orbiterRecoveryInvalidated = error),
    disconnected: (error) => linkLost(session, error),
    discardedFrame: createDiscardLog(session),
    ledgerPruneFailed: warn('orbiter ledger prune failed; rows kept'),
    disconnectHandlerFailed: warn('orbiter disconnect handler failed'),
  })
  session.transport = transport
  const { ledger } = transport
  session.connection = durableAcpClient(ledger)
  return {
    ledger,
    async attach() {
      await ledger.attach()
      isAttached = true
      // After a redial the session already has a status, so it is published again only if the new
      // connection has reported one.
      if (isReported || !session.orbiterStatus) showStatus()
      session.attachedGate.open()
    },
  }
}

/**
 * The flag is set in every case, because the redial loop, `linkLost` and the forwarder code all
 * read it to learn that there is no agent left to reconnect to.
 */
function agentExited(session: ChatSession, exit: AgentExit): void {
  session.orbiterAgentExited = true
  if (session.orbiterStopTask) session.orbiterHeldDuringStop.exit = exit
  // Before that, the start fails and says so.
  else if (session.ready) reportAgentExit(session, exit)
}

/**
 * Handles a broken link. The Orbiter may still be there with the agent in it, so the manager attaches a new object to
 * it.
 */
function linkLost(session: ChatSession, error: Error): void {
  // The order matters: a drop during the start goes to `awaitStartupRequest` even if a stop is
  // under way. In the last branch, a link that ends after letting go, a stop request, an exit or
  // the session's end is expected and passes silently.
  if (session.startupDropTolerant) session.startupDropped = error
  else if (session.orbiterStopTask) session.orbiterHeldDuringStop.disconnect = error
  else if (!session.isLetGo && !session.stopRequested && !session.orbiterAgentExited && !isOver(session.state)) {
    session.logger.warn('the link to the Orbiter was lost', { sessionId: session.id, err: error })
    if (explainUnsaved(error) || error instanceof OrbiterReplayError) session.orbiterRecoveryInvalidated ??= error
    session.lastError = { code: 'session_link_lost', message: error.message }
    // Everything in `letGo` up to its final await runs right here, so the transport is detached
    // and the binding cleared before the state changes and the callback runs.
    void letGo(session)
    setState(session, 'disconnected')
    runEffect(session, () => session.callbacks.onLinkLost(session))
  }
}

/* The start */

const stopped = (session: ChatSession) => session.stopRequested || session.state === 'terminated'

/**
 * A stop can arrive during any await of the start, so `redial` asks again after its longer steps
 * instead of attaching to an agent that is about to end.
 */
export function assertNotStopped(session: ChatSession): void {
  if (stopped(session)) throw new Error('The session was stopped while it started')
}

/**
 * Waits for the answer to a request that starts the agent. If the connection drops meanwhile, it is opened again, for
 * as long as the start makes progress.
 */
export async function awaitStartupRequest(
  session: ChatSession,
  request: Promise<unknown>,
  method: string,
  params: unknown,
  label: string,
): Promise<unknown> {
  const { startupRequestMs } = session.limits
  if (!session.orbiterBinding) return within(startupRequestMs, label, request)
  let lastRx: number | undefined
  let answer = request
  // Without this, `linkLost` would let go of the session, and the redial would find no binding.
  session.startupDropTolerant = true
  try {
    for (;;) {
      try {
        // The await is needed for a rejection to land in the catch below. Each round has its own
        // time limit, which from the second round on covers the redial as well.
        return await within(startupRequestMs, label, answer)
      } catch (err) {
        const rx = receivedFrames(session)
        // Progress means that more was received than at the previous drop. If the first drop comes
        // at rx 12, the loop goes on; a second one at 12 throws, and one at 15 goes on again.
        const mayGoOn =
          err instanceof OrbiterPeerGoneError &&
          !session.orbiterAgentExited &&
          !session.orbiterRecoveryInvalidated &&
          !stopped(session) &&
          (lastRx === undefined || rx > lastRx)
        if (!mayGoOn) throw err
        lastRx = rx
        const fields = { sessionId: session.id, method, rx }
        session.logger.warn('orbiter dropped the connection during startup; redialing', fields)
        // Not awaited here, so that a redial that fails goes through the same check in the next
        // round.
        answer = redial(session, method, params)
      }
    }
  } finally {
    resumeMcpForwarding(session)
    // Must be cleared before `linkLost` is called below, which would otherwise just store the
    // error again. A redial clears earlier drops, so one that is left concerns the current link.
    session.startupDropTolerant = false
    const dropped = session.startupDropped
    session.startupDropped = undefined
    if (dropped) linkLost(session, dropped)
  }
}

function receivedFrames({ orbiterBinding }: ChatSession): number {
  if (!orbiterBinding) return 0
  const { sessionId, incarnationId } = orbiterBinding.scope
  return orbiterBinding.db.getOrbiterWatermarks(sessionId, incarnationId).rx
}

async function redial(session: ChatSession, method: string, params: unknown): Promise<unknown> {
  const binding = session.orbiterBinding!
  // Taken before `createOrbiterTransport` replaces the session's transport, since the new ledger
  // adopts the open answers of this one.
  const previous = session.transport.ledger!
  session.startupRecoveryEpoch++
  await binding.redial()
  assertNotStopped(session)
  const { ledger, attach } = createOrbiterTransport(session)
  ledger.adoptOpenAnswers(previous)
  session.startupDropped = undefined
  if (session.mcpServer) await pointReattachedMcpUpstream(session, binding, session.mcpServer.port)
  assertNotStopped(session)
  await attach()
  return ledger.resumeStartupRequest(method, params)
}

/** Reads the answer that has opened a conversation. Undefined when it names none. */
export function orbiterStartupSession(
  session: ChatSession,
  { method, params }: { method: string; params: { sessionId?: unknown } },
  response: unknown,
): { answer: Record<string, unknown>; sessionId: string | undefined } | undefined {
  // A fork gets no fallback to the requested id, because that names the conversation that was
  // copied and not the copy.
  if (method === methods.agent.session.fork) {
    try {
      const fork = readForkResult(response)
      return { answer: { ...fork }, sessionId: fork.sessionId }
    } catch (err) {
      session.logger.warn('orbiter: ignored a malformed session/fork response', { err })
      return undefined
    }
  }
  const answer = isRecord(response) ? response : {}
  return { answer, sessionId: textOf(answer.sessionId) ?? textOf(params.sessionId) }
}

/* Letting go, and stopping */

/** Ends the back end's hold on the agent, which runs on. `immediate` is for a back end that can't wait any longer. */
export async function detachOrbiter(session: ChatSession, { immediate = false } = {}): Promise<void> {
  if (session.isLetGo) return
  const { orbiterBinding: binding, logger } = session
  try {
    session.nativeHookLaunch?.close()
    session.updates.flush()
    session.transport.persistRecovery()
    // The finally block still lets go; only the parking of the forwarder is skipped. Flushing and
    // storing come first in either case, because `persistRecovery` does nothing once `isLetGo` is
    // set.
    if (immediate) return
    await binding?.setMcpUpstream(null).catch((err: unknown) => {
      logger.warn('detachOrbiter: setMcpUpstream failed', { sessionId: session.id, err })
    })
  } finally {
    await letGo(session)
  }
}

async function letGo(session: ChatSession): Promise<void> {
  const { orbiterBinding: binding, mcpServer } = session
  session.isLetGo = true
  session.readyGate.fail(new Error('Session detached'))
  releaseSenders(session)
  // Nobody answers them here any more: the ledger keeps them for whoever attaches next.
  session.permissions.clear()
  session.elicitationRequests.clear()
  session.heldPlanReviews.clear()
  clearTimeout(session.cancelForceIdleTimer)
  clearTimeout(session.titleRetryTimer)
  session.connection = null
  session.transport.detach()
  // Cleared before the wait, so code that runs meanwhile finds no binding to use; the local
  // variable keeps it for `detach`.
  session.orbiterBinding = undefined
  session.mcpServer = null
  mcpServer?.stop()
  await binding?.detach()
}

export type StopOrbiterOptions = Pick<TerminateOptions, 'retainQueue' | 'silent'>

/** Stops the Orbiter with its agent. Callers that ask while that is under way wait for the same end. */
export function stopOrbiter(session: ChatSession, options: StopOrbiterOptions = {}): Promise<void> {
  const { retainQueue = false, silent } = options
  if (!session.orbiterStopTask) {
    session.orbiterStopRetainsQueue = retainQueue
    session.stopRequested = true
    // The catch handler runs later than this assignment, even if `stop` fails at once, so its
    // clearing of the task holds and a new stop can be tried.
    session.orbiterStopTask = stop(session, silent).catch((err: unknown) => {
      session.orbiterStopTask = undefined
      session.stopRequested = false
      // Comes after the two resets, because `linkLost` would otherwise hold the disconnect again
      // or ignore it.
      reportHeldDuringStop(session)
      // Prompts whose turn came during the stop were passed over, so sending is scheduled once for
      // each entry still waiting.
      for (const _entry of session.pendingPrompts) scheduleNext(session)
      throw err
    })
  } else if (!retainQueue) {
    // The wish to keep the queue can only be withdrawn: one caller without it is enough. `silent`
    // counts from the first caller alone.
    session.orbiterStopRetainsQueue = false
  }
  return session.orbiterStopTask
}

async function stop(session: ChatSession, silent: boolean | undefined): Promise<void> {
  const { orbiterBinding: binding, nativeHookLaunch, nativeHookRun } = session
  // With no binding there is nothing that could confirm the end of a process that may be running,
  // so the stop fails instead of claiming success.
  if (!binding && nativeHookLaunch?.mayBeRunning()) {
    throw new Error('An attached orbiter is required to confirm its stop')
  }
  nativeHookLaunch?.close()
  // If this rejects, none of the lines below have run: binding and transport are still in place,
  // and the session can go on.
  await binding?.stop()
  if (binding && nativeHookRun) session.services.nativeHooks?.retire(nativeHookRun.runId)
  session.orbiterStatus = undefined
  session.orbiterBinding = undefined
  session.reportedAgentProcess = null
  session.transport.detach()
  // The ledger is no longer ours. What is still open, such as a question, is settled in the session's own log.
  session.transport = new DirectTransport(transportHostOf(session))
  // An exit or a broken link during a successful stop is its normal result, so it is dropped
  // unreported.
  session.orbiterHeldDuringStop = {}
  if (session.isLetGo) return
  // The queue flag is read only now, so callers that joined during the wait have had their say.
  await closeSession(session, { immediate: true, silent, retainQueue: session.orbiterStopRetainsQueue })
}

/** Reports what the agent did during a stop that has failed: it counts after all. */
function reportHeldDuringStop(session: ChatSession): void {
  const { exit, disconnect, promptError }: HeldDuringStop = session.orbiterHeldDuringStop
  session.orbiterHeldDuringStop = {}
  // A prompt error without a code gives way to an exit, which says more: with an exit of code 7
  // beside it, the exit is reported. An error with a code wins over the exit.
  if (promptError && (promptError.error.code !== undefined || !exit)) {
    session.transport.runSettlement(() => {
      endTurn(session)
      settleFailedTurn(session, promptError, { isRecovered: promptError.recovered })
    })
  } else if (exit) {
    reportAgentExit(session, exit)
  }
  // Comes last because it may let go of the session, after which a settlement would no longer be
  // stored through this transport. After an exit it does nothing.
  if (disconnect) linkLost(session, disconnect)
}
