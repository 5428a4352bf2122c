/*
 * Joins the transcript of a chat session, its composer and its side pane into one view. The
 * transcript and the stream of queued prompts come in by session id, become rows, and go from
 * there to the conversation, the prompt navigation and the foot. Conversation and composer don't
 * know each other: quotes, replies and focus pass between them through refs and callbacks made
 * here. Many of these are memoized, because the parts below compare them by identity.
 */
import { use, useCallback, useEffect, useMemo, useReducer, useRef, type ReactNode } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { hasOpenDialog } from '#ui/components/primitives/hotkeys/hotkeys-provider.tsx'
import { useEndsWithView } from '#ui/foundation/kept-view.ts'
import { useDeferredComposerWrite } from '#ui/session/composer/deferred-write.ts'
import { useDraft } from '#ui/session/composer/drafts/use-draft.ts'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'
import { PlanOfferContext, useOpenPlan } from '#ui/session/plan/open-plan.ts'
import { PlanPane } from '#ui/session/plan/plan-pane.tsx'
import { OpenSubagentContext } from '#ui/session/transcript/requests/origins/prompt-origin-chip.tsx'
import { useHeldReviewItems } from '#ui/session/transcript/requests/reviews/use-held-review-items.ts'
import { TranscriptEmptyState } from '#ui/session/transcript/rows/messages/transcript-empty-state.tsx'
import { Conversation, type ConversationHandle } from '#ui/session/transcript/conversation.tsx'
import { useChatJumpTargets } from '#ui/session/transcript/jumps/jump-targets.ts'
import { useTranscriptRows } from '#ui/session/transcript/rows/transcript-rows.ts'
import { TranscriptView } from '#ui/session/transcript/rows/transcript.tsx'
import type { AssistantEntry } from '#ui/session/transcript/stream/entries.ts'
import { useSubagentCall } from '#ui/session/transcript/stream/use-history-pages.ts'
import { useSessionStream, useSessionTranscript } from '#ui/session/transcript/stream/use-session-transcript.ts'
import { useSessionSeenEffect } from '../actions/seen.ts'
import { takesPrompts } from '../cards/facts-of-session.ts'
import { SessionOriginLines } from '../origin/session-origin-lines.tsx'
import { anchorAtViewport, listPromptAnchors } from '../prompts/prompt-anchors.ts'
import { useQueueAnnouncements } from '../prompts/queue-announcements.ts'
import { usePromptNavigation, useVisibleRange } from '../prompts/use-prompt-navigation.ts'
import { SessionPaneContext } from '../session-pane.ts'
import { SessionViewFrame } from '../session-view-frame.tsx'
import { isTurnActive } from '../status/session-facts.ts'
import { useTurnAnnouncements } from '../status/turn-announcements.ts'
import { useOpenSubagentPane, useSubagentPane } from '../subagents/open-pane.ts'
import { SubagentPane } from '../subagents/subagent-pane.tsx'
import { ChatFoot, type ComposerHandle } from './chat-foot.tsx'
import { useFirstPrompt } from './first-prompt.ts'
import { quotePassage, quoteReply } from './quote-reply.ts'
import { useEditOffers } from './use-edit-offers.ts'
import { useViewSending } from './use-view-sending.ts'
import { WorkStatus } from './work-status.tsx'

export interface ChatSessionViewProps {
  session: SessionRecord
  /** The person works in this view. */
  active?: boolean
  /** The view is folded up to a narrow strip. */
  collapsed?: boolean
  /** Shown before the composer. */
  composerLead?: ReactNode
  /** Called when a prompt was refused because the agent isn't signed in. */
  onAuthRequired: ((session: SessionRecord) => void) | undefined
  /** Called when the session needs a sign-in to continue. */
  onAuthRecoveryRequired: ((session: SessionRecord) => void) | undefined
  onOpenSession?: ((session: SessionRecord) => void) | undefined
  onAdopted: ((sessionId: string) => void) | undefined
}

/** Shows a session whose agent runs as a chat. */
export const ChatSessionView = (props: ChatSessionViewProps) => (
  <TranscriptView>
    <ChatView {...props} />
  </TranscriptView>
)

/**
 * One shared array, because a literal `[]` as the default would be a new value on every render for
 * the hooks that get `queued`.
 */
const none: readonly never[] = []

function ChatView({
  session,
  active = false,
  collapsed = false,
  composerLead,
  onAuthRequired,
  onAuthRecoveryRequired,
  onOpenSession,
}: ChatSessionViewProps) {
  const { id } = session
  const transcript = useSessionTranscript(id)
  const { messages, streamingPreview } = transcript
  const stream = useSessionStream(id, ({ queuedPrompts }) => queuedPrompts)
  const { data: queued = none, isPending } = stream
  // Everything below uses these rows, not the transcript's own. With no entries yet and a queued
  // prompt `p1` that isn't held, `rows.entries` holds one user entry with the id `queued:p1`, and
  // `firstPromptId` is `p1`.
  const { rows, firstPromptId } = useFirstPrompt(id, useTranscriptRows(transcript), queued)
  const comments = useHeldReviewItems(session.taskId ?? '', id)
  const sending = useViewSending(session, comments, onAuthRequired)
  // A view that is folded up doesn't count as seen, even when it is the active one.
  useSessionSeenEffect(session, active && !collapsed)
  useQueueAnnouncements({ sessionId: id, queued, entries: messages, enabled: true, active })
  useTurnAnnouncements(session, active)
  // A hidden view isn't kept during a turn, because each of the agent's words would be drawn for nobody.
  useEndsWithView(isTurnActive(session))

  // Depends on the entries alone, so scrolling moves the index below without listing the anchors
  // again.
  const anchors = useMemo(() => listPromptAnchors(rows.entries), [rows.entries])
  const { visibleRange: range, onVisibleRangeChange } = useVisibleRange()
  const viewportIndex = anchorAtViewport(anchors, range)
  // `canRespond` is a function so that open dialogs are checked when it is called, not when the
  // view was rendered.
  usePromptNavigation({ anchors, viewportIndex, range, active, canRespond: () => !hasOpenDialog() })

  const composer = useRef<ComposerHandle>(null)
  // These three steps build on each other: the id of the open tool call, then the call itself,
  // then the pane, which is told whether the call was found. An id without a call leaves
  // `subagent` undefined, and the side pane isn't drawn for it.
  const openToolCallId = useOpenSubagentPane(id)
  const subagent = useSubagentCall(id, openToolCallId, transcript.transcriptToolCalls)
  const { paneApi, registerComposerFocus, ...pane } = useSubagentPane(id, openToolCallId, subagent !== undefined)
  // The registered function reads the ref when it is called, so it also reaches a composer that
  // was mounted later and does nothing while there is none.
  useEffect(() => registerComposerFocus(() => composer.current?.focus()), [registerComposerFocus])

  const {
    offer: planOffer,
    plan,
    close: closePlan,
  } = useOpenPlan(id, {
    focusComposer: () => composer.current?.focus(),
  })

  const { draft } = sending
  // Selects a boolean instead of the text. Spaces alone don't count as typing.
  const isTyping = useDraft(draft, ({ text }) => text.trim() !== '')
  // While an earlier prompt is being edited, the composer is hidden, and words for it wait.
  const [, askForComposer] = useReducer((asked: number) => asked + 1, 0)
  // The one way in which replies, quotes and discussions reach the draft. The first argument says
  // whether the composer can take words now: no prompt is being edited and the session takes
  // prompts.
  const write = useDeferredComposerWrite<(written: string) => string>(
    sending.edit === null && takesPrompts(session),
    active,
    (compose) => {
      // Reads the draft at the moment of writing, so that a write that had to wait builds on the
      // current text and doesn't overwrite it with an older one.
      draft.setText(compose(draft.read().text))
      composer.current?.focus()
    },
    askForComposer,
  )
  const onReply = useCallback((entry: AssistantEntry) => write((written) => quoteReply(entry, written), false), [write])
  const onQuote = useCallback((passage: string) => write((written) => quotePassage(passage, written), false), [write])
  const { openDraftFromMessage } = use(SessionPaneContext)
  // Read through a ref, so that the callback below gets the current record without being made anew
  // each time the record changes.
  const latestSession = useLatest(session)
  const { epoch } = transcript
  // Exists only if the pane can open drafts and the transcript has an epoch; the prop is otherwise
  // left out of the conversation. A click at `seq` 42 opens a draft whose source ends at 42 in
  // that epoch. The epoch is a dependency, so that number and epoch come from the same transcript.
  const onGoOnFrom = useMemo(
    () =>
      openDraftFromMessage && epoch !== null
        ? (seq: number) => openDraftFromMessage(latestSession.current, { sourceLastSeq: seq, sourceEpoch: epoch })
        : undefined,
    [openDraftFromMessage, latestSession, epoch],
  )
  // The questions are added to the draft as a quote, and the person's words follow it directly.
  const onDiscuss = useCallback(
    (questions: string, words: string) => write((written) => quotePassage(questions, written) + words, false),
    [write],
  )
  const conversation = useRef<ConversationHandle>(null)
  // Needs no dependencies, because the ref object stays the same and its handle is read on each
  // click.
  const onQuoteClick = useCallback((index: number) => conversation.current?.showQuote(index), [])
  const jumps = useChatJumpTargets(id, { transcript, entries: rows.entries })
  // A queue that isn't empty is passed on as a plain flag, since only its presence matters here.
  const editOfferOf = useEditOffers(session, queued.length > 0, sending)
  // Kept, because the transcript draws its status anew whenever it is another element.
  const isWriting = streamingPreview !== null
  // False during a repeated fetch as well as before the first result. The status then gets null
  // instead of entries that may be out of date.
  const isRead = stream.isSuccess && !stream.isFetching
  const status = useMemo(
    () => <WorkStatus session={session} entries={isRead ? messages : null} isWriting={isWriting} />,
    [session, messages, isRead, isWriting],
  )
  // Used in two places: as the header once there are rows and `baseSeq` is 0, and inside the empty
  // state of a new session.
  const origin = useMemo(
    () => <SessionOriginLines session={session} onOpenSession={onOpenSession} />,
    [session, onOpenSession],
  )
  // Waiting for the stream keeps the empty state from flashing up before queued prompts are known,
  // and a session that is still being spawned doesn't show it either.
  const isNew = !isPending && session.state !== 'spawning' && takesPrompts(session)
  // A subagent takes the side pane before a plan. The plan isn't closed by this, so it shows again
  // once the subagent's pane is gone, if it is still open.
  return (
    <OpenSubagentContext value={paneApi.open}>
      <PlanOfferContext value={planOffer}>
        <SessionViewFrame
          aside={
            subagent ? (
              <SubagentPane
                {...pane}
                session={session}
                call={subagent}
                transcript={transcript}
                queuedPrompts={queued}
              />
            ) : (
              plan !== null && <PlanPane session={session} plan={plan} onClose={closePlan} />
            )
          }
          foot={
            <ChatFoot
              session={session}
              rows={rows}
              sending={sending}
              comments={comments.items}
              composer={composer}
              active={active}
              firstPromptId={firstPromptId}
              composerLead={composerLead}
              openSubagent={paneApi.open}
              onQuoteClick={onQuoteClick}
              onOpenSession={onOpenSession}
              onAuthRecoveryRequired={onAuthRecoveryRequired}
            />
          }
        >
          <Conversation
            ref={conversation}
            session={session}
            active={active}
            transcript={transcript}
            rows={rows}
            turnActive={isTurnActive(session)}
            header={rows.entries.length > 0 && transcript.baseSeq === 0 && origin}
            emptyState={isNew && <TranscriptEmptyState typing={isTyping}>{origin}</TranscriptEmptyState>}
            footer={status}
            onReply={onReply}
            onQuote={onQuote}
            onDiscuss={onDiscuss}
            {...(onGoOnFrom && { onGoOnFrom })}
            focusComposer={() => composer.current?.focus()}
            draft={draft}
            {...jumps}
            {...(editOfferOf && { editOfferOf })}
            onVisibleRangeChange={onVisibleRangeChange}
          />
        </SessionViewFrame>
      </PlanOfferContext>
    </OpenSubagentContext>
  )
}
