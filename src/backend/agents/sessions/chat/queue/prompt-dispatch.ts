import { randomUUID } from 'node:crypto'
import { methods, type PromptResponse } from '@agentclientprotocol/sdk/unstable'
import type { SessionOrigin } from '#common/records/session-origin.ts'
import type { PromptAttachment } from '#common/session/attachments.ts'
import { isBusy, isOver } from '#common/session/state.ts'
import type { PromptHoldDetail } from '#common/session/updates.ts'
import { isInTrustedPlace } from '../places/trusted-place.ts'
import { preparePrompt, reportUnreadable, type PreparedPrompt } from './prompt-content.ts'
import { mergeParkedQueue } from './prompt-merge.ts'
import { announceQueued, dropEntry, holdBatch, isWaiting, parkedPrompts, reviveHeldPrompts } from './prompt-queue.ts'
import type { PromptContextSources } from './prompt-sources.ts'
import type {
  EarlyDelivery,
  InFlightPrompt,
  MergedPromptBatch,
  QueuedPromptEntry,
  TurnRetryMark,
} from './queued-prompt.ts'
import { maybeHandOverParkedQueue } from './steering.ts'
import { publishState } from '../stream.ts'
import type { ChatSession } from '../state.ts'
import { resolveRelay } from '../work/subagent-relay.ts'
import { settleUndispatched } from '../turn/turn-settlement.ts'
import { beginTurn, followTurn, forgetLastTurn } from '../turn/turns.ts'
import { holdUnread, isRetriedWhole } from '../turn/unread-prompts.ts'
import { holdForLimit, passUsageCheck } from '../turn/usage-limits.ts'

export interface SendPromptOptions extends PromptContextSources {
  /** The prompt's id, chosen by the page that sends it. */
  promptId?: string
  origin?: SessionOrigin
  attachments?: PromptAttachment[]
  /** The prompt only points the agent at its inbox. */
  inboxWake?: boolean
  limitContinue?: boolean
  limitResent?: boolean
  limitResends?: number
  turnRetry?: TurnRetryMark
  /** The prompt waits for the end of the running turn instead of going into it. */
  afterTurn?: boolean
  /** What the session shows of its last turn stays until this prompt is sent. */
  deferSettledStateReset?: boolean
  /** The prompt goes before what waits already. */
  isNext?: boolean
}

export interface SentPrompt {
  promptId: string
  /** The prompt waits in the queue. */
  parked: boolean
  /** Resolves once the prompt's fate is known: at its delivery, however long its turn then takes. */
  delivery: Promise<EarlyDelivery>
}

/** Queues a prompt; every one comes in here. It is sent at once when nothing is ahead of it. */
export function enqueuePrompt(session: ChatSession, text: string, options: SendPromptOptions = {}): SentPrompt {
  if (isOver(session.state)) throw new Error('Session closed')
  const { promptId = randomUUID(), attachments, deferSettledStateReset, isNext, ...rest } = options
  const { getSharedContext, getTaskResources, getInboxPointer, ...marks } = rest
  const earlyDelivery = Promise.withResolvers<EarlyDelivery>()
  const entry: QueuedPromptEntry = {
    promptId,
    text,
    ...(attachments?.length && { attachments }),
    status: 'pending',
    earlyDelivery,
    sources: { getSharedContext, getTaskResources, getInboxPointer },
    ...marks,
    ...(marks.origin?.kind === 'subagent' && { relay: {} }),
  }
  const parked = session.pendingPromptCount > 0 || parkedPrompts(session).length > 0 || !session.ready
  if (isNext) session.pendingPrompts.unshift(entry)
  else session.pendingPrompts.push(entry)
  holdForLimit(session, entry)
  if (!deferSettledStateReset) forgetLastTurn(session)
  if (parked && !entry.queueRow) announceQueued(session, entry)
  if (entry.turnRetry) forgetRepeated(session)
  else resendUnread(session)
  session.transport.persistRecovery()
  publishState(session)
  if (entry.relay) void resolveRelay(session, entry).then(() => scheduleNext(session))
  else scheduleNext(session)
  maybeHandOverParkedQueue(session)
  return { promptId, parked, delivery: earlyDelivery.promise }
}

/** Sends a held batch again. */
export function resendHeldPrompts(session: ChatSession, restoreId: string): void {
  for (const _entry of reviveHeldPrompts(session, restoreId)) scheduleNext(session)
}

/**
 * Sends again what a cut-off turn had not read: with the person's next prompt, or at once when nobody has stopped the
 * turn.
 */
function resendUnread(session: ChatSession, { wasStopped = true } = {}): void {
  const { heldRestoreId, pendingPrompts } = session
  const held = pendingPrompts.filter(({ status }) => status === 'held')
  const isDue = !wasStopped || pendingPrompts.some((entry) => entry.status === 'pending' && isFromPerson(entry))
  if (heldRestoreId === undefined || !isDue || !held.every(({ notSent }) => notSent?.untilNextPrompt)) return
  // In a folder that isn't trusted, the prompts would be held back at once, and tried again for what waits behind them.
  if (!isTrusted(session)) return
  resendHeldPrompts(session, heldRestoreId)
}

/** Drops the held prompts of a failed turn, because its retry sends them along. */
function forgetRepeated(session: ChatSession): void {
  if (isRetriedWhole(session.unreviewedTurn)) session.unreviewedTurn = null
  for (const held of session.pendingPrompts) if (held.notSent?.untilNextPrompt) dropEntry(session, held, 'delivered')
}

const isFromPerson = ({ inboxWake, limitContinue, origin, turnRetry }: QueuedPromptEntry) =>
  !(origin ?? inboxWake ?? limitContinue ?? turnRetry)

/** Waits for the end of a turn, and for what becomes of the prompts that came into it. */
export async function followToEnd(
  session: ChatSession,
  turn: InFlightPrompt,
  answer: Promise<PromptResponse>,
): Promise<void> {
  await followTurn(session, turn, answer)
  await reviewCutOffTurn(session)
}

export async function reviewCutOffTurn(session: ChatSession): Promise<void> {
  // A turn that is retried as a whole waits for its retry, or for a prompt that takes the place of that.
  if (isRetriedWhole(session.unreviewedTurn) && session.pendingPrompts.length === 0) return
  const wasStopped = !session.unreviewedTurn?.hasFailed
  await holdUnread(session)
  // The session’s next object may have the queue by now.
  if (!isOver(session.state)) resendUnread(session, { wasStopped })
}

/** Runs an operation after all that was asked of the agent before, and before all that comes later. */
export function runOnPromptChain<T>(session: ChatSession, operation: () => Promise<T>): Promise<T> {
  const result = session.promptChain.then(operation)
  session.promptChain = result.catch(() => {})
  return result
}

/**
 * Schedules a turn for the next prompt. There is one for each prompt; those of prompts that were sent inside another
 * one do nothing.
 */
export function scheduleNext(session: ChatSession): void {
  runOnPromptChain(session, () => sendNext(session)).catch((err: unknown) => {
    // A session that never got ready, or was let go of, keeps its prompts for the next launch.
    if (!session.ready) return
    session.logger.error('the next prompt was not sent', { sessionId: session.id, err })
  })
}

async function sendNext(session: ChatSession): Promise<void> {
  await session.readyGate.passed
  await session.orbiterSteeringRecovery?.passed
  await reviewCutOffTurn(session)
  for (;;) {
    while (session.handOverInFlight) await session.handOver
    const gate = session.heldGate ?? session.quotaHoldState?.gate
    if (gate) {
      // Hours may pass, and others wait on the chain.
      void gate.passed.then(() => scheduleNext(session))
      return restIfIdle(session)
    }
    const head = session.pendingPrompts.find(({ status, relay }) => status === 'pending' && !(relay && !relay.address))
    if (!head || !hasAgent(session)) return restIfIdle(session)
    if (!passUsageCheck(session, head)) continue
    const waiting = session.pendingPrompts.filter(({ status }) => status === 'pending')
    const onTurn = () => {
      scheduleNext(session)
      return session.promptChain
    }
    if (!session.callbacks.mayBeginTurn(session, waiting, onTurn)) return restIfIdle(session)
    const batch = await prepareBatch(session, head)
    if (!batch || session.heldGate || session.quotaHoldState || !hasAgent(session)) continue
    return sendBatch(session, batch)
  }
}

/**
 * Whether the session has an agent that can take prompts. One that is gone, or about to go, leaves the queue to the one
 * that is started next.
 */
const hasAgent = ({ connection, state, stopRequested }: ChatSession) =>
  connection?.signal.aborted === false && !stopRequested && !isOver(state)

/**
 * Brings the session to rest if no prompt was sent. It stays busy between two prompts, but the next one may have been
 * taken back, or have to wait.
 */
function restIfIdle(session: ChatSession): void {
  if (session.inFlightPrompt || !isBusy(session.state)) return
  session.transport.runSettlement(() => settleUndispatched(session))
}

interface PreparedBatch {
  batch: MergedPromptBatch
  prepared: PreparedPrompt
  unreadable: PromptAttachment[]
}

/** Prepares the next prompts. Undefined when the queue changed while their files were read. */
async function prepareBatch(session: ChatSession, head: QueuedPromptEntry): Promise<PreparedBatch | undefined> {
  const batch = mergeParkedQueue(session, head, { skipAfterTurn: false })
  const { prepared, unreadable } = await preparePrompt(session, head, batch)
  const isCurrent = [head, ...batch.absorbed].every((entry) => isWaiting(session, entry))
  return isCurrent ? { batch, prepared, unreadable } : undefined
}

async function sendBatch(session: ChatSession, { batch, prepared, unreadable }: PreparedBatch): Promise<void> {
  const { connection, acpSessionId, transport } = session
  if (!connection || acpSessionId === undefined) return
  const params = { sessionId: acpSessionId, prompt: prepared.prompt }
  const refusal = whyNotSent(session, params)
  if (refusal) {
    transport.runSettlement(() => {
      holdBatch(session, [batch.head, ...batch.absorbed], refusal)
      settleUndispatched(session)
    })
    return
  }

  const dispatch = transport.openPromptDispatch()
  const turn = beginTurn(session, batch, prepared)
  reportUnreadable(session, unreadable)
  const finishHandOver = dispatch.handOver(batch.head)
  const answer = dispatch.send(() => connection.prompt(params))
  finishHandOver()
  turn.isUndelivered = () => dispatch.undelivered
  await followToEnd(session, turn, answer)
}

const isTrusted = (session: ChatSession) => isInTrustedPlace(session.services, session)

function whyNotSent(session: ChatSession, params: { prompt: unknown[] }): PromptHoldDetail | undefined {
  if (params.prompt.length === 0) return { message: 'There is nothing left to send.' }
  // The prompt may have waited for hours, such as for the reset of a limit. Whoever trusts the folder again just
  // writes on.
  if (!isTrusted(session)) return { message: 'The folder is no longer trusted.', untilNextPrompt: true }
  return session.transport.oversizeRequest(methods.agent.session.prompt, params)
    ? { message: 'The prompt is too large for the agent.' }
    : undefined
}
