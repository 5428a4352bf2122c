import type { PromptResponse } from '@agentclientprotocol/sdk/unstable'
import { recordOf, textOf } from '#common/json/read.ts'
import { isOver } from '#common/session/state.ts'
import type { SessionNotice } from '#common/session/updates.ts'
import type { ChatMembers } from '#backend/agents/adapters/members/chat.ts'
import { rebuildLaunchEnv } from '../agent/agent-launch.ts'
import type { AgentExit } from '../agent/agent-process.ts'
import { observeTurnModel } from '../options/turn-model.ts'
import { recordPlanModeTurnProposal } from '../questions/plan-reviews.ts'
import { sweepPendingAttention } from '../questions/sweep.ts'
import type { PreparedPrompt } from '../queue/prompt-content.ts'
import { commitMergedQueue } from '../queue/prompt-merge.ts'
import { asUnsent, holdBatch, leaveQueue, settleDelivery } from '../queue/prompt-queue.ts'
import type { InFlightPrompt, MergedPromptBatch, QueuedPromptEntry, SteeredPrompt } from '../queue/queued-prompt.ts'
import { flushSteeringWindow } from '../queue/steering-window.ts'
import { setState } from '../state-changes.ts'
import type { ChatSession } from '../state.ts'
import { emitAgentOutput, emitUpdate } from '../stream.ts'
import { recordPromptUsage } from './prompt-usage.ts'
import { recordTurnEnd, recordTurnStart } from './turn-marks.ts'
import { observeTurnRateLimits } from './turn-rate-limits.ts'
import { turnFailureOf } from './turn-failure.ts'
import { settleFailedTurn, settleUndispatched } from './turn-settlement.ts'
import { mayHaveUnread } from './unread-prompts.ts'
import { currentHold, settleLimitTurn } from './usage-limits.ts'

/** The life of one turn, from the prompt that begins it to where the session comes to rest. */

export function newTurn(entry: QueuedPromptEntry, sentAt: number): InFlightPrompt {
  const givenUp = Promise.withResolvers<undefined>()
  const written = Promise.withResolvers<boolean>()
  return { entry, steered: [], cancelRequested: false, sentAt, producedOutput: false, givenUp, written }
}

export const steeredPrompt = (entry: QueuedPromptEntry): SteeredPrompt => ({ entry, read: Promise.withResolvers() })

/** Takes the prompt out of the queue and makes it the running turn. */
export function beginTurn(session: ChatSession, batch: MergedPromptBatch, prepared: PreparedPrompt): InFlightPrompt {
  const { head } = batch
  const absorbed = commitMergedQueue(session, batch)
  leaveQueue(session, head)
  head.injected = prepared.injected
  const turn = newTurn(head, Date.now())
  session.inFlightPrompt = turn
  // The agent tells only of its last turn.
  session.unreviewedTurn = null
  session.turnPromptIds = new Set([head, ...absorbed].map(({ promptId }) => promptId))
  session.lastSentAt = turn.sentAt
  session.handOverDeclined = false
  session.toolCallsInFlight.clear()
  session.toldCalls.clear()
  session.turnStartModeId = session.currentModeId
  session.wideAnswer = null
  session.turnStartModelPickGeneration = session.modelPickGeneration
  session.hostTurn.noteDispatch()
  session.quietHostTurn = null
  session.retrying = undefined
  forgetLastTurn(session)
  setState(session, 'running')
  announceDispatch(session, head)
  for (const entry of absorbed) settleDelivery(session, entry, { dispatched: true })
  session.transport.persistPromotion()
  recordTurnStart(session, turn)
  return turn
}

/** Clears what the session shows of the turn before, because a prompt begins something new. */
export function forgetLastTurn(session: ChatSession): void {
  session.lastError = undefined
  session.lastErrorEmitted = false
  session.lastStopReason = undefined
  session.stoppedBy = undefined
}

/** Puts the prompt into the transcript, where the agent's answer follows it. */
export function announceDispatch(session: ChatSession, entry: QueuedPromptEntry, { steered = false } = {}): void {
  const { promptId, merged, origin } = entry
  const { text, attachments } = merged ?? entry
  const notice = noticeOf(entry)
  if (notice) {
    emitUpdate(session, { type: 'status', state: session.state, notice })
    if (entry.queueRow) emitUpdate(session, { type: 'prompt_dropped', promptId, reason: 'delivered' })
    return
  }
  emitUpdate(session, {
    type: 'user_prompt',
    promptId,
    text,
    ...(attachments && { attachments }),
    ...(origin && { origin }),
    ...(steered && { steered }),
  })
}

/** The notice that stands for a prompt whose words are not a person's. */
function noticeOf({ inboxWake, limitContinue, turnRetry, injected }: QueuedPromptEntry): SessionNotice | undefined {
  if (inboxWake) return { kind: 'inbox_wake', unread: Number(recordOf(injected?.inbox)?.unread ?? 0) }
  if (limitContinue) return { kind: 'limit_continue' }
  return turnRetry && { kind: 'turn_retry', ...turnRetry }
}

/** Waits for the agent to end the turn, and settles it. */
export async function followTurn(
  session: ChatSession,
  turn: InFlightPrompt,
  answer: Promise<PromptResponse>,
): Promise<void> {
  let response: unknown
  try {
    response = await Promise.race([answer, turn.givenUp.promise])
  } catch (err) {
    return failTurn(session, turn, err)
  }
  const ended = readPromptResponse(response, turn)
  if (ended.stopReason === 'end_turn') {
    const { readTurnFailure } = session.initializedAdapter
    const failure = turn.failure ?? (readTurnFailure && (await findUntoldFailure(session, turn, readTurnFailure)))
    if (failure !== undefined) {
      return failTurn(session, turn, new Error(failure.trim() || 'The agent could not finish the turn.'))
    }
  }
  finishTurn(session, turn, ended)
}

async function findUntoldFailure(
  session: ChatSession,
  { sentAt: since }: InFlightPrompt,
  read: NonNullable<ChatMembers['readTurnFailure']>,
): Promise<string | undefined> {
  const { acpSessionId, logger, worktreePath: cwd } = session
  if (acpSessionId === undefined) return undefined
  try {
    return await read({ env: rebuildLaunchEnv(session), acpSessionId, cwd, since })
  } catch (err) {
    logger.warn('how the turn ended could not be read', { sessionId: session.id, err })
    return undefined
  }
}

/** Reads the agent's answer to a prompt. Any answer ends the turn, also one that doesn't say why. */
function readPromptResponse(response: unknown, { cancelEpoch }: InFlightPrompt): PromptResponse {
  const answer = recordOf(response)
  const stopReason = textOf(answer?.stopReason) ?? (cancelEpoch === undefined ? 'end_turn' : 'cancelled')
  return { ...answer, stopReason } as PromptResponse
}

function finishTurn(session: ChatSession, turn: InFlightPrompt, response: PromptResponse): void {
  if (session.inFlightPrompt !== turn) return
  observeTurnRateLimits(session)
  const now = Date.now()
  session.transport.runSettlement(() => {
    endTurn(session)
    recordPromptUsage(session, response)
    recordTurnEnd(session, turn)
    observeTurnModel(session, response._meta, now)
    const { stopReason } = response
    if (stopReason === 'cancelled') {
      finalizeCancelledTurn(session, turn.cancelEpoch ?? ++session.cancelEpoch, session.pendingPromptCount === 0)
      return
    }
    flushSteeringWindow(session)
    session.hostTurn.holdThroughTurnEnd(now)
    session.lastStopReason = stopReason
    recordPlanModeTurnProposal(session, stopReason)
    emitAgentOutput(session, { type: 'turn_complete', stopReason }, now)
    settleUndispatched(session)
  })
}

/** Ends the turn for the session: whatever becomes of it from here on, nobody waits for it. */
export function endTurn(session: ChatSession): void {
  clearTimeout(session.cancelForceIdleTimer)
  const turn = session.inFlightPrompt
  turn?.written.resolve(true)
  session.inFlightPrompt = null
  if (turn && mayHaveUnread(session, turn)) session.unreviewedTurn = turn
  session.transport.persistRecovery()
}

async function failTurn(session: ChatSession, turn: InFlightPrompt, err: unknown): Promise<void> {
  // The end of the agent, or of the link to it, is told by whoever noticed it.
  const isCurrent = () =>
    session.inFlightPrompt === turn && !isOver(session.state) && session.connection?.signal.aborted === false
  if (!isCurrent()) return
  if (turn.cancelEpoch !== undefined) {
    // Some agents answer a cancelled prompt with an error.
    session.transport.runSettlement(() => {
      endTurn(session)
      finalizeCancelledTurn(session, turn.cancelEpoch!, session.pendingPromptCount === 0)
    })
    return
  }
  observeTurnRateLimits(session)
  const error = await turnFailureOf(session, err, turn.sentAt)
  if (error.code === 'quota_exhausted' || error.code === 'rate_limited') {
    // What becomes of the turn depends on whether its account is used up, and until when.
    const { services, adapterId, accountId } = session
    if (!currentHold(session))
      await services.quotaHolds.refreshForLimit(adapterId, accountId, error.code === 'quota_exhausted')
  }
  if (!isCurrent()) return
  if (session.orbiterStopTask) {
    session.orbiterHeldDuringStop.promptError = { error, recovered: turn.isRecovered === true }
    return
  }
  // A session that rests on an error shows no questions, and a sub-agent must not wait for an answer to one.
  if (session.pendingPromptCount <= 1) sweepPendingAttention(session, 'turn-failed')
  session.transport.runSettlement(() => {
    const isLimit = error.code === 'quota_exhausted' || (error.code === 'rate_limited' && currentHold(session) !== null)
    // After a limit, a turn that had not begun waits in the queue as a whole.
    if (turn.producedOutput || !isLimit) turn.hasFailed = true
    endTurn(session)
    flushSteeringWindow(session)
    if (error.code === 'auth_failed') holdForSignIn(session, turn, error.message)
    session.limitStopOpen = isLimit
    settleFailedTurn(session, { error, promptId: turn.entry.promptId })
    if (isLimit) settleLimitTurn(session, turn)
  })
}

/**
 * Holds the prompts behind one that was refused for want of a sign-in, since they would be refused as well. They keep
 * their order.
 */
function holdForSignIn(session: ChatSession, { entry, producedOutput }: InFlightPrompt, message: string): void {
  const others = session.pendingPrompts.filter(({ status }) => status === 'pending')
  // A prompt by itself is the person's to send again.
  if (others.length === 0 && !entry.merged) return
  const refused = producedOutput ? [] : [asUnsent(entry)]
  holdBatch(session, [...refused, ...others], { message, untilNextPrompt: true, untilSignIn: true })
}

/** Ends the turn of an agent that is gone. A prompt that it never got waits for the user. */
export function abandonTurn(session: ChatSession, reason: string, { endedAt, leftInput }: AgentExit): void {
  const turn = session.inFlightPrompt
  if (!turn) return
  // An Orbiter takes lines for an agent that is gone until it has told of its end.
  const isLate = turn.sentAt > endedAt || turn.isUndelivered?.()
  // A cancellation may be all that the agent left unread.
  const isWritten = !isLate && !(leftInput && !turn.producedOutput && !turn.cancelRequested)
  turn.written.resolve(isWritten)
  turn.hasAgentEnded = true
  endTurn(session)
  turn.givenUp.resolve(undefined)
  if (isWritten) return
  holdBatch(session, [asUnsent(turn.entry)], { message: reason })
}

/**
 * Ends a cancelled turn, once for each cancellation: by the agent's answer or when we stop waiting, whichever comes
 * first.
 */
export function finalizeCancelledTurn(session: ChatSession, cancelEpoch: number, settleToIdle: boolean): void {
  if (cancelEpoch <= session.cancelFinalizedEpoch) return
  session.cancelFinalizedEpoch = cancelEpoch
  session.transport.runSettlement(() => {
    flushSteeringWindow(session)
    session.toolCallsInFlight.clear()
    session.hostTurn.stopFollowing()
    clearTimeout(session.cancelForceIdleTimer)
    session.lastStopReason = 'cancelled'
    emitAgentOutput(session, { type: 'turn_complete', stopReason: 'cancelled' })
    if (settleToIdle && !isOver(session.state)) setState(session, 'idle')
  })
}
