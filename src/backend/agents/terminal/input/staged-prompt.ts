import { randomUUID } from 'node:crypto'
import type { StagedSubmission } from '#backend/agents/sessions/manager/ports/terminal-agents.ts'
import type { OutgoingPrompt } from '#backend/agents/sessions/manager/prompts/outgoing-prompt.ts'
import { commitTerminalState } from '../states/commit.ts'
import type { TerminalServices, TerminalSession } from '../terminal-session.ts'
import { readRetainedPrompt, storeRetainedPrompt, uncertainDelivery, type RetainedPrompt } from './retained-prompt.ts'
import { releaseStartGate } from './start-gate.ts'
import { stripControlCharacters } from './typed-text.ts'

/** Stores a prompt in place of the session's staged one. Fails when it can't be stored. */
export function retainPrompt(session: TerminalSession, prompt: Omit<RetainedPrompt, 'deliveryId'>): RetainedPrompt {
  const retained = { ...prompt, deliveryId: randomUUID() }
  storeRetainedPrompt(session.services.folders, session.id, retained)
  session.run.timers.clear('submit-confirm')
  session.retainedPrompt = retained
  return retained
}

/**
 * Whether this prompt, and no other with it, was kept back from the program entirely. While all wait for the start,
 * others may be with it.
 */
export function isUnsentPrompt(retained: RetainedPrompt | undefined, promptId: string): boolean {
  if (!retained || retained.written || retained.state.status !== 'waiting_for_user') return false
  const isAlone = retained.reviewItems.length === 1
  return (isAlone || retained.awaitsStart === true) && retained.reviewItems.some((each) => each.promptId === promptId)
}

export function dropRetainedPrompt(session: TerminalSession): void {
  const { id, run, services, retainedPrompt } = session
  if (!retainedPrompt) return
  if (retainedPrompt.writeTag) run.inputQueue.cancelTagged(retainedPrompt.writeTag)
  run.timers.clear('submit-confirm')
  session.retainedPrompt = undefined
  storeRetainedPrompt(services.folders, id)
}

/** The prompt as it is, without what this back end had begun for it. */
export const atRest = ({ payload, state, pasteOnly, senders, reviewItems }: RetainedPrompt) => ({
  payload,
  state,
  pasteOnly,
  senders,
  reviewItems,
})

/**
 * Settles a submitted prompt as arrived, because a turn has begun. One that was in doubt has arrived if the program
 * quotes it.
 */
export function confirmSubmission(session: TerminalSession, reportedText?: string): void {
  const { retainedPrompt: retained } = session
  if (!retained || retained.isTyping) return
  const text = stripControlCharacters(retained.payload.prompt).trim()
  const isQuoted = retained.state.status === 'uncertain' && text !== '' && reportedText?.includes(text)
  if (!retained.submitted && !isQuoted) return
  dropRetainedPrompt(session)
  settleAttempts(session.services, session.id, retained)
  if (session.lastError?.code === deliveryFailure) session.lastError = undefined
}

const deliveryFailure = 'prompt_delivery_unconfirmed'

export function failInitialPromptDelivery(session: TerminalSession): void {
  const { id: agentSessionId, adapterId, adapterName, retainedPrompt, services } = session
  services.logger.warn('terminal fresh-launch prompt delivery failed', { sessionId: agentSessionId, adapterId })
  const taskId = session.taskId ?? null
  services.track?.('terminalPromptDeliveryFailed', { agentSessionId, adapterId, taskId, reason: 'no-confirm' })
  const advice = retainedPrompt
    ? 'The prompt remains available to copy or restore.'
    : 'Check the terminal before sending it again.'
  const message = `Initial prompt delivery to ${adapterName} could not be confirmed. ${advice}`
  session.lastError = { code: deliveryFailure, message }
  doubtDelivery(session)
}

/** Marks the prompt as uncertain: nobody can tell whether the program has it. */
export function doubtDelivery(session: TerminalSession): void {
  const { retainedPrompt } = session
  session.run.sentPrompt = undefined
  if (retainedPrompt) retainPrompt(session, { ...atRest(retainedPrompt), state: uncertainDelivery })
  commitTerminalState(session)
}

export function stagedPromptAhead({ retainedPrompt }: TerminalSession): 'none' | 'blocking' | 'paste' {
  if (!retainedPrompt || retainedPrompt.submitted || retainedPrompt.written) return 'none'
  return retainedPrompt.pasteOnly ? 'paste' : 'blocking'
}

/** Shows that the prompt waits for a dialog. It still types itself, as soon as that is answered. */
export function showWaitForDialog(session: TerminalSession): void {
  const { retainedPrompt: retained } = session
  if (!retained?.writeTag || retained.state.reason === 'dialog_open') return
  retained.awaitingSignal = false
  retained.state = { status: 'waiting_for_user', reason: 'dialog_open' }
  commitTerminalState(session)
}

export function claimStagedTerminalPrompt(
  session: TerminalSession,
  expectedDeliveryId: string,
): StagedSubmission | 'released' | undefined {
  const { retainedPrompt: retained } = session
  const isWaiting = retained?.state.status === 'waiting_for_user' && !retained.submitted && !retained.submitting
  if (!isWaiting || !session.takesInput || retained.deliveryId !== expectedDeliveryId) return undefined
  retained.submitting = true
  if (retained.writeTag) {
    releaseStartGate(session)
    return 'released'
  }
  commitTerminalState(session)
  const { payload, pasteOnly, senders } = retained
  const origin = senders.find(({ offset }) => offset === 0)?.origin
  const continuation = origin?.kind === 'orvane' ? origin.reason : undefined
  return { session, payload, pasteOnly, authoredPrompt: payload.prompt, ...(continuation && { continuation }) }
}

export function settleStagedSubmission(session: TerminalSession, succeeded: boolean): void {
  const { retainedPrompt: retained } = session
  if (!retained?.submitting) return
  retained.submitting = false
  if (succeeded && !retained.submitted) dropRetainedPrompt(session)
  commitTerminalState(session)
}

export function findStagedPrompt({ sessions, folders }: TerminalServices, id: string): RetainedPrompt | undefined {
  const session = sessions.get(id)
  const retained = session?.isCurrent ? session.retainedPrompt : readRetainedPrompt(folders, id)
  return retained?.submitted ? undefined : retained
}

export function cancelStagedPrompt(
  services: TerminalServices,
  id: string,
  expectedDeliveryId?: string,
  expectedStatus = 'waiting_for_user',
): boolean {
  const retained = findStagedPrompt(services, id)
  if (!retained || retained.submitting || retained.state.status !== expectedStatus) return false
  if (expectedDeliveryId !== undefined && retained.deliveryId !== expectedDeliveryId) return false
  const session = services.sessions.get(id)
  storeRetainedPrompt(services.folders, id)
  settleReviewItems(services, id, retained, 'withdrawn')
  settleAttempts(services, id, retained)
  if (session) dropRetainedPrompt(session)
  if (session?.lastError?.code === deliveryFailure) session.lastError = undefined
  if (session?.isCurrent) commitTerminalState(session)
  else services.manager().announceSession(id)
  return true
}

/** Gives a prompt that its program never got any of to whoever takes it, and forgets it. */
export function handOverStagedPrompt(
  services: TerminalServices,
  id: string,
  take: (prompt: OutgoingPrompt) => void,
): void {
  const retained = readRetainedPrompt(services.folders, id)
  if (!retained || retained.pasteOnly || retained.written || retained.state.status !== 'waiting_for_user') return
  const { payload, reviewItems, senders } = retained
  const origin = senders.find(({ offset }) => offset === 0)?.origin
  take({ text: payload.prompt, attachments: payload.attachments, promptId: reviewItems[0]?.promptId, origin })
  storeRetainedPrompt(services.folders, id)
  settleReviewItems(services, id, retained, 'sent')
  settleAttempts(services, id, retained)
}

/**
 * Withdraws the page's attempts to send these prompts. When a back end ends while it types, both the staged prompt and
 * the attempt are left; once the fate of the prompt is known, an attempt that is still offered would be sent again.
 */
function settleAttempts({ submissions }: TerminalServices, sessionId: string, { reviewItems }: RetainedPrompt): void {
  for (const { promptId } of reviewItems) submissions.settle(sessionId, promptId, 'delivered')
}

/**
 * Settles review comments with the prompt that carries them. A failure here is only logged: what becomes of the prompt
 * never depends on it.
 */
export function settleReviewItems(
  { reviewItems, logger }: TerminalServices,
  sessionId: string,
  prompt: RetainedPrompt,
  fate: 'sent' | 'withdrawn',
): void {
  try {
    for (const { promptId, ids } of prompt.reviewItems) {
      if (fate === 'withdrawn') reviewItems.revertSend(sessionId, promptId)
      else if (ids.length > 0) reviewItems.markSent(sessionId, ids, promptId)
    }
  } catch (err) {
    logger.warn('the review comments of a terminal prompt were not updated', { sessionId, fate, err })
  }
}
