import type { PromptAttachment } from '#common/session/attachments.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { ConnectionLostError } from '#ui/foundation/client/errors.ts'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'
import { logFailure, pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import { holdWorkUnderWay } from '#ui/foundation/unsaved-work.ts'
import type { QueuedPrompt, SessionStreamState } from '#ui/session/transcript/stream/stream-state.ts'
import {
  composerAttachmentOf,
  countAttachments,
  createId,
  type ComposerAttachment,
} from '../attachments/composer-attachment.ts'
import { linkAttacherOf } from '../attachments/pasted-task-links.ts'
import type { AttachmentUploader } from '../attachments/uploader.ts'
import { uploadPromptAttachments, type UploadedAttachments } from '../attachments/upload-attachments.ts'
import { findWrittenBehind, mergeTexts } from '#ui/foundation/drafts/merge-texts.ts'
import { mergeAttachments, mergeIntoDraft } from '../drafts/merge-drafts.ts'
import type { DraftContent, PromptDraft } from '../drafts/session-drafts.ts'
import { toast, type ToastContext, type ToastOptions } from '#ui/components/toasts/toast.tsx'
import { classifyFailedSend, keepWrittenSince, mayInterruptWith, retryOnce, withoutSent } from './send-rules.ts'
import {
  isPromptInStream,
  promptFingerprint,
  type PromptContent,
  type SentPrompt,
  type SentPrompts,
} from './sent-prompts.ts'

/** `after-turn` holds the prompt until the turn is over, even when the agent could take it earlier. */
export type PromptDelivery = 'after-turn'

/** The variables of `useSendPrompt` and `useInterruptAndSend`. */
export interface PromptRequest {
  sessionId: string
  prompt: string
  attachments?: PromptAttachment[]
  promptId: string
  reviewItemIds?: string[]
  delivery?: PromptDelivery
}

export interface ReviewComments {
  /** Adds the attached comments to the text of the prompt. */
  build: (text: string) => { prompt: string; reviewItemIds: string[] }
  /**
   * Removes the comments from the text of prompts that are taken back, because the composer shows them as attachments
   * again.
   */
  takeOut: (text: string, promptIds: readonly string[]) => string
  /** Hides comments in the composer while they are being sent. */
  hold: (ids: readonly string[]) => void
  release: (ids: readonly string[]) => void
}

export interface ChatSendingOptions {
  session: SessionRecord
  /** False while the view takes no prompts. */
  accepting: boolean
  /** Whether the running turn can be interrupted from this view. */
  canInterrupt: boolean
  sendPrompt: (prompt: PromptRequest) => Promise<unknown>
  interruptAndSend: (prompt: PromptRequest) => Promise<unknown>
  /** The message for a failed send. `restored`: the prompt is in the composer again. */
  describeFailure: (error: unknown, restored: boolean) => string
  /** The names of the session's task, repository and branch. */
  toastContext: ToastContext | undefined
  /** Whether the view doesn't send this text. */
  refuses?: (text: string) => boolean
  /** The comments that are sent with the next prompt. */
  reviewComments?: ReviewComments
  /** Called before the running turn is interrupted. */
  onInterrupt: () => void
}

/** Learns from a dictated prompt when that has reached the agent. */
export interface DictationLearning {
  accept(): void
}

/** What the sender uses of the composer. */
export interface SendingComposer {
  /** Whether an attachment can't be sent yet. */
  isPreparing(): boolean
  prepareLearning(text: string): DictationLearning | null
}

export interface SendOptions {
  delivery?: PromptDelivery | undefined
  /** The composer's part of the text, when more than that is sent. */
  written?: string
  learning?: DictationLearning | null
}

export interface ChatSenderContext {
  client: Pick<BackendClient, 'agent' | 'app' | 'connection'>
  draft: PromptDraft
  sent: SentPrompts
  uploader: AttachmentUploader
  /** Writes the draft to the back end; resolves when that has it. */
  flushDraft: (text: string) => Promise<void>
  readStream: () => SessionStreamState | undefined
  /** Reads the updates that the page's stream lacks. */
  refreshStream: () => Promise<SessionStreamState>
  /** The options as the view last rendered them. */
  view: () => ChatSendingOptions
}

/** Another page may still be sending a stored prompt for this long, so it isn't recovered earlier. */
const othersSendMs = 15_000
const restoredToastMs = 6000

const noComments: ReviewComments = {
  build: (text) => ({ prompt: text, reviewItemIds: [] }),
  takeOut: (text) => text,
  hold: () => {},
  release: () => {},
}

/** Sends prompts from a chat's composer, and puts them back there when that fails. */
export class ChatSender {
  readonly #context: ChatSenderContext
  readonly #changed = new ListenerSet<void>()
  readonly #learnings = new Map<string, DictationLearning>()
  #composer: SendingComposer | undefined
  #isRestoring = false

  constructor(context: ChatSenderContext) {
    this.#context = context
  }

  readonly subscribe = this.#changed.add
  readonly isRestoring = (): boolean => this.#isRestoring

  bindComposer(composer: SendingComposer): () => void {
    this.#composer = composer
    return () => {
      if (this.#composer === composer) this.#composer = undefined
    }
  }

  /** Sends a text as the person's next prompt. */
  async sendChatPrompt(
    text: string,
    attachments: readonly ComposerAttachment[],
    { delivery, written = text, learning = this.#composer?.prepareLearning(text) ?? null }: SendOptions = {},
  ): Promise<void> {
    const { accepting, refuses, sendPrompt, reviewComments = noComments } = this.#context.view()
    if (!accepting || this.#isRestoring || this.#composer?.isPreparing() || refuses?.(text)) return
    const built = reviewComments.build(text)
    if (text === '' && countAttachments(attachments) === 0 && built.reviewItemIds.length === 0) return

    await this.#runAlone(() =>
      this.#hand({ text, written, attachments, ...built, learning }, 'send', (request) =>
        sendPrompt({ ...request, ...(delivery && { delivery }) }),
      ),
    )
  }

  /** Stops the running turn, and sends the draft at once. */
  async interruptAndSendPrompt(): Promise<void> {
    const { draft, readStream, view } = this.#context
    const { accepting, canInterrupt, refuses, interruptAndSend, onInterrupt, reviewComments = noComments } = view()
    if (!accepting || !canInterrupt || this.#isRestoring || this.#composer?.isPreparing()) return
    const { attachments, ...draftNow } = draft.read()
    const text = draftNow.text.trim()
    const built = reviewComments.build(text)
    const queuedCount = readStream()?.queuedPrompts.length ?? 0
    if (!mayInterruptWith(built.prompt, countAttachments(attachments), queuedCount) || refuses?.(text)) return

    const learning = this.#composer?.prepareLearning(text) ?? null
    await this.#runAlone(() =>
      this.#hand({ text, written: text, attachments, ...built, learning }, 'interrupt', (request) => {
        onInterrupt()
        return interruptAndSend(request)
      }),
    )
  }

  /** Runs one send at a time. A send that is requested meanwhile is ignored. */
  async #runAlone(send: () => Promise<void>): Promise<void> {
    const { sent, view } = this.#context
    const { id } = view().session
    if (sent.leaving.has(id)) return
    sent.leaving.add(id)
    const release = holdWorkUnderWay()
    try {
      await send()
    } finally {
      sent.leaving.delete(id)
      release()
    }
  }

  /** Hands a prompt to the back end. Resolves when the prompt is on its way and the composer is empty again. */
  async #hand(
    content: PromptContent & { prompt: string; written: string; learning: DictationLearning | null },
    route: string,
    send: (request: PromptRequest) => Promise<unknown>,
  ): Promise<void> {
    const { draft, sent, flushDraft, readStream, view } = this.#context
    const { session, reviewComments = noComments } = view()
    const { text, written, prompt, reviewItemIds, learning } = content
    const stream = readStream()
    const promptId = sent.resolvePromptId(session.id, stream, content)
    const repeated = sent.find(promptId) ? [] : this.#restoredInDraft()
    if (repeated.length > 0 && !(await this.#haveNotArrived(repeated, route))) return

    reviewComments.hold(reviewItemIds)
    let { attachments } = content
    let records: PromptAttachment[] = []
    if (attachments.length > 0) {
      const uploaded = await this.#upload(attachments)
      if (!uploaded) return reviewComments.release(reviewItemIds)
      ;({ updated: attachments, attachments: records } = uploaded)
    }

    const isEmpty = prompt === '' && attachments.length === 0
    const sending = { text, attachments, reviewItemIds }
    if (!isEmpty) {
      sent.put({
        ...sending,
        promptId,
        sessionId: session.id,
        sentAt: Date.now(),
        state: 'sending',
        epoch: stream?.epoch ?? null,
        isRestored: false,
      })
      if (learning) this.#learnings.set(promptId, learning)
    }
    const request: PromptRequest = {
      sessionId: session.id,
      prompt,
      promptId,
      ...(records.length > 0 && { attachments: records }),
      ...(reviewItemIds.length > 0 && { reviewItemIds: [...reviewItemIds] }),
    }
    const release = holdWorkUnderWay()
    // Not awaited, so that the person can write on while the prompt is sent.
    void send(request)
      .then(
        () => this.#confirm(promptId),
        (error: unknown) => this.handleSendFailure(error, sending, promptId, route),
      )
      .finally(release)
    draft.write(withoutSent(draft.read(), written, idsOf(attachments)))
    // The emptied draft is stored at once: while another device shows the prompt, somebody may send it from there too.
    logFailure('sending a draft', flushDraft(draft.storedText()))
  }

  /** The failed prompts that are still in the composer, perhaps with more text. */
  #restoredInDraft(): SentPrompt[] {
    const { draft, sent, view } = this.#context
    const { id } = view().session
    const now = draft.read()
    return sent.list().filter((prompt) => prompt.isRestored && prompt.sessionId === id && isWithin(now, prompt))
  }

  /**
   * Reads the stream again, which may be older than the lost connection, and answers whether the prompts are missing
   * there. Those that have arrived leave the composer.
   */
  async #haveNotArrived(prompts: readonly SentPrompt[], route: string): Promise<boolean> {
    try {
      const stream = await this.#context.refreshStream()
      this.followStream(this.#context.view().session.id, stream)
      return !prompts.some(({ promptId }) => isPromptInStream(stream, promptId))
    } catch (err) {
      this.#tellFailure(err, route, true)
      return false
    }
  }

  /** Uploads the attachments. Null when that failed; the person was told why. */
  async #upload(attachments: readonly ComposerAttachment[], skipLimit = false): Promise<UploadedAttachments | null> {
    const { client, uploader, draft, view } = this.#context
    const { id: sessionId, taskId } = view().session
    try {
      return await uploadPromptAttachments(
        attachments,
        { kind: 'session', sessionId },
        {
          attachLink: linkAttacherOf(client, taskId),
          upload: uploader.upload,
          onUpdate: (updated) => updateAttachments(draft, updated),
          skipLimit,
        },
      )
    } catch (err) {
      pageLog('composer', 'a prompt was not sent', { err })
      return null
    }
  }

  #confirm(promptId: string): void {
    const { sent, readStream, view } = this.#context
    sent.change(promptId, { state: 'accepted' })
    const stream = readStream()
    if (stream) this.followStream(view().session.id, stream)
  }

  /** Forgets the prompts that the transcript shows now. */
  followStream(sessionId: string, stream: SessionStreamState): void {
    const { draft, sent } = this.#context
    this.#followTakenBack(sessionId, stream)
    if (!sent.list().some((prompt) => prompt.sessionId === sessionId)) return
    for (const prompt of sent.takeConfirmed(sessionId, stream)) {
      this.#learnings.get(prompt.promptId)?.accept()
      this.#learnings.delete(prompt.promptId)
      // A restored prompt has arrived after all. Left in the composer, it would be sent twice.
      const now = draft.read()
      if (prompt.isRestored && isWithin(now, prompt)) {
        draft.write(withoutSent(now, prompt.text.trim(), idsOf(prompt.attachments)))
      }
    }
  }

  handleSendFailure(error: unknown, content: PromptContent, promptId: string, route: string): void {
    const { sent, readStream, view } = this.#context
    const { reviewComments = noComments } = view()
    const stream = readStream()
    const outcome = classifyFailedSend(error, stream, promptId)
    if (outcome === 'landed') return this.#confirm(promptId)

    if (outcome === 'rejected') this.#learnings.delete(promptId)
    reviewComments.release(content.reviewItemIds)
    sent.change(promptId, { state: outcome, epoch: stream?.epoch ?? null })
    const isRestored = this.#restoreIfFree(promptId, content)
    const { text } = content
    const restoring = { label: translate('chat.sendFailed.restoreAction'), onClick: () => this.restorePrompt(promptId) }
    const offer = { actions: [restoring], showCopy: text !== '', copyPayload: text }
    this.#tellFailure(error, route, isRestored, isRestored ? {} : offer)
    void this.settleUnconfirmed()
  }

  /** Finds out what became of prompts whose answer was lost, as soon as the back end can be reached. */
  async settleUnconfirmed(): Promise<void> {
    const { sent, refreshStream, view } = this.#context
    const { id } = view().session
    const list = () =>
      sent.list().filter((prompt) => prompt.sessionId === id && prompt.state === 'unconfirmed' && !prompt.isRestored)
    if (list().length === 0) return
    try {
      this.followStream(id, await refreshStream())
      for (const { promptId } of list()) sent.change(promptId, { isMissing: true })
    } catch (err) {
      pageLog('composer', 'asking for unconfirmed prompts failed', { err })
    }
  }

  #tellFailure(error: unknown, route: string, isInComposer: boolean, offer: Partial<ToastOptions> = {}): void {
    const { session, describeFailure, toastContext } = this.#context.view()
    toast.error({
      id: `send-failed:${session.id}:${route}`,
      title: translate('chat.sendFailed.title'),
      message: describeFailure(error, isInComposer),
      cause: error,
      ...(toastContext && { context: toastContext }),
      ...(isInComposer ? { duration: restoredToastMs, showCopy: false } : offer),
    })
  }

  /** Puts a prompt back into the composer, if that is empty. */
  #restoreIfFree(promptId: string, content: PromptContent): boolean {
    const now = this.#context.draft.read()
    const isFree = (now.text.trim() === '' && now.attachments.length === 0) || isSameDraft(now, content)
    if (isFree) this.#putBack(promptId, content)
    return isFree
  }

  #putBack(promptId: string, { text, attachments }: PromptContent): void {
    const { draft, sent } = this.#context
    draft.write({ text, attachments: attachments.length > 0 ? attachments : draft.read().attachments })
    sent.giveBack(promptId, draft.save())
  }

  /** Puts an unsent prompt into the composer. The composer's own text takes its place among the unsent prompts. */
  restorePrompt(promptId: string): void {
    const { draft, sent, view } = this.#context
    const prompt = sent.find(promptId)
    if (!prompt) return
    const { text, attachments } = draft.read()
    this.#putBack(promptId, prompt)
    if (text.trim() === '' && attachments.length === 0) return
    sent.put({
      text,
      attachments: prompt.attachments.length > 0 ? attachments : [],
      reviewItemIds: [],
      promptId: createId(),
      sessionId: view().session.id,
      sentAt: Date.now(),
      state: 'set-aside',
      epoch: null,
      isRestored: false,
    })
  }

  discardPrompt(promptId: string): void {
    this.#context.sent.remove(promptId)
  }

  /** Recovers the prompts that an earlier page could not finish sending. */
  async recoverLeftBehind(): Promise<void> {
    const { sent, draft, view } = this.#context
    const { session } = view()
    // At once with the draft, which may hold the same text: sent before this, it would come back.
    const [leftBehind] = await Promise.all([sent.readLeftBehind(session.id), draft.loaded])
    for (const prompt of leftBehind) {
      sent.put(prompt)
      const waitMs = prompt.state === 'sending' ? prompt.sentAt + othersSendMs - Date.now() : 0
      if (waitMs > 0) setTimeout(() => this.#recover(prompt.promptId), waitMs)
      else this.#recover(prompt.promptId)
    }
  }

  #recover(promptId: string): void {
    const { sent, readStream } = this.#context
    const stream = readStream()
    const left = sent.find(promptId)
    if (!left) return
    const state = left.state === 'sending' ? 'unconfirmed' : left.state
    sent.put({ ...left, state, epoch: left.epoch ?? stream?.epoch ?? null })
    if (stream) this.followStream(left.sessionId, stream)
    if (sent.find(promptId) && !left.isRestored) this.#restoreIfFree(promptId, left)
  }

  /** Moves a queued prompt back into the composer, unless the agent gets it first. */
  async takeBackQueuedPrompt({ promptId, text = '', attachments = [] }: QueuedPrompt): Promise<void> {
    const { client, sent, readStream, refreshStream, view } = this.#context
    // Without a connection, nobody could tell later which device has taken the prompt back.
    if (client.connection?.state() === 'reconnecting') return tellTakingBackFailed(new ConnectionLostError())
    const { session, reviewComments = noComments } = view()
    const { id: sessionId } = session
    const content = {
      text: reviewComments.takeOut(text, [promptId]),
      attachments: attachments.map(composerAttachmentOf),
    }
    try {
      // The stream is read anew: the page may not know yet that its connection is dead, or that another device was
      // faster.
      const { queuedPrompts } = await refreshStream()
      if (!queuedPrompts.some((queued) => queued.promptId === promptId)) return
    } catch (err) {
      return tellTakingBackFailed(err)
    }
    sent.takenBack.set(promptId, { sessionId, content })
    try {
      await retryOnce(() => client.agent.removeQueuedPrompt(sessionId, promptId))
    } catch (err) {
      // The prompt may have been removed all the same. The stream tells so once the connection is back.
      tellTakingBackFailed(err)
    }
    const stream = readStream()
    if (stream) this.#followTakenBack(sessionId, stream)
  }

  #followTakenBack(sessionId: string, { queuedPrompts, droppedPromptIds }: SessionStreamState): void {
    const { draft, sent } = this.#context
    for (const [promptId, prompt] of sent.takenBack) {
      if (prompt.sessionId !== sessionId || queuedPrompts.some((queued) => queued.promptId === promptId)) continue
      sent.takenBack.delete(promptId)
      if (droppedPromptIds.get(promptId) === 'removed') draft.write(mergeIntoDraft(draft.read(), prompt.content))
    }
  }

  /** Moves all held prompts back into the composer. */
  async restoreHeldPromptsToDraft(): Promise<void> {
    const { sent, view } = this.#context
    const { accepting, session } = view()
    if (!accepting || this.#isRestoring || sent.leaving.has(session.id)) return
    this.#setRestoring(true)
    try {
      await this.#restoreHeld()
    } catch (err) {
      tellTakingBackFailed(err)
    } finally {
      this.#setRestoring(false)
    }
  }

  async #restoreHeld(): Promise<void> {
    const { client, draft, flushDraft, view } = this.#context
    const { session, reviewComments = noComments } = view()
    const { id } = session
    const held = await client.agent.restoreHeldPrompts(id)
    if (!held) return

    const uploaded = await this.#upload(draft.read().attachments, true)
    if (!uploaded) throw new Error('The attachments of the draft could not be uploaded')
    await flushDraft(draft.read().text)
    // The draft is read again, since text of another device may have joined it meanwhile.
    const before = draft.read()

    const merged = {
      text: mergeTexts(reviewComments.takeOut(held.text, held.promptIds), before.text),
      attachments: [...held.attachments, ...uploaded.attachments],
    }
    const confirmed = await retryOnce(() =>
      client.agent.confirmHeldPromptRestore(id, held.restoreId, held.promptIds, merged),
    )
    if (!confirmed) return
    const now = draft.read()
    draft.write({
      text: keepWrittenSince(confirmed.text, before.text, now.text),
      attachments: mergeAttachments(confirmed.attachments.map(composerAttachmentOf), now.attachments),
    })
  }

  #setRestoring(isRestoring: boolean): void {
    this.#isRestoring = isRestoring
    this.#changed.call()
  }
}

function tellTakingBackFailed(err: unknown): void {
  pageLog('composer', 'taking prompts back failed', { err }, 'warn')
  toast.error({ title: translate('chat.sendFailed.title'), message: translate('chat.queueRestoreFailed') })
}

const idsOf = (attachments: readonly ComposerAttachment[]) => attachments.map(({ id }) => id)

const isSameDraft = ({ text, attachments }: DraftContent, other: PromptContent) =>
  promptFingerprint({ text: text.trim(), attachments, reviewItemIds: [] }) ===
  promptFingerprint({ ...other, text: other.text.trim(), reviewItemIds: [] })

/** Whether a draft begins with a prompt's words, or has the files of one without words. */
function isWithin({ text, attachments }: DraftContent, sent: PromptContent): boolean {
  const words = sent.text.trim()
  if (words === '') return attachments.some(({ id }) => sent.attachments.some((attachment) => attachment.id === id))
  return findWrittenBehind(text, words) !== undefined
}

/** Merges the upload's progress into the draft's attachments. Those that were removed meanwhile stay removed. */
export function updateAttachments(draft: PromptDraft, updated: readonly ComposerAttachment[]): void {
  const { attachments } = draft.read()
  const next = attachments.map((attachment) => updated.find(({ id }) => id === attachment.id) ?? attachment)
  if (next.some((attachment, place) => attachment !== attachments[place])) draft.setAttachments(next)
}
