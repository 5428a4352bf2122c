import type { PromptAttachment } from '#common/session/attachments.ts'
import { isBusy } from '#common/session/state.ts'
import { sweepPendingAttention } from '../questions/sweep.ts'
import { enqueuePrompt, type SendPromptOptions } from '../queue/prompt-dispatch.ts'
import { parkedPrompts } from '../queue/prompt-queue.ts'
import type { InFlightPrompt } from '../queue/queued-prompt.ts'
import type { ChatSession } from '../state.ts'
import { endTurn, finalizeCancelledTurn } from './turns.ts'

/** Asks the agent to end its turn. When it doesn't, the session goes on without waiting for it. */
export async function cancelTurn(session: ChatSession, { by }: { by?: string } = {}): Promise<void> {
  const { connection, acpSessionId, inFlightPrompt: turn } = session
  if (!connection || acpSessionId === undefined || (!turn && !isBusy(session.state))) return
  session.stoppedBy = by
  const epoch = turn?.cancelEpoch ?? ++session.cancelEpoch
  if (turn) {
    turn.cancelRequested = true
    turn.cancelEpoch = epoch
  }
  clearTimeout(session.cancelForceIdleTimer)
  const giveUp = () => stopWaiting(session, turn, epoch)
  session.cancelForceIdleTimer = setTimeout(giveUp, session.limits.cancelMs).unref()
  const told = connection.cancel({ sessionId: acpSessionId })
  // An agent that gets its questions back first takes that for an answer, and goes on.
  sweepPendingAttention(session, 'cancel-turn')
  await told
  // A turn that the agent began by itself has no answer to wait for.
  if (!turn) giveUp()
}

function stopWaiting(session: ChatSession, turn: InFlightPrompt | null, epoch: number): void {
  if (session.inFlightPrompt !== turn) return
  session.transport.runSettlement(() => {
    if (turn) endTurn(session)
    finalizeCancelledTurn(session, epoch, session.pendingPromptCount === 0)
  })
  turn?.givenUp.resolve(undefined)
}

export interface InterruptOptions extends Omit<SendPromptOptions, 'attachments'> {
  onAccepted?: () => void
  onFailed?: (error: unknown) => void
}

/** Stops what the agent does and sends this text next; without text, sends what waits already. */
export async function interruptAndSend(
  session: ChatSession,
  text: string,
  attachments: PromptAttachment[] = [],
  { onAccepted, onFailed, ...options }: InterruptOptions = {},
): Promise<void> {
  const hasContent = text !== '' || attachments.length > 0
  if (!hasContent && parkedPrompts(session).length === 0) return
  const turn = session.inFlightPrompt
  const wasRequested = turn?.cancelRequested ?? false
  const restoreMark = () => {
    if (turn) turn.cancelRequested = wasRequested
  }
  // From here on the agent must not be given anything more in this turn.
  if (turn) turn.cancelRequested = true
  if (hasContent) {
    try {
      const { delivery, parked } = enqueuePrompt(session, text, { ...options, attachments })
      void delivery.catch(onFailed)
      onAccepted?.()
      if (!parked) return restoreMark()
    } catch (err) {
      restoreMark()
      throw err
    }
  }
  const { origin } = options
  await cancelTurn(session, { by: origin?.kind === 'session' ? origin.sessionId : undefined })
}
