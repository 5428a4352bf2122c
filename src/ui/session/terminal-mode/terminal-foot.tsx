/*
 * Builds the area below an agent's terminal and decides which input stands there. A session that
 * takes prompts gets either the full composer or a compact bar, and one that takes none gets
 * neither, only its notices and requests. The choice is kept per session, and a draft with content
 * switches the composer on by itself. Focus moves between the composer and the terminal through
 * one ref and one callback, depending on which input is mounted. The bar also shows what the
 * program reports about its work.
 */
import { useQuery } from '@tanstack/react-query'
import { PenLine } from 'lucide-react'
import { use, useEffect, useRef, type ReactNode } from 'react'
import type { ReviewItem } from '#common/reviews/review-item.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { FitStageScope, fitPart, HideFromStage, useFitStage } from '#ui/components/fit/fit-stage.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { OptionalTooltip } from '#ui/components/primitives/tooltip/optional-tooltip.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { terminalsQuery } from '#ui/foundation/terminals/terminals-query.ts'
import { useSessionAgentControls } from '#ui/session/composer/agent/use-session-agent-controls.tsx'
import { ComposerArea } from '#ui/session/composer/composer-area.tsx'
import { useEarlyWords } from '#ui/session/composer/early-words.ts'
import type { PromptComposerHandle } from '#ui/session/composer/prompt-composer.tsx'
import { SessionHookHealth } from '#ui/session/status/hook-health.tsx'
import {
  ProgramProcessRows,
  ProgramStatusHeadline,
  programStatusQuery,
  summarizeProgramStatus,
} from '#ui/session/status/program-status.tsx'
import { useSessionAccountLabel } from '#ui/session/status/use-session-account-label.ts'
import { useSetTerminalRichInput } from '#ui/session/terminal/settings/terminal-rich-input-setting.ts'
import { SessionApprovals } from '#ui/session/transcript/requests/approvals/session-approvals.tsx'
import { AgentReplies } from '#ui/session/transcript/requests/reviews/agent-replies.tsx'
import { AttachedComments } from '#ui/session/transcript/requests/reviews/attached-comments.tsx'
import { ActivityUnconfirmedCard } from '#ui/session/view/cards/activity-unconfirmed-card.tsx'
import { isAtRest } from '#ui/session/view/cards/facts-of-session.ts'
import { FailedTurnCard } from '#ui/session/view/cards/failed-turn-card.tsx'
import { PausedReportsCard } from '#ui/session/view/cards/paused-reports-card.tsx'
import { SessionLaunchWait } from '#ui/session/view/cards/session-launch-wait.tsx'
import { TurnRetryCard } from '#ui/session/view/cards/turn-retry-card.tsx'
import { useTakesPrompts } from '#ui/session/view/cards/use-takes-prompts.ts'
import { RestingSession } from '#ui/session/view/chat/resting-session.tsx'
import { StopReasonLine } from '#ui/session/view/chat/stop-reason-line.tsx'
import { SessionLimitBar } from '#ui/session/view/limit/session-limit-bar.tsx'
import { late } from '#ui/foundation/start/lazy-module.tsx'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { setComposerOpened, useComposerShown } from './delivery/composer-visibility.ts'
import { TerminalDeliveryStrip } from './delivery/terminal-delivery-strip.tsx'
import type { TerminalPrompting } from './delivery/use-terminal-prompts.ts'
import { TerminalComposer } from './terminal-composer.tsx'
import styles from './terminal-mode.module.css'
import { VoiceLearningContext } from '#ui/session/composer/dictation/use-dictation-ledger.ts'
import { TerminalReadAloud } from './terminal-read-aloud.tsx'
import { TerminalPermission } from './terminal-permission.tsx'

/**
 * Loaded by a dynamic import and not with this module. The bar renders it only where dictation is
 * available.
 */
const TerminalDictation = late(() => import('./input/terminal-dictation.tsx'), 'TerminalDictation')

interface TerminalFootProps {
  prompting: TerminalPrompting
  /**
   * Already false for a collapsed view, because the parent combines both conditions before passing
   * it on.
   */
  active: boolean
  /** The comments that are sent with the next prompt. */
  comments: readonly ReviewItem[]
  focusTerminal: () => void
  /** The selected text of the terminal. */
  readSelection: () => string
  /**
   * Only passed through to the composer, which registers its question there. The bar has no files
   * to add and registers none.
   */
  bindAttaching: (isAttaching: () => boolean) => void
  onAuthRecoveryRequired: ((session: SessionRecord) => void) | undefined
}

/** Everything below an agent's terminal: the session's requests and notices, and the composer. */
export function TerminalFoot({
  prompting,
  active,
  comments,
  focusTerminal,
  readSelection,
  bindAttaching,
  onAuthRecoveryRequired,
}: TerminalFootProps) {
  const { draft, onOpenSession, session } = prompting
  const { id: sessionId } = session
  const setUsual = useSetTerminalRichInput()
  const writes = useTakesPrompts(session)
  // Called here and not in the composer or the bar, so the state of these controls outlasts a
  // switch between the two. Whichever is shown gets the same `agentControls`. Account picks and
  // the strategy switch are on only while the session takes prompts.
  const controls = useSessionAgentControls(session, { accountPicks: writes, strategySwitch: writes })
  // The hook has to stand before `&&`. The other way round it would be skipped whenever `writes`
  // is false, and React needs the same hooks in the same order on each render.
  const showsComposer = useComposerShown(sessionId) && writes
  // Empty while the bar stands in for the composer. The approvals use this to choose where the
  // focus goes after an answer: to the composer if there is one, otherwise to the terminal.
  const composer = useRef<PromptComposerHandle>(null)

  // The composer is shown whenever it holds a prompt that was begun or put back.
  useEffect(() => {
    // Opens the composer but never hides it, so clearing the text does not take the composer away
    // while someone writes. It leaves the usual setting alone, because a draft that was put back
    // is not a choice the person made.
    const show = () => {
      const { text, attachments } = draft.read()
      // White space alone does not count as a prompt: two spaces without a file leave things as
      // they are, while no text with one attachment opens the composer.
      if (text.trim() !== '' || attachments.length > 0) setComposerOpened(sessionId, true)
    }
    // A promise cannot be cancelled. Without this flag, a draft that finishes loading after the
    // effect was cleaned up would still open the composer of the earlier session.
    let isCurrent = true
    // Covers a stored draft, which may arrive only after this effect has run. The subscription
    // below covers the changes that follow.
    void draft.loaded.then(() => isCurrent && show())
    const unsubscribe = draft.subscribe(show)
    return () => {
      isCurrent = false
      unsubscribe()
    }
  }, [draft, sessionId])
  useEarlyWords(session.taskId, draft, active && writes)

  // Runs only for a deliberate choice by button. It changes this session and also the usual
  // setting. Hiding does not touch the draft, so a composer with text in it can be hidden, and the
  // next change of the draft opens it again.
  const chooseComposer = (isChosen: boolean) => {
    setComposerOpened(sessionId, isChosen)
    setUsual(isChosen)
    // The button that was pressed goes away with the composer, so the focus must be given a new
    // place. In the other direction, the composer takes care of its own focus.
    if (!isChosen) focusTerminal()
  }
  // The notices get the session and decide for themselves whether to show anything. Replies need a
  // task, and held comments are listed only while the session can take the prompt that would carry
  // them.
  return (
    <ComposerArea confirm={controls.continueAsDialog}>
      {session.taskId && <AgentReplies taskId={session.taskId} sessionId={sessionId} active={active} />}
      <SessionApprovals
        sessionId={sessionId}
        focusNext={() => (composer.current ? composer.current.focus() : focusTerminal())}
      />
      <ActivityUnconfirmedCard session={session} />
      <PausedReportsCard session={session} />
      <SessionLaunchWait session={session} />
      <TurnRetryCard session={session} />
      <FailedTurnCard session={session} />
      <SessionLimitBar session={session} onOpenSession={onOpenSession} />
      <StopReasonLine session={session} onOpenSession={onOpenSession} />
      {isAtRest(session) && <RestingSession {...{ session, active, controls, onAuthRecoveryRequired }} />}
      {writes && <AttachedComments sessionId={sessionId} comments={comments} />}
      {showsComposer ? (
        <div>
          <TerminalDeliveryStrip sessionId={sessionId} placement="composer" composer={composer} />
          <TerminalComposer
            composer={composer}
            prompting={prompting}
            hasComments={comments.length > 0}
            active={active}
            options={
              <>
                {controls.agentControls}
                <SessionHookHealth session={session} />
              </>
            }
            onHide={() => chooseComposer(false)}
            bindAttaching={bindAttaching}
          />
        </div>
      ) : (
        writes && (
          <TerminalBar
            prompting={prompting}
            focusTerminal={focusTerminal}
            readSelection={readSelection}
            onWrite={() => chooseComposer(true)}
          >
            {controls.agentControls}
          </TerminalBar>
        )
      )}
    </ComposerArea>
  )
}

interface TerminalBarProps {
  prompting: TerminalPrompting
  focusTerminal: () => void
  readSelection: () => string
  /**
   * Switches to the composer. The parent also stores this as the usual choice.
   */
  onWrite: () => void
  children: ReactNode
}

/**
 * The last fit stage of this bar. Its stages are those of a composer's foot, because the agent's settings stand in
 * both.
 */
const mostCompactBar = 5

/** Replaces the composer while the person writes in the terminal itself. */
function TerminalBar({ prompting, focusTerminal, readSelection, onWrite, children }: TerminalBarProps) {
  const { session } = prompting
  const t = useTranslation()
  // A null context means that dictation is not offered here, and the button is then left out.
  const canDictate = use(VoiceLearningContext) !== null
  const row = useRef<HTMLDivElement>(null)
  // The stage tells how far the row has to shrink, and parts drop out in steps. At stage 0
  // everything is shown, at stage 2 the account name is gone, and from stage 3 the write button is
  // only an icon, so a tooltip takes over its label. The number in the tooltip's condition must
  // match the one that hides the label.
  const stage = useFitStage(row, mostCompactBar)
  const account = useSessionAccountLabel(session, undefined)
  return (
    <div ref={row} className={styles.bar}>
      <FitStageScope stage={stage}>
        <div {...fitPart} className={styles.part}>
          {children}
          <SessionHookHealth session={session} />
          <TerminalPermission session={session} focusNext={focusTerminal} />
          <ProgramStatus session={session} />
          {account.name && (
            <HideFromStage at={1}>
              <span data-limited={account.limited || undefined} className={styles.account}>
                {account.name}
              </span>
            </HideFromStage>
          )}
        </div>
        <div {...fitPart} className={styles.part}>
          {canDictate && <TerminalDictation prompting={prompting} root={row} focusTerminal={focusTerminal} />}
          <TerminalReadAloud sessionId={session.id} readSelection={readSelection} />
          <OptionalTooltip content={stage >= 3 && t('chat.terminalMode.composer.show')}>
            <Button variant="secondary" size="sm" aria-label={t('chat.terminalMode.composer.show')} onClick={onWrite}>
              <PenLine aria-hidden />
              <HideFromStage at={3}>{t('chat.terminalMode.composer.show')}</HideFromStage>
            </Button>
          </OptionalTooltip>
        </div>
      </FitStageScope>
    </div>
  )
}

/** Shows what the program reports about its work, if it does. */
function ProgramStatus({ session: { pendingRequests = [], terminalId = '' } }: { session: SessionRecord }) {
  const client = useBackendClient()
  const now = useNow()
  // The list holds all terminals, but `select` narrows it to one headline, so changes to other
  // terminals do not cause a render through this query. The result is undefined while the list
  // loads, when the terminal is not in it, or when its program reports nothing.
  const { data: headline } = useQuery({
    ...terminalsQuery(client),
    select: (terminals) => terminals.find(({ id }) => id === terminalId)?.programStatus.headline,
  })
  // The detailed records are fetched only once the list shows a headline, which spares a request
  // for programs that report nothing. Until they arrive, the summary is made from an empty list
  // and the headline.
  const { data: records = [] } = useQuery({
    ...programStatusQuery(client, terminalId),
    enabled: headline !== undefined,
  })
  const summary = summarizeProgramStatus(records, headline)
  // Programs report a plan as a permission too, so the session's own state tells what it waits for.
  const isAsked = summary?.headline.state === 'blocked' && pendingRequests.length > 0
  // A blocked program with a pending request is left out, since the request itself is shown
  // elsewhere in the foot. Blocked without a request is still shown, and so is any other state
  // with one.
  if (!summary || isAsked) return null
  return (
    <Tooltip>
      <TooltipTrigger className={styles.program}>
        <ProgramStatusHeadline summary={summary} now={now} />
      </TooltipTrigger>
      <TooltipContent>
        <ProgramProcessRows terminalId={terminalId} summary={summary} now={now} />
      </TooltipContent>
    </Tooltip>
  )
}
