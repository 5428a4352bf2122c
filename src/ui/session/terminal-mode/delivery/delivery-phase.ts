import type { SessionRecord } from '#common/session/record.ts'
import type { TerminalPromptDelivery } from '#common/session/terminal-prompt.ts'
import { takesPrompts } from '#ui/session/view/cards/facts-of-session.ts'
import type { SubmissionAttempt } from '../submission-attempt.ts'

/** The state of the last prompt, when the person has to know or decide something before the next one. */
export type TerminalDeliveryPhase =
  | { kind: 'staged'; delivery: TerminalPromptDelivery }
  | { kind: 'attempt'; attempt: SubmissionAttempt }

interface DeliveryMarks {
  /** The id of the attempt into which a staged prompt is being turned. */
  recoveringId: string | null
  /** The id of a staged prompt that the page knows to be gone. */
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
  // A restored prompt stands in the composer, and needs no line of its own.
  const attempt = attempts.findLast(
    ({ id, outcome, restored }) => outcome !== 'sending' && !restored && id !== recoveringId,
  )
  return attempt ? { kind: 'attempt', attempt } : null
}

/** Whether the delivery strip stands above a composer; otherwise it stands above the terminal. */
export const showsComposerStrip = (session: SessionRecord, isComposerShown: boolean): boolean =>
  isComposerShown && takesPrompts(session)

/** Whether the terminal takes no new prompt: a staged one has to go first, or the session has to be resumed. */
export const refusesTerminalSend = (session: SessionRecord): boolean =>
  !takesPrompts(session) || session.terminalPromptDelivery?.deliveryId !== undefined
