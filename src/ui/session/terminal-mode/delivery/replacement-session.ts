/*
 * Starts a session in place of one that could not take a prompt, then moves the prompt there. The
 * order is fixed: the session starts, its review comments are reattached, the text and files are
 * stored as the new session's draft, and the old attempt is discarded last. Start ids are shared
 * by all users of the hook through a module-level map, so a repeated start of the same prompt
 * reuses its id.
 */
import { useQueryClient } from '@tanstack/react-query'
import type { ReviewItem } from '#common/reviews/review-item.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { StartSessionRequest } from '#common/session/start-request.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { createDraftSync } from '#ui/session/composer/drafts/draft-sync.ts'
import { sessionDrafts } from '#ui/session/composer/drafts/session-drafts.ts'
import { startOnce } from '#ui/session/data/start-once.ts'
import { reviewItemsQuery } from '#ui/session/transcript/requests/reviews/review-items.ts'
import { useSessionAction } from '#ui/session/view/actions/session-action.ts'
import type { SubmissionAttempt } from '../submission-attempt.ts'
import { discardAttempt } from './deliver-prompt.ts'

type CarriedPrompt = Pick<SubmissionAttempt, 'id' | 'text' | 'attachments' | 'reviewItemIds'>

/** The comments that were attached to a prompt, to attach them again in another session. */
export function reviewItemsToReattach(
  { id: promptId, reviewItemIds = [], text }: CarriedPrompt,
  items: readonly ReviewItem[],
  newSessionId: string,
  oldSessionId: string,
): { text: string; reattach: string[] } {
  // An open comment follows if it is unsent, or if its delivery belongs to the old or new session.
  // Accepting the new one lets a repeated carry pass. A sent item follows only if its latest send
  // was this prompt: with sends for p1 and then p2, it follows p2 but not p1.
  const follows = ({ delivery, kind, resolvedAt, sends }: ReviewItem) => {
    if (kind === 'comment' && resolvedAt !== null) return false
    if (delivery.state === 'sent') return sends.at(-1)?.promptId === promptId
    return delivery.state === 'unsent' || [newSessionId, oldSessionId].includes(delivery.sessionId)
  }
  const reattach = reviewItemIds.filter((id) => items.some((item) => item.id === id && follows(item)))
  return { text, reattach }
}

/**
 * Empty optional fields are left out of the request instead of being passed as undefined.
 */
const requestOf = (session: SessionRecord): StartSessionRequest => {
  const { accountId, adapterId, overrides, repoId, strategy, taskId, worktreeId, worktreePath } = session
  return {
    adapterId,
    accountId,
    strategy,
    worktreePath,
    ...(repoId && { repoId }),
    ...(worktreeId && { worktreeId }),
    ...(taskId && { taskId }),
    ...(overrides && { overrides }),
  }
}

/** The id of the session that is started for each prompt. When an answer is lost, the next attempt uses the same id. */
const startIds = new Map<string, string>()

/**
 * Starts another session with the same settings for a prompt that this one could not take. The caller reports a
 * failure.
 */
export function useReplacementSession(session: SessionRecord, onStarted: (sessionId: string) => void) {
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const { isPending, mutateAsync } = useSessionAction(startOnce)

  async function carry(attempt: CarriedPrompt, newSessionId: string): Promise<void> {
    const { id: oldSessionId, taskId } = session
    if (taskId && attempt.reviewItemIds?.length) {
      try {
        // A stale time of 0 forces a fresh fetch, because the delivery states decide which
        // comments move.
        const items = await queryClient.fetchQuery({ ...reviewItemsQuery(client, taskId), staleTime: 0 })
        const { reattach } = reviewItemsToReattach(attempt, items, newSessionId, oldSessionId)
        if (reattach.length > 0) await client.app.attachReviewItems(taskId, reattach, newSessionId, attempt.id)
      } catch (err) {
        // A failure here costs only the comments; the prompt itself is still carried below.
        toast.error({
          title: translate('chat.terminalMode.recovery.commentsNotCarried'),
          cause: err,
        })
      }
    }
    await storeDraft(client, newSessionId, attempt)
    // The old session's record is removed only now that the new session has the prompt.
    discardAttempt(client, oldSessionId, attempt)
  }

  return {
    isPending,
    startReplacementSession: async (
      request: StartSessionRequest | null,
      attempt: CarriedPrompt | null,
    ): Promise<void> => {
      // If the start rejects, the delete below is not reached, so a second call for the same
      // attempt sends the same id. Without an attempt, each call gets a new id.
      const startId = (attempt && startIds.get(attempt.id)) ?? crypto.randomUUID()
      if (attempt) startIds.set(attempt.id, startId)
      const { sessionId } = await mutateAsync({ ...(request ?? requestOf(session)), sessionId: startId })
      if (attempt) startIds.delete(attempt.id)
      try {
        if (attempt) await carry(attempt, sessionId)
      } catch (err) {
        // The prompt stays with the old session.
        pageLog('composer', 'a prompt was not carried to another session', { sessionId, err }, 'warn')
      }
      // Reached even when carrying failed, since the session exists by then; a failed start
      // rejects before this.
      onStarted(sessionId)
    },
  }
}

async function storeDraft(
  client: Pick<BackendClient, 'app'>,
  sessionId: string,
  { attachments, text }: CarriedPrompt,
): Promise<void> {
  const draft = sessionDrafts.draftOf(sessionId)
  draft.write({ text, attachments })
  await draft.save()
  // The revision is taken before the flush and marked written only once that resolves. A rejection
  // skips the mark and reaches the caller, which then keeps the old attempt.
  const revision = draft.beginPendingWrite()
  await createDraftSync(client, sessionId).flush(text)
  draft.markWritten(revision)
}
