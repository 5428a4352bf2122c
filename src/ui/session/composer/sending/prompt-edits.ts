import { CodedError } from '#common/server/coded-error.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import type { MessageAttachment, UserEntry } from '#ui/session/transcript/stream/entries.ts'
import { createId } from '../attachments/composer-attachment.ts'
import type { PromptDraft, SessionDraftStore } from '../drafts/session-drafts.ts'
import type { ChatSendingOptions } from './chat-sender.ts'
import { retryOnce } from './send-rules.ts'

/** An earlier prompt that is being edited. Sending it removes everything that came after it. */
export interface PromptEdit {
  rowId: string
  sourceSeq: number
  epoch: string | null
  /** The edited text. Like every draft, it outlives the page. */
  draft: PromptDraft
  /** The attachments with which the prompt was sent. */
  attachments: readonly MessageAttachment[]
  sending: boolean
  error: string | null
}

export interface PromptEditsContext {
  client: Pick<BackendClient, 'agent'>
  drafts: SessionDraftStore
  readEpoch: () => string | null
  view: () => ChatSendingOptions
}

export class PromptEdits {
  readonly #context: PromptEditsContext
  readonly #changed = new ListenerSet<void>()
  #edit: PromptEdit | null = null

  constructor(context: PromptEditsContext) {
    this.#context = context
  }

  readonly subscribe = this.#changed.add
  readonly current = (): PromptEdit | null => this.#edit

  async beginEdit({ id, sourceSeq, content, attachments = [] }: UserEntry): Promise<void> {
    if (sourceSeq === undefined || this.#edit?.sending) return
    const { drafts, readEpoch, view } = this.#context
    const draft = drafts.draftOf(`${view().session.id}/edit/${id}`)
    // Waits for the draft: a person who wrote before the earlier prompt is there would send their words without it.
    await draft.loaded
    if (this.#edit?.sending) return
    if (draft.read().text === '') draft.setText(content)
    this.#set({ rowId: id, sourceSeq, epoch: readEpoch(), draft, attachments, sending: false, error: null })
  }

  /** Closes the editor and keeps the edited text for the next time. */
  leaveEdit(): void {
    if (!this.#edit?.sending) this.#set(null)
  }

  /** Closes the editor and drops the text, unless it is being sent: then it has to be there when that fails. */
  cancelEdit(): void {
    if (!this.#edit?.sending) this.#end()
  }

  #end(): void {
    this.#edit?.draft.clear()
    this.#set(null)
  }

  /** `keepAttachments` are the indexes of the attachments that stay with the prompt. */
  async rewindAndResend(text: string, keepAttachments: readonly number[]): Promise<void> {
    const edit = this.#edit
    if (!edit || edit.sending) return
    const { client, view } = this.#context
    const { session } = view()
    const { sourceSeq: beforeSeq, epoch } = edit
    this.#set({ ...edit, sending: true, error: null })
    const request = { beforeSeq, epoch, promptId: createId(), text, keepAttachments }
    try {
      await retryOnce(() => client.agent.rewindSession(session.id, request))
    } catch (err) {
      return this.#set({ ...edit, sending: false, error: describeRewindFailure(err) })
    }
    this.#end()
  }

  #set(edit: PromptEdit | null): void {
    this.#edit = edit
    this.#changed.call()
  }
}

const refusals = {
  REWIND_UNSUPPORTED: 'composer.edit.unsupported',
  REWIND_BUSY: 'composer.edit.busy',
  REWIND_NOT_RUNNING: 'composer.edit.notRunning',
  REWIND_ATTACHMENT_GONE: 'composer.edit.attachmentGone',
} as const

function describeRewindFailure(error: unknown): string {
  const code = error instanceof CodedError ? error.code : ''
  return translate(Object.hasOwn(refusals, code) ? refusals[code as keyof typeof refusals] : 'composer.edit.failed')
}
