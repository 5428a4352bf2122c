/*
 * Shows one session: a header with its state, usage and menu, and below it either the live view or
 * the view of an archived terminal session. A context gives the views inside a way to go on in a
 * new session, which moves the unsent draft and then opens the start form. Opening another session
 * and archiving go through the router, so what is on screen follows from the address. The page for
 * something that is gone is here too, for callers that find no session to show.
 */
import { useQuery } from '@tanstack/react-query'
import { Link, useRouter } from '@tanstack/react-router'
import { Archive, Ellipsis, Square, Trash2 } from 'lucide-react'
import { useMemo, type ReactNode } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { AccountUsageMeter } from '#ui/agents/usage/usage-meter.tsx'
import { PageHeader, PageTitle } from '#ui/components/inputs/page-header.tsx'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { PathLabel } from '#ui/components/primitives/text/path-label.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { showSession } from '#ui/foundation/routes/show-task.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { ArchivedTerminalSession } from '#ui/session/resume/archived-session.tsx'
import { signInAttemptOf, useOpenAttemptDialog } from '#ui/session/resume/attempt-dialog.ts'
import { agentAccountsQuery } from '#ui/session/data/adapter-queries.ts'
import { ConversationEmptyState } from '#ui/session/transcript/rows/elements/message.tsx'
import { useArchiveSession, useRestoreArchivedSession, useStopSession } from '#ui/session/view/actions/lifecycle.ts'
import { isAtRest } from '#ui/session/view/cards/facts-of-session.ts'
import { useSessionDeletion } from '#ui/session/view/cards/session-deletion.tsx'
import { SessionPaneContext, type SessionPane } from '#ui/session/view/session-pane.ts'
import { SessionViewHost } from '#ui/session/view/session-view-host.tsx'
import { agentStateLabel } from '#ui/session/view/status/state-label.ts'
import { noTaskPage } from '#ui/stand-ins.ts'
import { moveDraftToNewSession } from './new-session-draft.ts'
import styles from './session-page.module.css'

/**
 * `title` lets a task's page put the task's name in the header; `children` is where that page
 * places its switch between sessions.
 */
interface SessionPageProps {
  session: SessionRecord
  /** In place of the session's own name. */
  title?: string
  /** Below the header. */
  children?: ReactNode
}

export function SessionPage({ session, title = session.label, children }: SessionPageProps) {
  const router = useRouter()
  const openAttempt = useOpenAttemptDialog()
  // Stays undefined when there is no dialog to open, so the views get no handler at all. The
  // focused element is read at the moment of the call, not at render.
  const signIn = openAttempt && ((shown: SessionRecord) => openAttempt(signInAttemptOf(shown), document.activeElement))
  // Kept the same between renders, so those who read the context are not rendered again with every
  // change of the session.
  const pane = useMemo<SessionPane>(
    () => ({
      // The draft is written before the navigation starts, so the form finds the text in place
      // when it appears. `from` lets that form take over this session's folder and agent.
      openContinuationDraft({ id: from }, target) {
        moveDraftToNewSession(from)
        // Without a target both names are undefined and the search is just `from`. A target with
        // only an agent adds `agent` and leaves the `account` key out, rather than setting it to
        // undefined.
        const { accountId: account, adapterId: agent } = target ?? {}
        const search = { from, ...(agent && { agent }), ...(account && { account }) }
        void router.navigate({ to: '/dashboard', search })
      },
    }),
    [router],
  )
  // Being archived is not enough for the other view: it takes the 'terminal' strategy as well, and
  // any other archived session still goes to the host. `noTaskPage` is spread first, so the props
  // named after it win.
  return (
    <SessionPaneContext value={pane}>
      <div className={styles.page}>
        <div>
          <SessionHeader session={session} title={title} />
          {children}
        </div>
        {session.archived && session.strategy === 'terminal' ? (
          <ArchivedTerminalSession session={session} />
        ) : (
          <SessionViewHost
            {...noTaskPage}
            session={session}
            onAuthRequired={signIn}
            onAuthRecoveryRequired={signIn}
            active
            onOpenSession={({ id, taskId }) => void showSession(router, { sessionId: id, taskId })}
          />
        )}
      </div>
    </SessionPaneContext>
  )
}

/** In the place of a session or a task that is not there. */
export function GonePage({ title }: { title: string }) {
  // The title alone tells the cases apart, an error's message or a plain notice. The description
  // and the link to the start form stay the same.
  const t = useTranslation()
  return (
    <ConversationEmptyState title={title} description={t('start.gone')}>
      <Link to="/dashboard">{t('start.new')}</Link>
    </ConversationEmptyState>
  )
}

/**
 * Archiving, restoring, stopping and deleting are kept in this component, so the page around it
 * only passes on the session and a title.
 */
function SessionHeader({ session, title }: { session: SessionRecord; title: string }) {
  const t = useTranslation()
  const { accountId, adapterId, adapterName, id: sessionId, taskId, worktreePath } = session
  const router = useRouter()
  const openAttempt = useOpenAttemptDialog()
  const { data: accounts } = useQuery(agentAccountsQuery(useBackendClient()))
  // The account of the CLI is matched by null and not by its own id: with `isCli` set and id 'a'
  // it fits a session whose `accountId` is null, and not one with 'a'. The adapter must fit as
  // well. While nothing matches, the adapter's name stands in the meter.
  const account = accounts?.find(
    ({ baseAdapterId, id, isCli }) => baseAdapterId === adapterId && (isCli ? null : id) === accountId,
  )
  const stop = useStopSession()
  // The promise form is used because what follows depends on the result: the offer to undo may
  // come only after the archiving has succeeded.
  const { mutateAsync: archive } = useArchiveSession()
  const { mutateAsync: restore } = useRestoreArchivedSession()
  const deletion = useSessionDeletion(session)
  // The notice does not run out by itself, because it may be the only way back to the session. Its
  // id contains the session's, so notices for two sessions stay apart.
  const offerUndo = () =>
    toast.info({
      id: `session-archived:${sessionId}`,
      duration: Infinity,
      title: t('session.archived'),
      actions: [{ label: t('common.undo'), onClick: () => restore({ sessionId }) }],
    })
  // The order matters: the address must name the session before it drops out of the task's open
  // ones, or the page would switch to another. For a session of a task `then` gets undefined and
  // success passes without a notice; the empty handler keeps a failed archiving from becoming an
  // unhandled rejection.
  const putAway = () => {
    // The address leads to it also when it is no longer among the task's sessions.
    if (taskId) void showSession(router, { sessionId, taskId })
    // Nothing else leads back to a session without a task. A failure has its own notice.
    archive({ sessionId }).then(taskId ? undefined : offerUndo, () => {})
  }
  // Stopping is disabled for a session at rest and archiving for one already archived, while
  // deleting stays open in any state. The deletion dialog is rendered beside the menu and not in
  // its content, so it does not hang on the menu being open.
  return (
    <PageHeader divider="subtle" edgeAbove className={styles.header}>
      <PageTitle className={styles.title}>{title}</PageTitle>
      <span className={styles.about}>
        {adapterName} · {agentStateLabel(t, session)}
      </span>
      <PathLabel path={worktreePath} className={styles.path} />
      <AccountUsageMeter
        adapterId={adapterId}
        accountId={accountId}
        accountName={account?.login ?? adapterName}
        onSignIn={openAttempt && (() => openAttempt(signInAttemptOf(session), document.activeElement))}
      />
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <Button variant="ghost" size="sm" iconOnly aria-label={t('start.sessionMenu')}>
            <Ellipsis aria-hidden />
          </Button>
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end">
          <DropdownMenuItem disabled={isAtRest(session)} onSelect={() => stop.mutate({ sessionId })}>
            <Square aria-hidden />
            {t('start.stopAgent')}
          </DropdownMenuItem>
          <DropdownMenuItem disabled={session.archived} onSelect={putAway}>
            <Archive aria-hidden />
            {t('session.card.action.archive')}
          </DropdownMenuItem>
          <DropdownMenuItem variant="destructive" onSelect={deletion.requestDeletion}>
            <Trash2 aria-hidden />
            {t('session.card.action.delete')}
          </DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
      {deletion.dialog}
    </PageHeader>
  )
}
