/*
 * Shows one session on a dashboard page of its own, outside any task. The callback from
 * useContinuationAsTask goes both to the session actions, which build the header's menu, and
 * through SessionPaneContext to the views below, so a continuation begins the same way from either
 * place. The browser state is made once here and shared: the header gets it, and its isShown
 * decides whether the browser stands beside the session.
 */
import { useNavigate, useRouter } from '@tanstack/react-router'
import { ArrowLeft, Ellipsis } from 'lucide-react'
import { useMemo } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { SessionBrowser, useSessionBrowser } from '#ui/session/browser/session-browser.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { showSession } from '#ui/foundation/routes/show-task.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { signInAttemptOf, useOpenAttemptDialog } from '#ui/work/agents/attempt-dialog.ts'
import { SessionPaneContext, type SessionPane } from '#ui/session/view/session-pane.ts'
import { SessionViewHost } from '#ui/session/view/session-view-host.tsx'
import { useContinuationAsTask } from '#ui/tasks/composer/launcher/use-continuation-as-task.ts'
import { SectionedDropdownMenu } from '#ui/work/menus/drawing/sectioned-menus.tsx'
import { SessionHeader } from '#ui/tasks/page/content/session-header.tsx'
import { SessionSides } from '#ui/tasks/page/content/session-sides.tsx'
import { useSessionActions } from '#ui/tasks/page/sessions/use-session-actions.tsx'
import styles from './home.module.css'

/** The address names the session, whatever becomes of it. */
const keepsAddress = () => () => {}

/** A session that belongs to no task. What goes on from it becomes a task. */
export function LooseSession({ session }: { session: SessionRecord }) {
  const t = useTranslation()
  const router = useRouter()
  const navigate = useNavigate()
  const openAttempt = useOpenAttemptDialog()
  // Without an attempt dialog this is as falsy as openAttempt, and the view host gets no sign-in
  // handler. The focused element is read when sign-in is asked for, not at render, so it is the
  // one that has focus at that moment.
  const signIn = openAttempt && ((shown: SessionRecord) => openAttempt(signInAttemptOf(shown), document.activeElement))
  const continueAsTask = useContinuationAsTask()
  const actions = useSessionActions(continueAsTask, keepsAddress)
  const browser = useSessionBrowser(session.id)
  // Memoized because a new object at each render would make the readers of the context render
  // again; it changes only with continueAsTask.
  const pane = useMemo<SessionPane>(() => ({ openContinuationDraft: continueAsTask }), [continueAsTask])
  // An archived session gets its menu from another builder, which takes the id as sessionId, hence
  // the copy. The hook hands its dialogs back instead of showing them, so they have to be rendered
  // here too.
  return (
    <SessionPaneContext value={pane}>
      <div className={styles.session}>
        <SessionHeader
          isNamed
          session={session}
          browser={browser}
          controls={
            <>
              <SectionedDropdownMenu
                align="end"
                sections={
                  session.archived
                    ? actions.archivedMenuOf({ ...session, sessionId: session.id })
                    : actions.menuOf(session)
                }
                trigger={
                  <Button variant="ghost" size="sm" iconOnly aria-label={t('home.sessionMenu')}>
                    <Ellipsis aria-hidden />
                  </Button>
                }
              />
              <IconButton label={t('home.back')} onClick={() => void navigate({ to: '/dashboard' })}>
                <ArrowLeft aria-hidden />
              </IconButton>
            </>
          }
        />
        <SessionSides sides={{ browser: browser?.isShown && <SessionBrowser session={session} /> }}>
          <SessionViewHost
            session={session}
            active
            // There is no task in which its work could go on.
            taskScope={undefined}
            onAdopted={undefined}
            onAuthRequired={signIn}
            onAuthRecoveryRequired={signIn}
            onOpenSession={({ id, taskId }) => void showSession(router, { sessionId: id, taskId })}
          />
        </SessionSides>
      </div>
      {actions.dialogs}
    </SessionPaneContext>
  )
}
