import type { SessionRecord } from '#common/session/record.ts'
import type { NewSubmissionAttempt } from '#common/session/session-requests.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { pageVisibility } from '#ui/foundation/cache/page-visibility.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure, pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import { mergeTexts } from '#ui/foundation/drafts/merge-texts.ts'
import { createPageValue } from '#ui/foundation/page-value.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import {
  countAttachments,
  createId,
  type ComposerAttachment,
} from '#ui/session/composer/attachments/composer-attachment.ts'
import { linkAttacherOf } from '#ui/session/composer/attachments/pasted-task-links.ts'
import { uploadPromptAttachments } from '#ui/session/composer/attachments/upload-attachments.ts'
import type { AttachmentUploader } from '#ui/session/composer/attachments/uploader.ts'
import { mergeIntoDraft } from '#ui/session/composer/drafts/merge-drafts.ts'
import type { DraftContent, PromptDraft } from '#ui/session/composer/drafts/session-drafts.ts'
import { updateAttachments, type ReviewComments } from '#ui/session/composer/sending/chat-sender.ts'
import { withoutSent } from '#ui/session/composer/sending/send-rules.ts'
import type { SubmissionAttempt } from '../submission-attempt.ts'
import { isComposerOpened, setComposerOpened } from './composer-visibility.ts'
import { deliverTerminalPrompt } from './deliver-prompt.ts'
import { noticeReasonOf } from './delivery-notice.ts'
import { refusesTerminalSend } from './delivery-phase.ts'
import { recordAttemptDraftChange } from './draft-rewind.ts'
import { recoverTerminalDelivery } from './recover-delivery.ts'
import {
  findAttemptForDraft,
  findSubmissionAttempt,
  noteSubmissionAttempt,
  putSubmissionAttempt,
} from './submission-attempts.ts'

export interface TerminalPromptsState {
  /** True from the start of a send until its files are uploaded. */
  isPreparing: boolean
  /** The id of the attempt into which a staged prompt is being turned. */
  recoveringId: string | null
  /** The id of a staged prompt that was gone when the person wanted it back. */
  finishedDeliveryId: string | null
}

export interface TerminalPromptsView {
  session: SessionRecord
  comments: Omit<ReviewComments, 'takeOut'>
  /** The view shows a composer, even when none is opened for a prompt. */
  hasComposer: boolean
  /** Whether files are still being added to the draft. */
  isAttaching: () => boolean
}

interface TerminalPromptsContext {
  client: Pick<BackendClient, 'agent' | 'app'>
  draft: PromptDraft
  uploader: AttachmentUploader
  /** Writes the draft to the back end; resolves when that has it. */
  flushDraft: (text: string) => Promise<void>
  /** The facts of the view as it last rendered. */
  view: () => TerminalPromptsView
}

const atRest: TerminalPromptsState = { isPreparing: false, recoveringId: null, finishedDeliveryId: null }

/** Sends prompts from a view's composer to the agent's terminal, and puts them back when that fails. */
export class TerminalPrompts {
  readonly state = createPageValue(atRest)
  readonly #context: TerminalPromptsContext
  /** The id of the attempt whose prompt is in the composer. */
  #carriedId: string | undefined
  #isMounted = false

  constructor(context: TerminalPromptsContext) {
    this.#context = context
  }

  mount(): () => void {
    this.#isMounted = true
    return () => void (this.#isMounted = false)
  }

  #set(state: Partial<TerminalPromptsState>): void {
    this.state.set({ ...this.state.read(), ...state })
  }

  /** Sends dictated text that isn't in a composer. When that fails, the composer gets it. */
  async sendSpokenPrompt(text: string): Promise<void> {
    const { draft } = this.#context
    if (!(await this.sendTerminalPrompt(text, [], ''))) draft.setText(mergeTexts(draft.read().text, text))
  }

  /**
   * Sends a prompt. Answers true when it is stored, so that it can be removed where it was written. `written` is the
   * composer's part of the text.
   */
  async sendTerminalPrompt(
    whole: string,
    given: readonly ComposerAttachment[],
    written = this.#context.draft.read().text.trim(),
    onSent?: () => void,
  ): Promise<boolean> {
    const { client, draft, flushDraft, view } = this.#context
    const { comments, isAttaching, session } = view()
    const { id: sessionId } = session
    if (this.state.read().isPreparing || isAttaching() || refusesTerminalSend(session)) return false
    const text = whole.trim()
    const { prompt, reviewItemIds } = comments.build(text)
    if (text === '' && countAttachments(given) === 0 && reviewItemIds.length === 0) return false

    const repeated =
      findSubmissionAttempt(sessionId, this.#carriedId) ?? findAttemptForDraft(sessionId, { text, attachments: given })
    const recoveryAttemptId = repeated?.outcome === 'sending' ? undefined : repeated?.id
    this.#carriedId = recoveryAttemptId

    let isPreparing = true
    const endPreparing = () => {
      // Called twice: by the time the terminal has answered, the composer may be preparing the next prompt.
      if (isPreparing) this.#set({ isPreparing: false })
      isPreparing = false
    }
    this.#set({ isPreparing })
    comments.hold(reviewItemIds)
    let [isDispatched, isSent] = [false, false]
    try {
      const uploaded = await this.#upload(sessionId, given)
      if (!uploaded) return false
      const { attachments: records, updated: attachments } = uploaded
      isSent = await deliverTerminalPrompt(client, {
        sessionId,
        text,
        prompt,
        reviewItemIds,
        attachments,
        uploaded: records,
        recoveryAttemptId,
        onDispatched: () => {
          isDispatched = true
          endPreparing()
          this.#carriedId = undefined
          if (written === '' && attachments.length === 0) return
          const sentIds = attachments.map(({ id }) => id)
          // Text that was written while the prompt was on its way stays in the draft.
          draft.write(withoutSent(draft.read(), written, sentIds))
          // The emptied draft is stored at once: while another device shows the prompt, somebody may send it from there
          // too.
          logFailure('sending a draft', flushDraft(draft.storedText()))
        },
      })
    } finally {
      endPreparing()
      if (!isSent) comments.release(reviewItemIds)
    }
    if (isSent) onSent?.()
    return isDispatched
  }

  /** Uploads the attachments; undefined when that failed, which the person was told. */
  async #upload(sessionId: string, attachments: readonly ComposerAttachment[]) {
    const { client, draft, uploader, view } = this.#context
    if (attachments.length === 0) return { attachments: [], updated: [] }
    try {
      return await uploadPromptAttachments(
        attachments,
        { kind: 'session', sessionId },
        {
          attachLink: linkAttacherOf(client, view().session.taskId),
          upload: uploader.upload,
          onUpdate: (updated) => updateAttachments(draft, updated),
        },
      )
    } catch (err) {
      pageLog('composer', 'a prompt was not sent', { err })
      return null
    }
  }

  /** Cancels the staged prompt, and puts it into the composer. */
  async takeBackStagedPrompt(): Promise<void> {
    const attempt = await this.recoverStagedPrompt()
    if (attempt) this.#putIntoDraft(attempt)
  }

  /** Cancels the staged prompt and answers it as an attempt; undefined when it was gone. */
  async recoverStagedPrompt(): Promise<SubmissionAttempt | undefined> {
    const { client, view } = this.#context
    const { agent } = client
    const { id: sessionId, terminalPromptDelivery: staged } = view().session
    if (this.state.read().recoveringId || !staged) return undefined
    const attemptId = createId()
    const reason = noticeReasonOf(staged.reason)
    this.#set({ recoveringId: attemptId })
    try {
      const result = await recoverTerminalDelivery({
        load: () => agent.getStagedTerminalPrompt(sessionId),
        save: (attempt) => agent.saveTerminalSubmissionRecovery(sessionId, attempt),
        cancel: (deliveryId, status) => agent.cancelStagedTerminalPrompt(sessionId, deliveryId, status),
        clear: (id) => agent.clearTerminalSubmissionRecovery(sessionId, id),
        canRecover: () => this.#isMounted && pageVisibility.isVisible(),
        attemptId,
        uncertain: staged.status === 'uncertain',
      })
      if (result.status === 'missing' || result.status === 'already_sent') {
        this.#set({ finishedDeliveryId: staged.deliveryId ?? null })
      }
      if (result.status !== 'recovered') return undefined
      const { text, attachments } = result.payload
      const { outcome, origin } = result.attempt
      const attempt: SubmissionAttempt = {
        id: attemptId,
        text,
        attachments,
        outcome,
        origin,
        ...(reason && { reason }),
      }
      putSubmissionAttempt(sessionId, attempt)
      return attempt
    } catch (err) {
      pageLog('composer', 'taking a staged prompt back failed', { sessionId, err }, 'warn')
      noteSubmissionAttempt(sessionId, attemptId, { outcome: 'uncertain' })
      toast.error({
        id: `take-back-failed:${sessionId}`,
        title: translate('chat.terminalMode.delivery.loadFailed'),
        cause: err,
      })
      return undefined
    } finally {
      this.#set({ recoveringId: null })
    }
  }

  /** Puts an attempt back into the composer. One whose files this page doesn't have is left alone. */
  restoreAttemptToComposer(attemptId: string): void {
    const attempt = findSubmissionAttempt(this.#context.view().session.id, attemptId)
    if (attempt && !attempt.attachmentSummaries?.length) this.#putIntoDraft(attempt)
  }

  #putIntoDraft(attempt: SubmissionAttempt): void {
    const { client, draft, view } = this.#context
    const { hasComposer, session } = view()
    const { id: sessionId } = session
    const before = draft.read()
    const after: DraftContent = mergeIntoDraft(before, attempt)
    const openedComposer = !hasComposer && !isComposerOpened(sessionId)
    recordAttemptDraftChange(sessionId, {
      attemptId: attempt.id,
      restored: attempt,
      before,
      after,
      openedComposer,
    })
    draft.write(after)
    this.#carriedId = attempt.id
    putSubmissionAttempt(sessionId, { ...attempt, restored: true })
    setComposerOpened(sessionId, true)
    // Stored as restored, so that the next page, which finds the prompt in the draft, doesn't offer it a second time.
    logFailure(
      'keeping a prompt that was put back',
      draft.save().then(() => client.agent.saveTerminalSubmissionRecovery(sessionId, toRestoredRecord(attempt))),
    )
  }
}

function toRestoredRecord(attempt: SubmissionAttempt): NewSubmissionAttempt {
  const { id: attemptId, text, attachments, outcome, origin, reviewItemIds } = attempt
  const files = attachments.flatMap(({ name, mimeType, path }) =>
    path === undefined ? [] : [{ name, mimeType, path }],
  )
  return {
    attemptId,
    text,
    outcome,
    restored: true,
    ...(files.length > 0 && { attachments: files }),
    ...(origin && { origin }),
    ...(reviewItemIds && { reviewItemIds: [...reviewItemIds] }),
  }
}
