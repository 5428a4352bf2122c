/*
 * Opens the tab that a request for this task names. Three handlers, one each for sessions,
 * terminals and notes, look their target up in the task's lists, return false while it is missing
 * and true once its tab is open. Terminal reveals from the back end take a separate path: they
 * arrive as events and open the tab without a lookup.
 */
import { use, useEffect, useEffectEvent } from 'react'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { KeptViewContext, whileShown } from '#ui/foundation/kept-view.ts'
import { usePendingPaneRequest } from '#ui/foundation/routes/pane-requests.ts'
import { requestNoteComment, requestNoteSection } from '#ui/work/notes/note-reveal.ts'
import type { TaskContents } from '../data/task-contents.ts'
import { rememberedTaskSession } from '../layout/remembered-session.ts'
import type { TaskTabs } from '../layout/task-tabs.ts'
import { previewIdOf } from '#ui/work/tasks/preview-ids.ts'

interface PaneRequestOptions {
  taskId: string
  tabs: TaskTabs
  contents: TaskContents
  claimEntry: () => void
}

/** Shows what a notification, a link or an agent asks for while the task is on screen already. */
export function usePaneRequests({ taskId, tabs, contents, claimEntry }: PaneRequestOptions): void {
  const { sessions, archivedSessions, terminals, resources } = contents

  // An undefined list counts as not having the session, so a request that comes before the lists
  // have loaded is answered with false instead of failing.
  usePendingPaneRequest<'session'>(`session:${taskId}`, [sessions, archivedSessions], ({ sessionId, focus }) => {
    const isArchived = archivedSessions?.some((archived) => archived.sessionId === sessionId)
    if (!isArchived && !sessions?.some(({ id }) => id === sessionId)) return false
    // The entry is claimed only once the session is found. A request that cannot be met yet leaves
    // the page free to choose what it shows by itself.
    claimEntry()
    rememberedTaskSession.set(taskId, sessionId)
    // A session found in both lists opens as an archived preview, since the archive is asked
    // first.
    const selection = isArchived
      ? ({ kind: 'session-preview', previewId: previewIdOf({ kind: 'archived', sessionId }) } as const)
      : ({ kind: 'session', sessionId } as const)
    // The tab takes the focus unless the request says 'leave'; a request without a focus value
    // takes it too.
    tabs.open(selection, 'permanent', { focus: focus !== 'leave' })
    return true
  })
  usePendingPaneRequest<'terminal'>(`terminal:${taskId}`, [terminals], ({ terminalId, focus }) => {
    if (!terminals?.some(({ id }) => id === terminalId)) return false
    tabs.open({ kind: 'terminal', terminalId }, 'permanent', { focus: focus !== 'leave' })
    return true
  })
  // The note id is looked up among the resources and becomes the resource id of the tab.
  usePendingPaneRequest<'note'>(`note:${taskId}`, [resources], ({ noteId, section, comment, focus }) => {
    if (!resources?.some(({ id }) => id === noteId)) return false
    tabs.open({ kind: 'resource', resourceId: noteId }, 'permanent', { focus: focus !== 'leave' })
    // Section and comment are asked for separately after the tab is opened, so a request may carry
    // both, one or neither.
    if (section) requestNoteSection(noteId, section)
    if (comment) requestNoteComment(noteId, comment)
    return true
  })

  // The agent has opened it for the person to see, who may be typing elsewhere.
  const { events } = useBackendClient()
  // As an effect event it reads the tabs of the latest render, so new tabs do not renew the
  // subscription below.
  const reveal = useEffectEvent((terminalId: string) => tabs.open({ kind: 'terminal', terminalId }, 'permanent'))
  const view = use(KeptViewContext)
  useEffect(
    () =>
      whileShown(view, () =>
        events.onTerminalRevealRequested((request) => request.taskId === taskId && reveal(request.terminalId)),
      ),
    [events, taskId, view],
  )
}
