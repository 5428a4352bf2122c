/*
 * Gives a session view its means of sending prompts to a terminal, and defines the context that
 * hands them down. The main hook joins the session's shared draft, an uploader and a
 * TerminalPrompts object, which reads the view's latest facts through a ref. A second hook loads
 * stored attempts from the back end, marks other pages' sends as uncertain after a while, and
 * corrects the draft when the ledger changes.
 */
import { createContext, useEffect, useMemo } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import { useFileAccess } from '#ui/session/composer/attachments/file-access.ts'
import { createAttachmentUploader, type AttachmentUploader } from '#ui/session/composer/attachments/uploader.ts'
import { useSessionDraftPersistence } from '#ui/session/composer/drafts/draft-sync.ts'
import { sessionDrafts, type PromptDraft } from '#ui/session/composer/drafts/session-drafts.ts'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'
import { useTerminalRichInput } from '#ui/session/terminal/settings/terminal-rich-input-setting.ts'
import type { HeldReviewItems } from '#ui/session/transcript/requests/reviews/use-held-review-items.ts'
import { buildReviewPrompt } from '#ui/session/transcript/requests/reviews/review-prompt.ts'
import { setComposerOpened } from './composer-visibility.ts'
import { dropUnsentAttempt } from './deliver-prompt.ts'
import { rewindDraftForVanishedAttempts } from './draft-rewind.ts'
import {
  isOwnAttempt,
  noteSubmissionAttempt,
  readSubmissionLedger,
  reconcileSubmissionAttempts,
  useSubmissionAttempts,
  useSubmissionLedger,
} from './submission-attempts.ts'
import { TerminalPrompts } from './terminal-prompts.ts'

export interface TerminalPrompting {
  session: SessionRecord
  prompts: TerminalPrompts
  draft: PromptDraft
  uploader: AttachmentUploader
  onOpenSession?: ((session: SessionRecord) => void) | undefined
}

/** The `TerminalPrompting` of the surrounding view. */
export const TerminalPromptingContext = createContext<TerminalPrompting | null>(null)

/** Call it once for each view of a session in a terminal. */
export function useTerminalPrompts(
  session: SessionRecord,
  { hold, items, release }: HeldReviewItems,
  isAttaching: () => boolean,
): Omit<TerminalPrompting, 'onOpenSession'> {
  const { id: sessionId, worktreePath } = session
  const client = useBackendClient()
  const access = useFileAccess()
  const draft = sessionDrafts.draftOf(sessionId)
  const { flushDraft } = useSessionDraftPersistence(sessionId, draft)
  useSubmissionRecovery(sessionId, draft)
  // Built anew on each render, with the current review items. TerminalPrompts sees it through the
  // ref, so it needn't be a dependency of the memo below.
  const comments = { hold, release, build: (text: string) => buildReviewPrompt(text, items, worktreePath) }
  const view = useLatest({ session, comments, hasComposer: useTerminalRichInput(), isAttaching })
  // TerminalPrompts has state of its own, such as the attempt carried in the composer and a
  // recovery in progress. A new instance starts without it, so changing facts like the session
  // record stay out of the dependencies.
  const parts = useMemo(() => {
    const uploader = createAttachmentUploader(client, access)
    const prompts = new TerminalPrompts({ client, draft, uploader, flushDraft, view: () => view.current })
    return { uploader, prompts }
  }, [client, access, draft, flushDraft, view])
  // The function that mount returns serves as the cleanup. After it has run, canRecover answers
  // false for a recovery still under way.
  useEffect(() => parts.prompts.mount(), [parts])
  return useMemo(() => ({ session, draft, ...parts }), [session, draft, parts])
}

/** Another page may still be sending a stored attempt for this long. */
const othersSendMs = 15_000

/**
 * Keeps the session's attempts in sync with the back end, and removes prompts from the draft that have arrived after
 * all.
 */
function useSubmissionRecovery(sessionId: string, draft: PromptDraft): void {
  const { agent, events } = useBackendClient()
  useEffect(() => {
    let isCurrent = true
    const read = async () => {
      const before = readSubmissionLedger(sessionId)
      try {
        const attempts = await agent.getTerminalSubmissionRecovery(sessionId)
        // A ledger that an event has changed meanwhile is newer than this answer.
        if (isCurrent && readSubmissionLedger(sessionId) === before) reconcileSubmissionAttempts(sessionId, attempts)
      } catch (err) {
        // The error ends here, so read resolves even after a failure and the step that waits for
        // it below still runs.
        pageLog('composer', 'reading earlier prompts failed', { sessionId, err }, 'warn')
      }
    }
    // Waits for the draft as well, because dropUnsentAttempt gets its content and must not see it
    // before it is loaded. A reconnect repeats just the read.
    void Promise.all([read(), draft.loaded]).then(() => dropUnsentAttempt({ agent }, sessionId, draft.read()))
    const stop = events.onReconnect?.(() => void read())
    return () => {
      isCurrent = false
      stop?.()
    }
  }, [agent, events, sessionId, draft])

  // Joined to a string because effects compare by identity: a new array on each render would
  // restart the timer. If 'a' is joined by 'b' after 10 seconds, the value becomes 'a b', the
  // timer starts again, and both are marked 25 seconds after the first.
  const othersSend = useSubmissionAttempts(sessionId)
    .filter(({ id, outcome }) => outcome === 'sending' && !isOwnAttempt(id))
    .map(({ id }) => id)
    .join(' ')
  useEffect(() => {
    if (othersSend === '') return
    const timer = setTimeout(() => {
      for (const id of othersSend.split(' ')) noteSubmissionAttempt(sessionId, id, { outcome: 'uncertain' })
    }, othersSendMs)
    return () => clearTimeout(timer)
  }, [sessionId, othersSend])

  const ledger = useSubmissionLedger(sessionId)
  // Runs when the ledger changes, not on typing, and reads the draft at that moment. Without a
  // ledger or anything to rewind, the draft isn't written.
  useEffect(() => {
    const rewound = ledger && rewindDraftForVanishedAttempts(sessionId, ledger, draft.read())
    if (!rewound) return
    draft.write(rewound.draft)
    if (rewound.closeComposer) setComposerOpened(sessionId, false)
  }, [sessionId, ledger, draft])
}
