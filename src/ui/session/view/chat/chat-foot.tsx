/*
 * Stacks the session's notices and requests above the place where the person writes. Most of the
 * cards get the whole session record and decide for themselves whether to show, so several can
 * stand here at once, in the order of the markup. Whether the session takes prompts decides the
 * end of the stack: the full composer, or only the list of waiting prompts. The composer's handle
 * belongs to the caller, which focuses and fills the composer from outside.
 */
import { memo, type ReactNode, type RefObject } from 'react'
import type { ReviewItem } from '#common/reviews/review-item.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { useSessionAgentControls } from '#ui/session/composer/agent/use-session-agent-controls.tsx'
import { ChatComposer } from '#ui/session/composer/chat-composer.tsx'
import { ComposerArea } from '#ui/session/composer/composer-area.tsx'
import type { PromptComposerHandle } from '#ui/session/composer/prompt-composer.tsx'
import type { ChatSending } from '#ui/session/composer/sending/use-chat-sending.ts'
import { WaitingPrompts } from '#ui/session/composer/waiting-prompts.tsx'
import { LoosePlanOffer } from '#ui/session/plan/open-plan-button.tsx'
import { SessionApprovals } from '#ui/session/transcript/requests/approvals/session-approvals.tsx'
import { AgentReplies } from '#ui/session/transcript/requests/reviews/agent-replies.tsx'
import { AttachedComments } from '#ui/session/transcript/requests/reviews/attached-comments.tsx'
import type { TranscriptRows } from '#ui/session/transcript/rows/transcript-rows.ts'
import { useSessionStream } from '#ui/session/transcript/stream/use-session-transcript.ts'
import { isAtRest } from '../cards/facts-of-session.ts'
import { FailedTurnCard } from '../cards/failed-turn-card.tsx'
import { PausedReportsCard } from '../cards/paused-reports-card.tsx'
import { RetryingCard } from '../cards/retrying-card.tsx'
import { SessionLaunchWait } from '../cards/session-launch-wait.tsx'
import { TurnRetryCard } from '../cards/turn-retry-card.tsx'
import { useTakesPrompts } from '../cards/use-takes-prompts.ts'
import { SessionLimitBar } from '../limit/session-limit-bar.tsx'
import { isTurnActive } from '../status/session-facts.ts'
import { useWorkChips } from '../subagents/use-work-chips.ts'
import { WorkChipStrip } from '../subagents/work-chips.tsx'
import { RestingSession } from './resting-session.tsx'
import { StopReasonLine } from './stop-reason-line.tsx'
import { StopTurnButton } from './stop-turn-button.tsx'

/**
 * The view gets only these two members of the composer's handle, which keeps it independent of the
 * rest.
 */
export type ComposerHandle = Pick<PromptComposerHandle, 'focus' | 'editor'>

/**
 * The component is memoized and compares these props by identity, so a callback or element that
 * the caller creates anew on each render undoes that.
 */
interface ChatFootProps {
  session: SessionRecord
  rows: TranscriptRows
  sending: ChatSending
  /** The comments that are sent with the next prompt. */
  comments: readonly ReviewItem[]
  /**
   * Filled only while the composer is drawn. It is null when the waiting prompts stand in its
   * place, so callers must use `?.`.
   */
  composer: RefObject<ComposerHandle | null>
  active: boolean
  /** The id of the waiting prompt that the conversation shows already. */
  firstPromptId: string | undefined
  /**
   * Drawn only together with the composer, above the attached comments.
   */
  composerLead: ReactNode
  /**
   * Receives the id of the tool call that started the subagent, not the id of a session.
   */
  openSubagent: (toolCallId: string) => void
  /**
   * Receives the index of a quote in the composer; the view scrolls nothing itself but passes it
   * to the conversation.
   */
  onQuoteClick: (index: number) => void
  onOpenSession?: ((session: SessionRecord) => void) | undefined
  /**
   * Reaches only `RestingSession`, so it can be called only while the session is at rest.
   */
  onAuthRecoveryRequired?: ((session: SessionRecord) => void) | undefined
}

/**
 * Everything below the conversation: the session's requests and notices, and the composer. It doesn't render again for
 * the agent's text, so that typing never waits.
 */
export const ChatFoot = memo(function ChatFoot({
  session,
  rows,
  sending,
  comments,
  composer,
  active,
  firstPromptId,
  composerLead,
  openSubagent,
  onQuoteClick,
  onOpenSession,
  onAuthRecoveryRequired,
}: ChatFootProps) {
  const { id } = session
  // Decides whether the composer shows a button that stops the turn. That button hands focus back
  // to the composer through the ref.
  const turnActive = isTurnActive(session)
  // Reduces the stream to the one fact that the failed-turn card needs. Without a last error the
  // comparison is `undefined !== undefined`, which is false.
  const { data: isReasonSaid } = useSessionStream(id, ({ lastTurnError }) => lastTurnError?.echoRowId !== undefined)
  // True only if the session takes prompts and its folder isn't missing. The same value steers the
  // agent controls and the choice of composer below, so the two can't disagree.
  const writes = useTakesPrompts(session)
  // A resting session has its accounts and its way to run beside the button that resumes it.
  const controls = useSessionAgentControls(session, { accountPicks: writes, strategySwitch: writes })
  // `useWorkChips` is a hook although it is called inside the markup. It must stay unconditional:
  // moving it behind a condition would break React's order of hooks.
  return (
    <ComposerArea confirm={controls.continueAsDialog}>
      <WorkChipStrip chips={useWorkChips(session, rows, openSubagent)} />
      <LoosePlanOffer />
      <PausedReportsCard session={session} />
      {session.taskId && <AgentReplies taskId={session.taskId} sessionId={id} active={active} />}
      <SessionApprovals sessionId={id} focusNext={undefined} />
      <SessionLaunchWait session={session} />
      <RetryingCard session={session} />
      <TurnRetryCard session={session} />
      <FailedTurnCard session={session} isReasonSaid={isReasonSaid} />
      <SessionLimitBar session={session} onOpenSession={onOpenSession} />
      <StopReasonLine session={session} onOpenSession={onOpenSession} />
      {isAtRest(session) && <RestingSession {...{ session, active, controls, onAuthRecoveryRequired }} />}
      {writes ? (
        <>
          {composerLead}
          <AttachedComments sessionId={id} comments={comments} />
          <ChatComposer
            ref={composer}
            session={session}
            sending={sending}
            active={active}
            turnActive={turnActive}
            shownPromptId={firstPromptId}
            onQuoteClick={onQuoteClick}
            steering={controls.steering}
            options={controls.agentControls}
            actions={turnActive && <StopTurnButton sessionId={id} focusNext={() => composer.current?.focus()} />}
          />
        </>
      ) : (
        <WaitingPrompts sessionId={id} sending={sending} shownPromptId={firstPromptId} />
      )}
    </ComposerArea>
  )
})
