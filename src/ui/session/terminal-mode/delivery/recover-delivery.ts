import type { PromptAttachment } from '#common/session/attachments.ts'
import type { NewSubmissionAttempt } from '#common/session/session-requests.ts'
import type { StagedPromptState, StagedTerminalPrompt } from '#common/session/terminal-prompt.ts'
import type { ComposerAttachment } from '#ui/session/composer/attachments/composer-attachment.ts'
import type { DraftContent } from '#ui/session/composer/drafts/session-drafts.ts'

/** A staged prompt as an attempt, stored until it is sent again. */
export interface RecoveredAttempt extends NewSubmissionAttempt {
  attachments: PromptAttachment[]
  outcome: 'uncertain' | 'rejected'
  origin: 'staged_prompt'
}

export type RecoveryResult =
  | { status: 'missing' | 'unavailable' | 'already_sent' }
  | { status: 'recovered'; attempt: RecoveredAttempt; payload: DraftContent }

export interface RecoverySteps {
  load: () => Promise<StagedTerminalPrompt | null>
  save: (attempt: RecoveredAttempt) => Promise<unknown>
  /** Cancels the staged prompt. Answers false when it was gone or had another status. */
  cancel: (deliveryId: string, expectedStatus: StagedPromptState['status']) => Promise<boolean>
  clear: (attemptId: string) => Promise<unknown>
  /** Whether the view is still there to show the prompt. */
  canRecover: () => boolean
  attemptId: string
  /** Nobody knows whether the program got the prompt. */
  uncertain: boolean
}

/**
 * Takes a staged prompt back. It is stored as an attempt before it is cancelled, so that it is never lost in between.
 */
export async function recoverTerminalDelivery(steps: RecoverySteps): Promise<RecoveryResult> {
  const { load, save, cancel, clear, canRecover, attemptId, uncertain } = steps
  const staged = await load()
  if (!staged) return { status: 'missing' }
  if (!canRecover()) return { status: 'unavailable' }
  const { prompt: text, attachments } = staged
  const attempt: RecoveredAttempt = { attemptId, text, attachments, outcome: 'uncertain', origin: 'staged_prompt' }
  await save(attempt)
  if (!canRecover()) {
    await clear(attemptId)
    return { status: 'unavailable' }
  }

  if (!(await cancel(staged.deliveryId, uncertain ? 'uncertain' : 'waiting_for_user'))) {
    let now: StagedTerminalPrompt | null
    try {
      now = await load()
    } catch {
      return { status: 'already_sent' }
    }
    await clear(attemptId)
    // A prompt that is still staged has only changed its status, and waits as before.
    return { status: now?.prompt === text ? 'unavailable' : 'already_sent' }
  }
  const recovered: RecoveredAttempt = { ...attempt, outcome: uncertain ? 'uncertain' : 'rejected' }
  await save(recovered)
  return { status: 'recovered', attempt: recovered, payload: { text, attachments: attachments.map(toComposer) } }

  function toComposer({ name, mimeType, path }: PromptAttachment, index: number): ComposerAttachment {
    return { id: `${attemptId}:${index}`, name, mimeType, path }
  }
}
