/*
 * Draws the card that takes the composer's place while a session has to be resumed, and runs the
 * resume of an archived one. `ArchivedSessionCard` looks up the stored session, builds a
 * `ResumeModel` from it and hands that to `ResumePlaceholderCard`, which only lays it out. The
 * button restores the session, puts its settings back and then starts the agent. Progress is kept
 * per session in the shared resume states, not in the card.
 */
import { useQuery } from '@tanstack/react-query'
import { Play } from 'lucide-react'
import { use, useId, type ReactNode } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { SessionAgentControls } from '#ui/session/composer/agent/use-session-agent-controls.tsx'
import { useAgentSessionById, useArchivedSessionsForTask } from '#ui/session/data/roster.ts'
import { messageAgeText } from '#ui/work/time/time.ts'
import { useReconnectSession, useRestoreArchivedSession } from '#ui/session/view/actions/lifecycle.ts'
import { CardActionButton, SessionFooterCard } from '#ui/session/view/dormant/dormant-card.tsx'
import { SessionPaneContext } from '#ui/session/view/session-pane.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import styles from './resume-card.module.css'
import { setResumeState, useResumeState } from './resume-states.ts'
import { useSessionResumeRestorer } from './use-session-resume.ts'

/** Says when a session was archived. */
export function ArchivedSinceLine({ archivedAt }: { archivedAt: string | undefined }) {
  const t = useTranslation()
  const now = useNow()
  // Without a date, or when no age text results, the line says that the time is unknown. The
  // tooltip below can thus rely on a date being there.
  const when = archivedAt && messageAgeText(t, archivedAt, now)
  if (!when) return t('chat.resume.archived.sinceUnknown')
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <time dateTime={archivedAt}>{t('chat.resume.archived.since', { when })}</time>
      </TooltipTrigger>
      <TooltipContent>
        {new Date(archivedAt).toLocaleString(t.locale, { dateStyle: 'full', timeStyle: 'short' })}
      </TooltipContent>
    </Tooltip>
  )
}

export interface ResumeModel {
  status: ReactNode
  primary: { label: string; pendingLabel: string; pending: boolean; run: () => void }
  /** The choice between chat and terminal for the resumed session. */
  modeSwitch: ReactNode
  /** The options of the agent for the resumed session. */
  agentControls: ReactNode
}

/** Replaces the composer of a session that has to be resumed first. */
export function ResumePlaceholderCard({ model, sentenceId }: { model: ResumeModel; sentenceId: string }) {
  const t = useTranslation()
  const { status, primary, modeSwitch, agentControls } = model
  // The rest of `primary` is spread on the button as its props; `run` is taken out because the
  // button expects it as `onClick`.
  const { run, ...action } = primary
  // Derived from the sentence's id, so it is as unique as that one: "a" gives "a-help". The button
  // names both ids, so assistive technology reads the status and the help text with it.
  const helpId = `${sentenceId}-help`
  return (
    <SessionFooterCard
      status={<span id={sentenceId}>{status}</span>}
      body={
        <p id={helpId} className={styles.help}>
          {t('chat.resume.placeholder')}
        </p>
      }
      start={modeSwitch}
      end={
        <>
          {agentControls}
          <CardActionButton
            {...action}
            icon={Play}
            variant="primary"
            disabled={false}
            describedBy={`${sentenceId} ${helpId}`}
            onClick={run}
          />
        </>
      }
    />
  )
}

interface ArchivedSessionCardProps {
  session: SessionRecord
  /** The controls for the resumed agent. */
  controls: Pick<SessionAgentControls, 'agentControls' | 'strategySwitch'>
}

/** Replaces the composer of an archived session, and resumes it. */
export function ArchivedSessionCard({ session, controls }: ArchivedSessionCardProps) {
  const t = useTranslation()
  const sentenceId = useId()
  const { id: sessionId, adapterId, taskId } = session
  const { onRestored } = use(SessionPaneContext)
  // The list belongs to a task, so the query is disabled for a session without one.
  const { sessions } = useArchivedSessionsForTask(taskId ?? '', { enabled: taskId !== undefined })
  // Undefined when the list doesn't hold the session. The card then shows an unknown date and
  // resumes without restoring settings.
  const archived = sessions.find((stored) => stored.sessionId === sessionId)
  const resume = useSessionResumeRestorer()
  const { mutateAsync: restore } = useRestoreArchivedSession()
  const { mutateAsync: start } = useReconnectSession()
  // Either phase counts as pending. The state is shared by session id, so a resume begun in
  // another view also shows here.
  const isPending = useResumeState(sessionId) !== undefined

  const goOn = () => {
    // Read at the click, so that the settings are those in the list at that moment.
    const settings = archived && { overrides: archived.overrides, account: archived.accountId }
    // Serves success and failure alike, so that the button becomes usable again after a failed
    // start too.
    const forget = () => setResumeState(sessionId, undefined)
    // The pane hears of the restored session before its settings are applied. The last callback
    // starts the agent; it runs even when a setting is refused, but not when the restore fails.
    void resume(
      sessionId,
      () => restore({ sessionId }).then(() => onRestored?.(sessionId)),
      settings ?? null,
      () => {
        start({ sessionId }).then(forget, forget)
      },
    )
  }
  return (
    <ResumePlaceholderCard
      sentenceId={sentenceId}
      model={{
        status: (
          <>
            <ArchivedSinceLine archivedAt={archived?.archivedAt} />{' '}
            <PreviousProcessRunningNotice
              sessionId={sessionId}
              adapterId={adapterId}
              stopUnconfirmed={archived?.stopUnconfirmed === true}
            />
          </>
        ),
        primary: {
          label: t('session.card.action.resume'),
          pendingLabel: t('session.resume.pending'),
          pending: isPending,
          run: goOn,
        },
        modeSwitch: controls.strategySwitch,
        agentControls: controls.agentControls,
      }}
    />
  )
}

interface PreviousProcessRunningNoticeProps {
  sessionId: string
  adapterId: string
  /** Orvane doesn't know whether the session's last process has ended. */
  stopUnconfirmed?: boolean
}

/** Warns that an earlier process of the agent may still be using the conversation. */
export function PreviousProcessRunningNotice(props: PreviousProcessRunningNoticeProps) {
  const { sessionId, adapterId, stopUnconfirmed = false } = props
  const t = useTranslation()
  const { data: session } = useAgentSessionById(sessionId)
  const { data: agents } = useQuery(agentsQuery(useBackendClient()))
  // Two independent signs: the archive's record that the stop is unconfirmed, or the error with
  // which the session last failed.
  const isRunning = stopUnconfirmed || session?.lastError?.code === 'previous_process_running'
  // The warning needs the agent's name, so nothing is shown until the agents are loaded, or when
  // none has this id.
  const name = agents?.find(({ id }) => id === adapterId)?.name
  return isRunning && name ? t('agent.error.previousProcessRunning', { name }) : null
}
