/*
 * Connects a chat view to the objects that send its prompts and edit its earlier ones. The hook
 * builds both for the session, along with an uploader, and renders from the state that they
 * publish. Effects feed the sender: with prompts left by an earlier page, with stream states
 * applied to this session, and with reconnects. Sent prompts and drafts live in stores outside the
 * hook, so they outlast the view and a rebuilt sender.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useEffect, useMemo, useSyncExternalStore } from 'react'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import type { UserEntry } from '#ui/session/transcript/stream/entries.ts'
import { cachedStream, sessionStreamQuery, streamApplied } from '#ui/session/transcript/stream/history/live-stream.ts'
import { useFileAccess } from '../attachments/file-access.ts'
import { createAttachmentUploader, type AttachmentUploader } from '../attachments/uploader.ts'
import { useSessionDraftPersistence } from '../drafts/draft-sync.ts'
import { sessionDrafts, type PromptDraft } from '../drafts/session-drafts.ts'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'
import { ChatSender, type ChatSendingOptions } from './chat-sender.ts'
import { PromptEdits, type PromptEdit } from './prompt-edits.ts'
import { sentPrompts } from './sent-prompts.ts'

/** Sends everything that leaves a chat's composer. */
export interface ChatSending extends Pick<
  ChatSender,
  | 'sendChatPrompt'
  | 'interruptAndSendPrompt'
  | 'restoreHeldPromptsToDraft'
  | 'takeBackQueuedPrompt'
  | 'restorePrompt'
  | 'discardPrompt'
  | 'bindComposer'
> {
  draft: PromptDraft
  uploader: AttachmentUploader
  /** The `accepting` option of the view. */
  accepting: boolean
  canInterrupt: boolean
  /** Comments are attached, so that the prompt needs no text of its own. */
  hasComments: boolean
  /** Held prompts are being moved back into the composer. */
  isRestoring: boolean
  /** The earlier prompt that is being edited. Its editor replaces the composer. */
  edit: PromptEdit | null
  beginEdit: (entry: UserEntry) => void
  leaveEdit: () => void
  cancelEdit: () => void
  rewindAndResend: (text: string, keepAttachments: readonly number[]) => Promise<void>
}

/**
 * Call it once for each chat view, and give the result to the composer: `const sending = useChatSending({ session, …
 * })`.
 */
export function useChatSending(options: ChatSendingOptions): ChatSending {
  const sessionId = options.session.id
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const access = useFileAccess()
  // Through `view`, the long-lived sender and edits read the options of the latest render, so a
  // changed option doesn't rebuild them.
  const view = useLatest(options)
  const draft = sessionDrafts.draftOf(sessionId)
  const { flushDraft } = useSessionDraftPersistence(sessionId, draft)

  const { sender, edits, uploader } = useMemo(() => {
    const uploader = createAttachmentUploader(client, access)
    // Only looks into the cache and may find nothing. `refreshStream` fetches even if a stream is
    // cached, since a `staleTime` of 0 counts it as stale.
    const readStream = () => cachedStream({ queryClient, sessionId })
    const refreshStream = () =>
      queryClient.fetchQuery({ ...sessionStreamQuery({ queryClient, agent: client.agent, sessionId }), staleTime: 0 })
    const shared = { client, view: () => view.current }
    return {
      uploader,
      sender: new ChatSender({ ...shared, draft, sent: sentPrompts, uploader, flushDraft, readStream, refreshStream }),
      edits: new PromptEdits({ ...shared, drafts: sessionDrafts, readEpoch: () => readStream()?.epoch ?? null }),
    }
  }, [client, queryClient, access, sessionId, draft, flushDraft, view])

  useEffect(() => {
    void sender.recoverLeftBehind()
    // A stream that is already cached is followed at once, without waiting for the next update.
    const stream = cachedStream({ queryClient, sessionId })
    if (stream) sender.followStream(sessionId, stream)
    // Updates of other sessions arrive here too and are skipped. The returned function ends the
    // subscription with the effect.
    return streamApplied.add((applied) => {
      if (applied.sessionId === sessionId) sender.followStream(sessionId, applied.state)
    })
  }, [sender, queryClient, sessionId])

  // A client may lack `events` or `onReconnect`; then nothing is subscribed and there is nothing
  // to clean up.
  useEffect(() => client.events?.onReconnect?.(() => void sender.settleUnconfirmed()), [client, sender])

  const { accepting, canInterrupt, reviewComments } = options
  // Building with an empty text is enough to learn whether any comment would go along.
  const hasComments = reviewComments !== undefined && reviewComments.build('').reviewItemIds.length > 0
  const isRestoring = useSyncExternalStore(sender.subscribe, sender.isRestoring)
  const edit = useSyncExternalStore(edits.subscribe, edits.current)
  // The object stays the same until a listed value changes, so a render with other options alone
  // doesn't replace it.
  return useMemo(
    () => ({
      draft,
      uploader,
      accepting,
      canInterrupt,
      hasComments,
      isRestoring,
      edit,
      // Wrapped in arrow functions, the methods keep `sender` as their `this` when they are passed
      // around.
      sendChatPrompt: (...prompt) => sender.sendChatPrompt(...prompt),
      interruptAndSendPrompt: () => sender.interruptAndSendPrompt(),
      restoreHeldPromptsToDraft: () => sender.restoreHeldPromptsToDraft(),
      takeBackQueuedPrompt: (prompt) => sender.takeBackQueuedPrompt(prompt),
      restorePrompt: (promptId) => sender.restorePrompt(promptId),
      discardPrompt: (promptId) => sender.discardPrompt(promptId),
      bindComposer: (composer) => sender.bindComposer(composer),
      // The result is dropped, so a caller can't wait for it; `rewindAndResend` does hand on its
      // promise.
      beginEdit: (entry) => void edits.beginEdit(entry),
      leaveEdit: () => edits.leaveEdit(),
      cancelEdit: () => edits.cancelEdit(),
      rewindAndResend: (text, keepAttachments) => edits.rewindAndResend(text, keepAttachments),
    }),
    [draft, uploader, accepting, canInterrupt, hasComments, isRestoring, edit, sender, edits],
  )
}
