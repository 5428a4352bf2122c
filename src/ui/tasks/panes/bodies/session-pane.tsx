/*
 * Shows one session of a task in a preview pane by reusing the workspace of the session's page.
 * The offers to go on from it are left empty, and another session opens by navigation, not in this
 * pane.
 */
import { useRouter } from '@tanstack/react-router'
import { useMemo } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { showSession } from '#ui/foundation/routes/show-task.ts'
import type { SessionPane as SessionOffers } from '#ui/session/view/session-pane.ts'
import { SessionWorkspace } from '#ui/tasks/page/content/session-workspace.tsx'
import { PreviewBackButton, PreviewCloseButton, PreviewPaneRegion } from '../pane-controls.tsx'
import type { PaneProps } from './resource-pane.tsx'

/** What goes on from a session needs the task's own page. */
const noOffers: SessionOffers = {}

/**
 * A session can be taken over by another while the pane is open; the pane only reports that, and
 * its owner has to swap `session`.
 */
interface SessionPaneProps extends PaneProps {
  session: SessionRecord
  active: boolean
  /** Another session has the conversation now. */
  onAdopted: (sessionId: string) => void
}

/** One session of a task, as its page shows it. */
export function SessionPane({ taskId, id, titleId, control, session, active, onAdopted }: SessionPaneProps) {
  const router = useRouter()
  // `narrow` only chooses between the back and the close button. It and `regionFocus` are taken
  // out so that the button gets just the props that are left.
  const { narrow, regionFocus: _region, ...button } = control
  // The function keeps its identity while the router is the same, so a render of the pane doesn't
  // hand the workspace a new one.
  const open = useMemo(
    () => (other: SessionRecord) => void showSession(router, { sessionId: other.id, taskId: other.taskId }),
    [router],
  )
  return (
    <PreviewPaneRegion id={id} labelledBy={titleId} control={control}>
      <SessionWorkspace
        isNamed
        session={session}
        taskId={taskId}
        active={active}
        pane={noOffers}
        controls={narrow ? <PreviewBackButton {...button} /> : <PreviewCloseButton {...button} />}
        onOpenSession={open}
        onAdopted={onAdopted}
      />
    </PreviewPaneRegion>
  )
}
