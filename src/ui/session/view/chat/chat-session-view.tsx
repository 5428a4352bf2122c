import { useCallback, useEffect, useMemo, useRef, type ReactNode } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { hasOpenDialog } from '#ui/components/primitives/hotkeys/hotkeys-provider.tsx'
import { ChatComposer } from '#ui/session/composer/chat-composer.tsx'
import { ComposerArea } from '#ui/session/composer/composer-area.tsx'
import type { PromptComposerHandle } from '#ui/session/composer/prompt-composer.tsx'
import { SessionApprovals } from '#ui/session/transcript/requests/approvals/session-approvals.tsx'
import { OpenSubagentContext } from '#ui/session/transcript/requests/origins/prompt-origin-chip.tsx'
import { TranscriptEmptyState } from '#ui/session/transcript/rows/messages/transcript-empty-state.tsx'
import { useTranscriptRows } from '#ui/session/transcript/rows/transcript-rows.ts'
import { Transcript, TranscriptView } from '#ui/session/transcript/rows/transcript.tsx'
import type { AssistantEntry } from '#ui/session/transcript/stream/entries.ts'
import { useSessionStream, useSessionTranscript } from '#ui/session/transcript/stream/use-session-transcript.ts'
import { useSessionSeenEffect } from '../actions/seen.ts'
import { ActivityUnconfirmedCard } from '../cards/activity-unconfirmed-card.tsx'
import { isAtRest, takesPrompts } from '../cards/facts-of-session.ts'
import { TurnRetryCard } from '../cards/turn-retry-card.tsx'
import { SessionOriginLines } from '../origin/session-origin-lines.tsx'
import { anchorAtViewport, listPromptAnchors } from '../prompts/prompt-anchors.ts'
import { useQueueAnnouncements } from '../prompts/queue-announcements.ts'
import { usePromptNavigation, useVisibleRange } from '../prompts/use-prompt-navigation.ts'
import { SessionViewFrame } from '../session-view-frame.tsx'
import { isTurnActive } from '../status/session-facts.ts'
import { useOpenSubagentPane, useSubagentPane } from '../subagents/open-pane.ts'
import { SubagentPane } from '../subagents/subagent-pane.tsx'
import { useWorkChips } from '../subagents/use-work-chips.ts'
import { WorkChipStrip } from '../subagents/work-chips.tsx'
import { RestingSession } from './resting-session.tsx'
import { StopTurnButton } from './stop-turn-button.tsx'
import { quoteReply } from './quote-reply.ts'
import { StopReasonLine } from './stop-reason-line.tsx'
import { useViewSending } from './use-view-sending.ts'

export interface ChatSessionViewProps {
  session: SessionRecord
  /** The view is the one that the person works in. */
  active?: boolean
  /** Only a strip of the view is there. */
  collapsed?: boolean
  /** Stands before the composer. */
  composerLead?: ReactNode
  /** A prompt was refused because the agent is not signed in. */
  onAuthRequired?: ((session: SessionRecord) => void) | undefined
  /** The session can go on once its agent is signed in. */
  onAuthRecoveryRequired?: ((session: SessionRecord) => void) | undefined
  onOpenSession?: ((session: SessionRecord) => void) | undefined
  onAdopted?: ((sessionId: string) => void) | undefined
}

const none: readonly never[] = []

/** A conversation with an agent, and whatever the session needs of the person. */
export function ChatSessionView(props: ChatSessionViewProps) {
  return (
    <TranscriptView>
      <ChatView {...props} />
    </TranscriptView>
  )
}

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
  const rows = useTranscriptRows(transcript)
  const { data: queued = none } = useSessionStream(id, (stream) => stream.queuedPrompts)
  const turnActive = isTurnActive(session)
  const sending = useViewSending(session, onAuthRequired)
  useSessionSeenEffect(session, active && !collapsed)
  useQueueAnnouncements({ sessionId: id, queued, entries: transcript.messages, enabled: true, active })

  const anchors = useMemo(() => listPromptAnchors(rows.entries), [rows.entries])
  const { visibleRange: range, onVisibleRangeChange } = useVisibleRange()
  const viewportIndex = anchorAtViewport(anchors, range)
  usePromptNavigation({ anchors, viewportIndex, range, active, canRespond: () => !hasOpenDialog() })

  const composer = useRef<Pick<PromptComposerHandle, 'focus' | 'editor'>>(null)
  const openToolCallId = useOpenSubagentPane(id)
  const subagent = transcript.transcriptToolCalls.find(({ toolCallId }) => toolCallId === openToolCallId)
  const pane = useSubagentPane(id, openToolCallId, subagent !== undefined)
  const { registerComposerFocus } = pane
  useEffect(() => registerComposerFocus(() => composer.current?.focus()), [registerComposerFocus])
  const chips = useWorkChips(session, rows, pane.paneApi.open)

  const { draft } = sending
  const onReply = useCallback(
    (entry: AssistantEntry) => {
      draft.setText(quoteReply(entry, draft.read().text))
      composer.current?.focus()
    },
    [draft],
  )
  const origin = <SessionOriginLines session={session} onOpenSession={onOpenSession} />
  return (
    <OpenSubagentContext value={pane.paneApi.open}>
      <SessionViewFrame
        aside={subagent && <SubagentPane {...pane} call={subagent} transcript={transcript} queuedPrompts={queued} />}
        foot={
          <ComposerArea>
            <WorkChipStrip chips={chips} />
            <ActivityUnconfirmedCard session={session} />
            <SessionApprovals sessionId={id} />
            <TurnRetryCard session={session} />
            <StopReasonLine session={session} onOpenSession={onOpenSession} />
            {isAtRest(session) && <RestingSession session={session} onAuthRecoveryRequired={onAuthRecoveryRequired} />}
            {takesPrompts(session) && (
              <>
                {composerLead}
                <ChatComposer
                  ref={composer}
                  session={session}
                  sending={sending}
                  active={active}
                  turnActive={turnActive}
                  actions={turnActive && <StopTurnButton sessionId={id} />}
                />
              </>
            )}
          </ComposerArea>
        }
      >
        <Transcript
          sessionId={id}
          transcript={transcript}
          rows={rows}
          turnActive={turnActive}
          header={rows.entries.length > 0 && transcript.baseSeq === 0 && origin}
          emptyState={<TranscriptEmptyState>{origin}</TranscriptEmptyState>}
          onReply={onReply}
          onVisibleRangeChange={onVisibleRangeChange}
        />
      </SessionViewFrame>
    </OpenSubagentContext>
  )
}
