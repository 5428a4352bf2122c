import type { SessionRecord } from '#common/session/record.ts'
import type { TerminalPromptDelivery } from '#common/session/terminal-prompt.ts'
import { takesPrompts } from '#ui/session/view/cards/facts-of-session.ts'
import type { SubmissionAttempt } from '../submission-attempt.ts'

/** What the person has to know of, or decide about, before the next prompt. */
export type TerminalDeliveryPhase =
  | { kind: 'staged'; delivery: TerminalPromptDelivery }
  | { kind: 'attempt'; attempt: SubmissionAttempt }

interface DeliveryMarks {
  /** The attempt that a staged prompt is becoming. */
  recoveringId: string | null
  /** A staged prompt that has gone, as far as the page knows. */
  finishedDeliveryId: string | null
}

export function terminalDeliveryPhase(
  { terminalPromptDelivery: delivery }: Pick<SessionRecord, 'terminalPromptDelivery'>,
  attempts: readonly SubmissionAttempt[],
  { recoveringId, finishedDeliveryId }: DeliveryMarks,
): TerminalDeliveryPhase | null {
  if (delivery && (delivery.deliveryId === undefined || delivery.deliveryId !== finishedDeliveryId)) {
    return { kind: 'staged', delivery }
  }
  // What was put back stands in the composer.
  const attempt = attempts.findLast(
    ({ id, outcome, restored }) => outcome !== 'sending' && !restored && id !== recoveringId,
  )
  return attempt ? { kind: 'attempt', attempt } : null
}

/** Whether the strip stands above a composer, and not above the terminal. */
export const showsComposerStrip = (session: SessionRecord, isComposerShown: boolean): boolean =>
  isComposerShown && takesPrompts(session)

/** A staged prompt has to go first, and a session that was stopped has to be resumed. */
export const refusesTerminalSend = (session: SessionRecord): boolean =>
  !takesPrompts(session) || session.terminalPromptDelivery?.deliveryId !== undefined
