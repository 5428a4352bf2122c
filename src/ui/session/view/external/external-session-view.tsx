/*
 * Shows an external conversation with a foot that offers to fork it or continue it here. The
 * transcript comes from the watched session, unless there is a file window, whose messages then
 * take its place; the rows are built from whichever was chosen. Both buttons call the same move
 * function with a different mode, and share its canMove flag and one list of account rows. When a
 * turn is active but nothing has happened for five minutes or more, a line in the foot says so.
 */
import { ArrowRightToLine, Clock, GitFork } from 'lucide-react'
import { useMemo } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { iconClass, type IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { Conversation } from '#ui/session/transcript/conversation.tsx'
import { useWindowJumpTargets } from '#ui/session/transcript/jumps/jump-targets.ts'
import { ConversationEmptyState } from '#ui/session/transcript/rows/elements/message.tsx'
import { useTranscriptRows } from '#ui/session/transcript/rows/transcript-rows.ts'
import { TranscriptView } from '#ui/session/transcript/rows/transcript.tsx'
import { useTranscriptFileWindow } from '#ui/session/transcript/stream/file-window.ts'
import { emptyTranscript } from '#ui/session/transcript/stream/stream-state.ts'
import { useSessionTranscript } from '#ui/session/transcript/stream/use-session-transcript.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { AccountMenu } from '../accounts/account-menu.tsx'
import { accountPlainName, useAccountRows, type AccountRow } from '#ui/work/agents/use-account-data.ts'
import { SessionViewFrame } from '../session-view-frame.tsx'
import { isTurnActive, lastActivityAt } from '../status/session-facts.ts'
import { ExternalFoot } from './external-foot.tsx'
import styles from './external-session-view.module.css'
import { Mascot } from '#ui/components/mascot/mascot.tsx'
import { useMoveExternalConversation, type TaskScope } from './move-conversation.ts'

export interface ExternalSessionViewProps {
  session: SessionRecord
  active: boolean
  /**
   * Without it canMove is false and move returns at once, so the conversation can be read but not
   * taken over.
   */
  taskScope?: TaskScope | undefined
  onAdopted?: ((sessionId: string) => void) | undefined
  /**
   * Gets true before a continue-here move starts, and false only when that move fails. Success
   * sends no false, and a fork doesn't call it.
   */
  onContinueHereChange: (isMoving: boolean) => void
}

/** Shows a conversation that runs in an agent program. Orvane only watches it, until the person takes it over. */
export function ExternalSessionView(props: ExternalSessionViewProps) {
  const { session, active } = props
  const watched = useSessionTranscript(session.id)
  const file = useTranscriptFileWindow(session.id)
  // A file window's messages go into an empty transcript, so no other state of the watched one
  // mixes with them. The memo keeps the same object until file or watched changes.
  const transcript = useMemo(() => (file ? { ...emptyTranscript, messages: file.messages } : watched), [file, watched])
  // The epoch and isLoaded are read from the watched transcript even while a file window is shown;
  // the window adds only its anchor, null when there is none.
  const jumps = useWindowJumpTargets(session.id, {
    epoch: watched.epoch,
    isLoaded: watched.messages.length > 0,
    fileAnchorSeq: file?.anchorSeq ?? null,
  })
  const rows = useTranscriptRows(transcript)
  const { move, canMove } = useMoveExternalConversation(props)
  const accountRows = useAccountRows(session, { externalTakeover: true })
  return (
    <TranscriptView>
      <SessionViewFrame
        foot={
          <ExternalFoot
            lastActiveAt={lastActivityAt(session)}
            lastActiveText={session.lastActiveAt}
            actions={
              <>
                <ExternalMoveButton
                  {...{ session, accountRows, canMove }}
                  variant="quiet"
                  action="fork"
                  icon={GitFork}
                  onMove={(row) => void move('fork', row)}
                />
                <ExternalMoveButton
                  {...{ session, accountRows, canMove }}
                  variant="primary"
                  action="continue"
                  icon={ArrowRightToLine}
                  onMove={(row) => void move('continue-here', row)}
                />
              </>
            }
          >
            <ExternalQuietRunningFooter session={session} />
          </ExternalFoot>
        }
      >
        <Conversation
          {...jumps}
          session={session}
          active={active}
          file={file}
          transcript={transcript}
          rows={rows}
          turnActive={isTurnActive(session)}
          emptyState={<ExternalSessionEmptyState />}
        />
      </SessionViewFrame>
    </TranscriptView>
  )
}

function ExternalSessionEmptyState() {
  const t = useTranslation()
  return (
    <ConversationEmptyState
      icon={<Mascot mood="listening" size={112} />}
      title={t('orv.empty.external.lead')}
      description={t('orv.empty.external.line')}
    />
  )
}

interface ExternalMoveButtonProps {
  session: SessionRecord
  /** The accounts with which the conversation can be continued; null when there is nothing to choose. */
  accountRows: readonly AccountRow[] | null
  variant: 'quiet' | 'primary'
  /**
   * Also the stem of the translation keys: fork gives forkTip, and forkOn when an account is
   * named.
   */
  action: 'continue' | 'fork'
  icon: IconComponent
  canMove: boolean
  /** Takes the conversation over. Without an account, it keeps its own. */
  onMove: (row?: AccountRow) => void
}

/**
 * The click handler doesn't check canMove, because move returns early by itself when it can't run.
 * The button is marked with aria-disabled, which leaves it focusable and so keeps its tooltip
 * within reach.
 */
function ExternalMoveButton(props: ExternalMoveButtonProps) {
  const { session, accountRows, variant, action, icon: Icon, canMove, onMove } = props
  const t = useTranslation()
  // Undefined when there are no rows or none is current; the label then names no account.
  const current = accountRows?.find(({ state }) => state === 'current')
  // Turns quiet into secondary when the account menu stands beside the button, and both get the
  // same look. An empty list counts as present, so only null hides the menu.
  const look = accountRows && variant === 'quiet' ? 'secondary' : variant
  return (
    <div className={styles.move}>
      <Tooltip>
        <TooltipTrigger asChild>
          <Button variant={look} size="sm" aria-disabled={!canMove} onClick={() => onMove()}>
            <Icon aria-hidden />
            {current
              ? t(`agent.externalView.${action}On`, { account: accountPlainName(current.account) })
              : t(`agent.externalView.${action}`)}
          </Button>
        </TooltipTrigger>
        <TooltipContent>{t(`agent.externalView.${action}Tip`)}</TooltipContent>
      </Tooltip>
      {accountRows && (
        <AccountMenu
          session={session}
          rows={accountRows}
          title={t('session.continueAs.resumeAs')}
          showIneligible
          variant={look}
          disabled={!canMove}
          onPick={onMove}
          onPickCurrent={() => onMove()}
        />
      )}
    </div>
  )
}

/** After so many quiet minutes, the view says how long nothing has happened. */
const quietAfterMinutes = 5

/**
 * Rounds down to whole minutes: 359,999 ms of quiet give 5, while 299,999 ms give 4, which is
 * below the threshold and returns null. An unknown time of 0 returns null too, as it would
 * otherwise count from 1970.
 */
export function quietMinutes(lastActivity: number, now: number): number | null {
  const minutes = Math.floor((now - lastActivity) / 60_000)
  return lastActivity > 0 && minutes >= quietAfterMinutes ? minutes : null
}

function ExternalQuietRunningFooter({ session }: { session: SessionRecord }) {
  const t = useTranslation()
  const now = useNow()
  // Outside an active turn the silence isn't measured, so a finished conversation shows no footer
  // however old it is.
  const minutes = isTurnActive(session) ? quietMinutes(lastActivityAt(session), now) : null
  if (minutes === null) return null
  return (
    <footer className={styles.quiet}>
      <Clock aria-hidden className={iconClass('sm')} />
      {t('agent.externalView.quietRunning', { minutes })}
    </footer>
  )
}
