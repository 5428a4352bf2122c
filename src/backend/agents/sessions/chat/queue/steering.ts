import type { SendRequestOptions } from '@agentclientprotocol/sdk/unstable'
import { recordOf, textOf } from '#common/json/read.ts'
import type { ContentBlock } from '#common/session/acp.ts'
import { toRpcId } from '#backend/terminals/orbiter-link/rpc-lines.ts'
import { OrbiterRpcError, type AcpRequest } from '#common/agents/rpc-envelope.ts'
import { Gate } from '../gate.ts'
import { preparePrompt, reportUnreadable, type PreparedPrompt } from './prompt-content.ts'
import { commitMergedQueue, isCommandPrompt, joinPrompts, mergeParkedQueue } from './prompt-merge.ts'
import { dropEntry, isWaiting, settleDelivery } from './prompt-queue.ts'
import type { MergedPromptBatch, QueuedPromptEntry } from './queued-prompt.ts'
import { flushSteeringWindow, replayAcceptedSteeringUpdates } from './steering-window.ts'
import { publishState } from '../stream.ts'
import type { ChatSession } from '../state.ts'
import { settleUndispatched } from '../turn/turn-settlement.ts'
import { announceDispatch, steeredPrompt } from '../turn/turns.ts'
import { within } from '../within.ts'

/** Hands waiting prompts over into the turn that already runs, to agents that can take them. */

/**
 * The method that gives an agent a prompt for its running turn. A second `session/prompt` would wait for a turn of its
 * own, and be answered only at the end of that.
 */
export const steeringMethod = '_session/steering'

/** Begins to hand over waiting prompts, if there are any and the agent can take them now. */
export function maybeHandOverParkedQueue(session: ChatSession): void {
  const head = findHandOver(session)
  if (!head) return
  session.handOverInFlight = true
  session.handOver = runHandOver(session, head)
    .catch((err: unknown) => {
      session.logger.warn('steering: the hand-over failed', { sessionId: session.id, err })
      return false
    })
    .then((wasTaken) => {
      session.handOverInFlight = false
      if (wasTaken) maybeHandOverParkedQueue(session)
    })
}

function findHandOver(session: ChatSession): QueuedPromptEntry | undefined {
  if (session.handOverInFlight || session.handOverDeclined || session.heldGate || session.quotaHoldState)
    return undefined
  // The agent may have what an earlier back end was handing over.
  if (session.orbiterSteeringRecovery?.isOpen === false) return undefined
  if (session.toolCallsInFlight.size > 0 || !canTakeHandOver(session)) return undefined
  const head = session.pendingPrompts.find(({ status, awaitingOwnQuotaCheck }) => {
    return status === 'pending' && !awaitingOwnQuotaCheck
  })
  if (!head || head.afterTurn || head.inboxWake || head.limitContinue || head.turnRetry) return undefined
  if (isCommandPrompt(session, head.text) || (head.relay && !head.relay.address)) return undefined
  return head
}

function canTakeHandOver(session: ChatSession): boolean {
  const { agentSupportsSteering, inFlightPrompt, state, connection } = session
  const isRunning = inFlightPrompt !== null && !inFlightPrompt.cancelRequested && state === 'running'
  return agentSupportsSteering && isRunning && connection?.signal.aborted === false && !hasNewMode(session)
}

/**
 * Whether the mode was changed during a turn that keeps its old one: what is written after the agent was restricted
 * must not be done with the rights that it had before.
 */
const hasNewMode = ({ initializedAdapter, currentModeId, turnStartModeId }: ChatSession) =>
  initializedAdapter.modeLevels?.holdsForTurn === true && currentModeId !== turnStartModeId

/** Hands prompts over. Answers whether the agent took them. */
async function runHandOver(session: ChatSession, head: QueuedPromptEntry): Promise<boolean> {
  const batch = mergeParkedQueue(session, head, { skipAfterTurn: true })
  const { prepared, unreadable } = await preparePrompt(session, head, batch)
  const entries = [head, ...batch.absorbed]
  const areWaiting = () => entries.every((entry) => isWaiting(session, entry))
  const sender = customRequestSender(session)
  if (prepared.prompt.length === 0 || !areWaiting() || !canTakeHandOver(session) || !sender) return false

  session.steeringUpdateBuffer = []
  if (session.transport.ledgered) {
    const absorbedIds = batch.absorbed.map(({ promptId }) => promptId)
    session.orbiterSteeringOperations.push({ promptId: head.promptId, absorbedIds, phase: 'parked' })
  }
  const take = (outcome: SteeringOutcome) => {
    if (outcome === 'startedNewTurn') session.agentSupportsSteering = false
    if (!areWaiting()) return
    commitHandOver(session, batch, prepared)
    reportUnreadable(session, unreadable)
  }
  holdHandedOver(entries)
  const result = await requestSteering(session, sender, session.acpSessionId!, prepared.prompt, take, head.promptId)
  // Without an answer in time the operation stays open: a later one still counts.
  if (result.kind !== 'timeout') forgetOperation(session, head.promptId)
  const outcome = result.kind === 'response' ? steeringOutcomeOf(result.value) : undefined
  if (outcome) {
    take(outcome)
    return true
  }
  session.handOverDeclined = true
  session.transport.runSettlement(() => {
    flushSteeringWindow(session)
    releaseHandedOver(session, entries)
    session.transport.persistRecovery()
  })
  return false
}

/**
 * Marks prompts as being handed over: from here on, only the agent's answer tells whether they can still be taken back.
 */
function holdHandedOver(entries: readonly QueuedPromptEntry[]): void {
  for (const entry of entries) entry.handOver = {}
}

/** Releases prompts that the agent has not taken. */
function releaseHandedOver(session: ChatSession, entries: readonly QueuedPromptEntry[]): void {
  for (const entry of entries) {
    const reason = entry.handOver?.dropReason
    entry.handOver = undefined
    if (reason !== undefined) dropEntry(session, entry, reason)
  }
}

function forgetOperation(session: ChatSession, promptId: string): void {
  session.orbiterSteeringOperations = session.orbiterSteeringOperations.filter((each) => each.promptId !== promptId)
}

export type SteeringOutcome = 'injected' | 'startedNewTurn'

/** How the agent took the prompt; undefined when it didn't. */
export function steeringOutcomeOf(answer: unknown): SteeringOutcome | undefined {
  const outcome = recordOf(answer)?.outcome
  return outcome === 'injected' || outcome === 'startedNewTurn' ? outcome : undefined
}

export type RequestSender = (method: string, params: unknown, options?: SendRequestOptions) => Promise<unknown>

/** Sends requests beyond the protocol; undefined when there is no agent. */
export function customRequestSender(session: ChatSession): RequestSender | undefined {
  const { connection, transport } = session
  const { ledger } = transport
  if (!ledger) return connection ? (method, params, options) => connection.request(method, params, options) : undefined
  return (method, params) => {
    const steering = method === steeringMethod ? steeringPromptIdOf(params) : undefined
    session.orbiterOutgoingSteeringPromptId = steering
    try {
      return ledger.request(method, params)
    } finally {
      session.orbiterOutgoingSteeringPromptId = undefined
    }
  }
}

const steeringPromptIdOf = (params: unknown) => textOf(recordOf(recordOf(recordOf(params)?._meta)?.steering)?.promptId)

type SteeringResult = { kind: 'response'; value: unknown } | { kind: 'error'; error: unknown } | { kind: 'timeout' }

/** Offers a prompt to the running turn. `onLate` is called when the agent takes it after we stopped waiting. */
export async function requestSteering(
  session: ChatSession,
  send: RequestSender,
  acpSessionId: string,
  prompt: ContentBlock[],
  onLate: (outcome: SteeringOutcome) => void,
  promptId: string,
): Promise<SteeringResult> {
  const cancellation = new AbortController()
  // When the turn has just ended, the prompt is ours to send: nobody would follow a turn that the agent begins by itself.
  const steering = { promptId, idleBehavior: 'promptRequired' }
  const params = { sessionId: acpSessionId, prompt, _meta: { steering } }
  const answer = send(steeringMethod, params, { cancellationSignal: cancellation.signal })
  try {
    return { kind: 'response', value: await within(session.limits.steeringMs, 'steering request', answer) }
  } catch (error) {
    if (!(error instanceof DOMException && error.name === 'TimeoutError')) return { kind: 'error', error }
  }
  cancellation.abort()
  void answer.then(
    (value) => {
      forgetOperation(session, promptId)
      const outcome = steeringOutcomeOf(value)
      if (!outcome) return
      const { adapterId, id: sessionId } = session
      session.logger.info('steering: consuming outcome arrived after the timeout', { adapterId, sessionId, outcome })
      onLate(outcome)
    },
    () => forgetOperation(session, promptId),
  )
  return { kind: 'timeout' }
}

/** Notes a steering request that is about to be stored: from here on, a restart finds out what became of it. */
export function stageOrbiterSteeringRequest(session: ChatSession, request: AcpRequest): void {
  const promptId = session.orbiterOutgoingSteeringPromptId
  if (request.id === undefined || promptId === undefined) {
    throw new Error('Durable steering request is missing its prompt identity')
  }
  if (steeringPromptIdOf(request.params) !== promptId) {
    throw new Error('Durable steering request prompt identity changed before persistence')
  }
  const operation = session.orbiterSteeringOperations.find(
    (each) => each.promptId === promptId && each.phase === 'parked',
  )
  if (!operation) throw new Error('Durable steering request has no parked prompt')
  operation.phase = 'requested'
  operation.rpcId = request.id
}

/** Makes the prompts a part of the running turn, because the agent has them. */
export function commitHandOver(session: ChatSession, batch: MergedPromptBatch, prepared: PreparedPrompt): void {
  const { head } = batch
  const finish = session.transport.runSettlement(() => {
    const absorbed = commitMergedQueue(session, batch)
    const handedOver = steeredPrompt(head)
    if (session.inFlightPrompt) {
      session.inFlightPrompt.steered.push(handedOver)
      for (const { promptId } of [head, ...absorbed]) session.turnPromptIds.add(promptId)
    }
    dropEntry(session, head, 'delivered')
    const steered = session.inFlightPrompt !== null
    replayAcceptedSteeringUpdates(session, () => announceDispatch(session, head, { steered }))
    if (!steered) settleUndispatched(session)
    for (const entry of absorbed) settleDelivery(session, entry, { dispatched: true })
    const committed = session.injectedBlocks.commit(prepared.injected, {
      mark: true,
      report: true,
      written: handedOver.read.promise,
    })
    settleDelivery(session, head, { dispatched: true })
    session.transport.persistRecovery()
    publishState(session)
    return committed
  })
  finish()
}

/**
 * Takes up the hand-overs that were under way when the back end ended. This begins before the link is live, and nothing
 * is sent until it is known what the agent took: a prompt that it got twice would be worked on twice.
 */
export function resumeOrbiterSteering(session: ChatSession): void {
  const { transport, logger, adapterId, id: sessionId, limits } = session
  const operations = session.orbiterSteeringOperations
  session.orbiterSteeringOperations = []
  const recovery = new Gate()
  session.orbiterSteeringRecovery = recovery
  const answers = operations.flatMap(({ promptId, absorbedIds, phase, rpcId }) => {
    if (phase !== 'requested' || rpcId === undefined || session.orbiterAgentExited || !transport.ledger) return []
    const entries = [promptId, ...absorbedIds].flatMap(
      (id) => session.pendingPrompts.find((entry) => entry.promptId === id) ?? [],
    )
    holdHandedOver(entries)
    return { promptId, entries, answer: transport.ledger.waitForRecoveredRequest(toRpcId(rpcId)) }
  })
  const settle = async () => {
    for (const { promptId, entries, answer } of answers) {
      const outcome = await within(limits.steeringMs, 'recovered steering request', answer).then(
        steeringOutcomeOf,
        (err: unknown) => {
          if (err instanceof OrbiterRpcError) return undefined
          const fields = { adapterId, sessionId, promptId, err }
          logger.warn('steering: the follow-up outcome did not survive the restart', fields)
        },
      )
      if (outcome === 'startedNewTurn') session.agentSupportsSteering = false
      const [head, ...absorbed] = entries.filter((entry) => session.pendingPrompts.includes(entry))
      if (outcome && head) commitHandOver(session, joinPrompts(head, absorbed), { prompt: [] })
      else releaseHandedOver(session, entries)
    }
    session.transport.runSettlement(() => {
      flushSteeringWindow(session)
      session.transport.persistRecovery()
    })
  }
  session.attachedGate.passed.then(settle).then(
    () => {
      recovery.open()
      maybeHandOverParkedQueue(session)
    },
    (err: Error) => recovery.fail(err),
  )
}
