import type { PromptAttachment } from '#common/session/attachments.ts'
import type { NewSubmissionAttempt } from '#common/session/session-requests.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { holdWorkUnderWay } from '#ui/foundation/unsaved-work.ts'
import type { ComposerAttachment } from '#ui/session/composer/attachments/composer-attachment.ts'
import type { DraftContent } from '#ui/session/composer/drafts/session-drafts.ts'
import { retryOnce } from '#ui/session/composer/sending/send-rules.ts'
import type { SubmissionAttempt } from '../submission-attempt.ts'
import { classifySendFailure } from './delivery-notice.ts'
import { forgetAttemptDraftChange } from './draft-rewind.ts'
import {
  findAttemptForDraft,
  isOwnAttempt,
  listSubmissionAttempts,
  noteSubmissionAttempt,
  recordSubmissionAttempt,
  settleSubmissionAttempt,
} from './submission-attempts.ts'

export interface TerminalPrompt {
  sessionId: string
  /** The text as the person wrote it. */
  text: string
  /** The text that the agent gets, with attachments and comments. */
  prompt: string
  reviewItemIds: readonly string[]
  attachments: readonly ComposerAttachment[]
  /** The uploaded attachments, with their paths on the back end's computer. */
  uploaded: PromptAttachment[]
  /** The id of the failed attempt that this prompt repeats. */
  recoveryAttemptId: string | undefined
  /** Called when the back end has stored the prompt, so that the composer can be emptied. */
  onDispatched: () => void
}

/**
 * Sends a prompt that the back end types into the agent's terminal. The back end stores it until its fate is known, so
 * that it outlives this page. Answers whether the terminal got it.
 */
export async function deliverTerminalPrompt(
  { agent }: Pick<BackendClient, 'agent'>,
  { sessionId, text, prompt, reviewItemIds, attachments, uploaded, recoveryAttemptId, onDispatched }: TerminalPrompt,
): Promise<boolean> {
  const record = () => recordSubmissionAttempt(sessionId, text, attachments, recoveryAttemptId, reviewItemIds)
  const attempt = record() ?? (dropRestoredAttempt(agent, sessionId, recoveryAttemptId) ? record() : null)
  if (!attempt) {
    toast.warning({
      id: `terminal-prompts-waiting:${sessionId}`,
      title: translate('chat.sendFailed.title'),
      message: translate('chat.terminalMode.delivery.tooMany'),
    })
    return false
  }

  const stored: NewSubmissionAttempt = {
    attemptId: attempt.id,
    text,
    outcome: 'sending',
    ...(uploaded.length > 0 && { attachments: uploaded }),
    ...(reviewItemIds.length > 0 && { reviewItemIds: [...reviewItemIds] }),
  }
  const release = holdWorkUnderWay()
  try {
    // It is written anew by this send, whatever becomes of the draft.
    if (recoveryAttemptId) forgetAttemptDraftChange(sessionId, recoveryAttemptId)
    try {
      await agent.saveTerminalSubmissionRecovery(sessionId, stored, recoveryAttemptId)
    } catch (err) {
      // The prompt may have been stored all the same, and only the answer was lost.
      discardAttempt({ agent }, sessionId, attempt)
      tellFailure(sessionId, err)
      return false
    }
    if (recoveryAttemptId) settleSubmissionAttempt(sessionId, recoveryAttemptId)
    const sending = retryOnce(() =>
      agent.sendPrompt(
        sessionId,
        prompt,
        uploaded.length > 0 ? uploaded : undefined,
        attempt.id,
        reviewItemIds.length > 0 ? [...reviewItemIds] : undefined,
      ),
    )
    onDispatched()
    try {
      await sending
    } catch (err) {
      settleFailure(agent, sessionId, stored, err)
      return false
    }
    settleSubmissionAttempt(sessionId, attempt.id)
    return true
  } finally {
    release()
  }
}

function settleFailure(agent: BackendClient['agent'], sessionId: string, stored: NewSubmissionAttempt, error: unknown) {
  const { outcome, reason } = classifySendFailure(error)
  noteSubmissionAttempt(sessionId, stored.attemptId, { outcome, ...(reason && { reason }) })
  // Without an answer, the page can't tell what became of the prompt, and leaves the record to the back end.
  if (outcome === 'uncertain') return
  const rejected = { ...stored, outcome, ...(reason && { rejectionReason: reason }) }
  logFailure('keeping a refused prompt', agent.saveTerminalSubmissionRecovery(sessionId, rejected))
  tellFailure(sessionId, error)
}

function tellFailure(sessionId: string, error: unknown): void {
  const { toast: words, outcome } = classifySendFailure(error)
  if (words) toast.error({ id: `send-failed:${sessionId}:terminal`, ...words, cause: error })
  else if (outcome === 'uncertain') {
    toast.error({
      id: `send-failed:${sessionId}:terminal`,
      title: translate('chat.sendFailed.title'),
      message: translate('chat.sendFailed.message'),
    })
  }
}

/** Drops an attempt that was put back into the composer, to make room for a new one. */
function dropRestoredAttempt(agent: BackendClient['agent'], sessionId: string, keptId: string | undefined): boolean {
  const done = listSubmissionAttempts(sessionId).find(({ id, restored }) => restored && id !== keptId)
  if (done) discardAttempt({ agent }, sessionId, done)
  return done !== undefined
}

/**
 * For a page that has just opened: drops an attempt that an earlier page stored and never sent. Its prompt is still in
 * the draft.
 */
export function dropUnsentAttempt(client: Pick<BackendClient, 'agent'>, sessionId: string, draft: DraftContent): void {
  if (draft.text.trim() === '' && draft.attachments.length === 0) return
  const attempt = findAttemptForDraft(sessionId, draft)
  if (attempt?.outcome === 'sending' && !isOwnAttempt(attempt.id)) discardAttempt(client, sessionId, attempt)
}

export function discardAttempt(
  { agent }: Pick<BackendClient, 'agent'>,
  sessionId: string,
  { id }: Pick<SubmissionAttempt, 'id'>,
): void {
  forgetAttemptDraftChange(sessionId, id)
  settleSubmissionAttempt(sessionId, id)
  logFailure('discarding a prompt', agent.clearTerminalSubmissionRecovery(sessionId, id))
}
