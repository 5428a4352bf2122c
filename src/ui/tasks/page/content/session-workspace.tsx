/*
 * Puts a session's conversation together with its header and the panes beside it, the agent graph
 * and the browser. Whether the graph is shown is state here, while the browser's state comes from
 * `useSessionBrowser`; the header's toggles and the side panes read the same values. The
 * conversation view is memoised, so what is built here for it has to keep its identity between
 * renders.
 */
import { memo, use, useMemo, useState } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { SessionBrowser, useSessionBrowser } from '#ui/session/browser/session-browser.tsx'
import { useEndsWithView } from '#ui/foundation/kept-view.ts'
import { signInAttemptOf, useOpenAttemptDialog } from '#ui/work/agents/attempt-dialog.ts'
import { AgentGraphPane, DrawAgentGraphContext } from '#ui/session/panes/agent-graph-pane.tsx'
import type { TaskScope } from '#ui/session/view/external/move-conversation.ts'
import { SessionPaneContext, type SessionPane } from '#ui/session/view/session-pane.ts'
import { SessionViewHost } from '#ui/session/view/session-view-host.tsx'
import { SessionHeader, type PaneHeaderParts } from './session-header.tsx'
import { SessionSides } from './session-sides.tsx'
import styles from './content.module.css'

export interface SessionWorkspaceProps extends PaneHeaderParts {
  session: SessionRecord
  taskId: string
  active: boolean
  pane: SessionPane
  onOpenSession: (session: SessionRecord) => void
  /** Another session of the task has the conversation now. */
  onAdopted: (sessionId: string) => void
  /** Who shows the session also shows its browser, in a place of its own. */
  browserElsewhere?: boolean
}

/** Most changes of the page are none for the conversation. */
const SteadySessionView = memo(SessionViewHost)

/** One session of a task with all that stands around its conversation. */
export function SessionWorkspace(props: SessionWorkspaceProps) {
  // The rest, `isNamed`, `placeName` and `controls`, is meant for the header alone.
  const { session, taskId, active, pane, onOpenSession, onAdopted, browserElsewhere, ...header } = props
  const { id, repoId, worktreeId } = session
  const openAttempt = useOpenAttemptDialog()
  // Falsy where there is no attempt dialog. A new function on each render would defeat the memo of
  // `SteadySessionView`, which gets it for both sign-in callbacks.
  const signIn = useMemo(
    () => openAttempt && ((shown: SessionRecord) => openAttempt(signInAttemptOf(shown), document.activeElement)),
    [openAttempt],
  )
  // Without a drawing function in the context the header gets no toggle, so `showsGraph` stays
  // false.
  const hasGraph = use(DrawAgentGraphContext) !== null
  const [showsGraph, setShowsGraph] = useState(false)
  const browser = useSessionBrowser(id)
  // An open browser counts here even with `browserElsewhere`, when it isn't drawn beside the
  // conversation.
  useEndsWithView(showsGraph || browser?.isShown === true)
  // `onAdopted` doubles as the scope's `openSession`. A caller that passes a new `onAdopted` on
  // each render makes a new scope each time, and the conversation then renders along with the
  // page.
  const taskScope = useMemo<TaskScope>(
    () => ({ taskId, worktreeId, repoId, openSession: onAdopted }),
    [taskId, worktreeId, repoId, onAdopted],
  )
  return (
    <SessionPaneContext value={pane}>
      <div className={styles.session}>
        <SessionHeader
          {...header}
          session={session}
          {...(hasGraph && { graph: { isShown: showsGraph, toggle: () => setShowsGraph(!showsGraph) } })}
          browser={browser}
        />
        <SessionSides
          sides={{
            graph: showsGraph && <AgentGraphPane sessionId={id} onHide={() => setShowsGraph(false)} />,
            browser: !browserElsewhere && browser?.isShown && <SessionBrowser session={session} />,
          }}
        >
          <SteadySessionView
            session={session}
            taskScope={taskScope}
            active={active}
            onAuthRequired={signIn}
            onAuthRecoveryRequired={signIn}
            onOpenSession={onOpenSession}
            onAdopted={onAdopted}
          />
        </SessionSides>
      </div>
    </SessionPaneContext>
  )
}
