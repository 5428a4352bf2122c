import { accountSlotOf } from '#backend/agents/launch/accounts.ts'
import { askedBy, joinBySender } from '#backend/agents/sessions/messages/prompt-origins.ts'
import type { QuotaHold } from '#common/session/pending-prompts.ts'
import { Gate } from '../gate.ts'
import { announceQueued, dropEntry, parkedPrompts } from '../queue/prompt-queue.ts'
import type { InFlightPrompt, PromptContent, QueuedPromptEntry } from '../queue/queued-prompt.ts'
import type { LimitCutoff, QuotaHoldChange } from '../session-callbacks.ts'
import type { ChatSession } from '../state.ts'
import { publishState, runEffect } from '../stream.ts'

/** Lets prompts wait while their account has used up its plan, and takes up again what such a limit has cut off. */

/** The prompt after a turn that was cut off in the middle, sent when the agent can work again. */
export const limitContinuePrompt = 'The usage limit has reset. Continue where you stopped.'

/** The limit of the session's account, if it is used up now. */
export function currentHold({ services, adapterId, accountId }: ChatSession): QuotaHold | null {
  const account = services.accounts.effectiveAccount(adapterId, accountId)
  return services.quotaHolds.holdFor(adapterId, accountSlotOf(adapterId, account))
}

export function applyQuotaHold(session: ChatSession, hold: QuotaHold): void {
  const before = session.quotaHoldState
  session.quotaHoldState = { gate: before?.gate ?? new Gate(), value: hold }
  if (before?.value.releaseAt === hold.releaseAt) return

  holdPrompts(
    session,
    parkedPrompts(session).filter(({ awaitingOwnQuotaCheck, quotaHold }) => !awaitingOwnQuotaCheck || quotaHold),
    hold,
  )
}

function holdPrompts(session: ChatSession, entries: QueuedPromptEntry[], hold: QuotaHold): void {
  const newlyHeld = entries.filter(({ quotaHold }) => !quotaHold)
  for (const entry of entries) {
    entry.quotaHold = hold
    entry.awaitingOwnQuotaCheck = true
  }
  session.transport.persistRecovery()
  reportHoldChanges(session, newlyHeld, { change: 'held', releaseAt: hold.releaseAt })
  for (const entry of entries) announceQueued(session, entry)
  publishState(session)
}

/** Has a new prompt wait, if its account may have nothing left. */
export function holdForLimit(session: ChatSession, entry: QueuedPromptEntry): void {
  const hold = currentHold(session)
  // The limit is over, and the others only wait for their turn, which a person doesn't.
  if (!hold && askedBy([entry]) === 'person') return releaseQuotaHold(session, { reason: 'manual' })
  const { quotaHoldState } = session
  if (quotaHoldState) holdPrompts(session, [entry], quotaHoldState.value)
  else if (hold) applyQuotaHold(session, hold)
}

/** Whether a prompt may be sent that has waited for a usage limit: only when the account can really work again. */
export function passUsageCheck(session: ChatSession, head: QueuedPromptEntry): boolean {
  if (!head.awaitingOwnQuotaCheck) return true
  const hold = currentHold(session)
  // All parked prompts wait for the same account, so one check does for all.
  for (const entry of parkedPrompts(session)) entry.awaitingOwnQuotaCheck = false
  if (hold) applyQuotaHold(session, hold)
  return !hold
}

export interface HoldRelease {
  /** The usage was reset; otherwise a person, or a move to another account, has ended the wait. */
  onReset?: boolean
  reason?: string
}

export function releaseQuotaHold(session: ChatSession, { onReset = false, reason }: HoldRelease = {}): void {
  const hold = session.quotaHoldState
  if (!hold) return
  const parked = parkedPrompts(session)
  // Resets that nobody could foretell come again and again; a prompt that failed after two of them needs a person.
  const isSuspicious = hold.value.releaseAt === null && parked.some(({ limitResends = 0 }) => limitResends > 1)
  if (onReset && isSuspicious) return

  session.quotaHoldState = null
  const released = parked.filter(({ quotaHold }) => quotaHold)
  for (const entry of released) entry.quotaHold = undefined
  // The person wants them sent although the account is still held, so they are not checked again.
  if (reason === 'manual') for (const entry of parked) entry.awaitingOwnQuotaCheck = false
  if (released.length > 0) {
    session.transport.persistRecovery()
    const cause = reason ?? (onReset ? 'reset' : 'manual')
    reportHoldChanges(session, released, { change: 'released', cause })
    for (const entry of released) announceQueued(session, entry)
  }
  publishState(session)
  hold.gate.open()
}

function reportHoldChanges(session: ChatSession, entries: QueuedPromptEntry[], change: QuotaHoldChange): void {
  for (const { promptId } of entries) {
    runEffect(session, () => session.callbacks.onQuotaHoldChange(session.id, promptId, change))
  }
}

export type LimitResumption = 'none' | 'queued' | 'declined'

/** Queues what a usage limit has cut off, in front of what was written since. It is taken up when the limit is over. */
export function resumeAfterLimit(
  session: ChatSession,
  entry: QueuedPromptEntry,
  content: PromptContent,
  producedOutput: boolean,
): LimitResumption {
  // A look at the inbox has no words that could be sent again.
  const hasWords = content.text !== '' || Boolean(content.attachments?.length)
  if (producedOutput || !hasWords) {
    // Work that runs into one limit after the other is for the user to look at.
    const isDeclined = entry.limitContinue || entry.limitResent || !session.callbacks.continuesAfterLimit(session)
    return isDeclined ? 'declined' : queueLimitContinuation(session)
  }
  if (entry.limitContinue || !currentHold(session)) return 'none'
  const { origin, limitResent, turnRetry, limitResends = 0 } = entry
  const warn = (err: unknown) => session.logger.warn('limit re-send failed', { sessionId: session.id, err })
  try {
    const { delivery } = session.sendPrompt(content.text, {
      attachments: content.attachments,
      origin,
      deferSettledStateReset: true,
      isNext: true,
      limitResends: limitResends + 1,
      limitResent,
      turnRetry,
    })
    delivery.catch(warn)
    return 'queued'
  } catch (err) {
    warn(err)
    return 'none'
  }
}

/** Queues the prompt by which the agent goes on after the reset, because the setting or the person says so. */
export function queueLimitContinuation(session: ChatSession): LimitResumption {
  if (!currentHold(session)) return 'none'
  if (findLimitContinuation(session)) return 'queued'
  session.sendPrompt(limitContinuePrompt, {
    origin: { kind: 'orvane', reason: 'limit_continue' },
    deferSettledStateReset: true,
    isNext: true,
    limitContinue: true,
  })
  return 'queued'
}

/** Removes that prompt. False when there is none. */
export function cancelLimitContinuation(session: ChatSession): boolean {
  const entry = findLimitContinuation(session)
  if (entry) dropEntry(session, entry, 'removed')
  return entry !== undefined
}

/** The prompt with which the agent goes on by itself once the limit is over. */
export const findLimitContinuation = (session: ChatSession) =>
  parkedPrompts(session).find(({ limitContinue, quotaHold }) => limitContinue && quotaHold)

/** Ends a turn at a usage limit: decides what becomes of its work and tells the manager. */
export function settleLimitTurn(
  session: ChatSession,
  { entry, steered, producedOutput, sentAt }: InFlightPrompt,
): void {
  const told = [entry, ...steered.map((prompt) => prompt.entry)]
  const [content = entry, ...others] = joinBySender(told.map((prompt) => ({ ...prompt, ...prompt.merged })))
  if (!producedOutput && currentHold(session)) {
    for (const { text, ...other } of others.toReversed()) {
      session.sendPrompt(text, { ...other, deferSettledStateReset: true, isNext: true })
    }
  }
  const resumption = resumeAfterLimit(session, entry, content, producedOutput)
  if (sentAt !== session.lastSentAt) {
    session.limitStopOpen = false
    return
  }
  const { origin, limitContinue, limitResent, limitResends } = entry
  const cutoff = {
    producedOutput,
    requeued: resumption === 'queued',
    promptText: content.text,
    ...(content.attachments?.length && { attachments: content.attachments }),
    ...(origin && origin.kind !== 'subagent' && { origin }),
    continuation: Boolean(limitContinue || limitResent),
    ...(limitResent && { resent: true as const }),
    ...(limitResends !== undefined && { limitResends }),
  }
  reportLimitCutoff(session, cutoff, resumption === 'declined')
}

export function reportLimitCutoff(
  session: ChatSession,
  cutoff: Omit<LimitCutoff, 'at' | 'accountId'>,
  continueDeclined: boolean,
): void {
  const report: LimitCutoff = { at: Date.now(), accountId: session.accountId, ...cutoff }
  runEffect(session, () => {
    // Not before: the session's state is told first, and waits for the decision that begins here.
    session.limitStopOpen = false
    try {
      session.callbacks.onLimitTurnSettled(session, report, { continueDeclined })
    } catch (err) {
      session.logger.warn('limit cut-off not reported', { sessionId: session.id, err })
    }
  })
}
