import { Link, useNavigate } from '@tanstack/react-router'
import { Archive, Ellipsis, Square, Trash2 } from 'lucide-react'
import { useMemo } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { PageHeader, PageTitle } from '#ui/components/inputs/page-header.tsx'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { PathLabel } from '#ui/components/primitives/text/path-label.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { ConversationEmptyState } from '#ui/session/transcript/rows/elements/message.tsx'
import { useArchiveSession, useStopSession } from '#ui/session/view/actions/lifecycle.ts'
import { isAtRest } from '#ui/session/view/cards/facts-of-session.ts'
import { useSessionDeletion } from '#ui/session/view/cards/session-deletion.tsx'
import { SessionPaneContext, type SessionPane } from '#ui/session/view/session-pane.ts'
import { SessionViewHost } from '#ui/session/view/session-view-host.tsx'
import { agentStateLabel } from '#ui/session/view/status/state-label.ts'
import { noSignInOrTask } from '#ui/stand-ins.ts'
import styles from './session-page.module.css'
import { useSessions } from './sessions.ts'
import { useSessionStart } from './starting-session.ts'

export function SessionPage({ sessionId }: { sessionId: string }) {
  const t = useTranslation()
  const navigate = useNavigate()
  const { data: sessions, isPending } = useSessions()
  const start = useSessionStart()
  const pane = useMemo<SessionPane>(
    () => ({ onNewSessionFromSource: ({ id }) => void navigate({ to: '/dashboard', search: { from: id } }) }),
    [navigate],
  )
  const session = sessions?.find(({ id }) => id === sessionId)
  if (!session) {
    if (isPending || start.isPending) return <LoadingStatus label={t('common.loading')} />
    return (
      <ConversationEmptyState title={t('session.gone')} description={t('start.gone')}>
        <Link to="/dashboard">{t('start.new')}</Link>
      </ConversationEmptyState>
    )
  }
  return (
    <SessionPaneContext value={pane}>
      <div className={styles.page}>
        <SessionHeader session={session} />
        <SessionViewHost
          {...noSignInOrTask}
          session={session}
          active
          onOpenSession={({ id }) => void navigate({ to: '/dashboard', search: { session: id } })}
        />
      </div>
    </SessionPaneContext>
  )
}

function SessionHeader({ session }: { session: SessionRecord }) {
  const t = useTranslation()
  const { adapterName, id: sessionId, label, worktreePath } = session
  const stop = useStopSession()
  const archive = useArchiveSession()
  const deletion = useSessionDeletion(session)
  return (
    <PageHeader divider="subtle" edgeAbove className={styles.header}>
      <PageTitle className={styles.title}>{label}</PageTitle>
      <span className={styles.about}>
        {adapterName} · {agentStateLabel(t, session)}
      </span>
      <PathLabel path={worktreePath} className={styles.path} />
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
          <DropdownMenuItem onSelect={() => archive.mutate({ sessionId })}>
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
