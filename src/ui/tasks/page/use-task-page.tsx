/*
 * Assembles the object that the parts of a task's page share, by wiring the hooks for terminals,
 * sessions, dialogs and drafts to the page's tabs. Most requests end in tabs.open with a
 * selection, or in land, which receives a session and sometimes the preview it came from.
 * Callbacks for conversations are memoized and reach changing functions through a ref; the rest is
 * rebuilt on each render. The dialogs and the terminal menu come back as one node that has to be
 * rendered for their questions to appear.
 */
import { useRouter } from '@tanstack/react-router'
import { useMemo, type ReactNode } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { showSession } from '#ui/foundation/routes/show-task.ts'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'
import type { SessionPane } from '#ui/session/view/session-pane.ts'
import { useLauncherStartingAgent } from '#ui/session/workspace/launch/starting-agent.ts'
import { newSessionFromSourceRequest } from '#ui/session/workspace/sources/new-session-from-source.ts'
import { useQueuedNewSessionFromSource } from '#ui/session/workspace/sources/use-new-session-from-source.ts'
import { useDeletedWhileWriting } from '#ui/session/composer/drafts/use-deleted-while-writing.ts'
import type { OpenChanges } from '#ui/work/git/changes-views.ts'
import type { TaskContents } from './data/task-contents.ts'
import { continuationDraftPreview, nextDraftPreview } from './entry/new-session-draft.ts'
import type { Landing } from './entry/use-landings.ts'
import { useTaskDialogs } from './header/use-task-dialogs.tsx'
import type { TaskTabs } from './layout/task-tabs.ts'
import { previewIdOf } from '#ui/work/tasks/preview-ids.ts'
import { selectionKey } from '#ui/work/tasks/selection.ts'
import { useArchivedWhileWriting } from './sessions/use-archived-while-writing.ts'
import { useSessionActions } from './sessions/use-session-actions.tsx'
import type { TaskPage } from './task-page.ts'
import { useNewTerminal, type NewTerminal } from './terminals/use-new-terminal.tsx'
import { useTerminalTabs } from './terminals/use-terminal-tabs.tsx'

interface TaskPageOptions {
  task: TaskSummary
  contents: TaskContents
  tabs: TaskTabs
  land: (landing: Landing) => void
  /** New terminals open where it works, and their output is quoted in its prompt. */
  shownSession: SessionRecord | undefined
  openChanges: OpenChanges
  openChangesOf: TaskPage['openChangesOf']
  /** The task is gone. */
  onLeave: () => void
}

interface UsedTaskPage {
  page: TaskPage
  restoreSession: (sessionId: string) => Promise<void>
  requestTerminal: NewTerminal['request']
  /** Opens the composer of another session. */
  openNewSession: () => void
  dialogs: ReactNode
}

const previewSelection = (previewId: string) => ({ kind: 'session-preview', previewId }) as const
/**
 * Opening, restoring and the check for open tabs all go through this id; if they built it
 * differently, a restored session would not be matched with its preview.
 */
const archivedPreviewOf = (sessionId: string) => previewIdOf({ kind: 'archived', sessionId })

/** What the parts of a task's page can ask for. What conversations get stays the same from one drawing to the next. */
export function useTaskPage(options: TaskPageOptions): UsedTaskPage {
  const { task, contents, tabs, land, shownSession, openChanges, openChangesOf, onLeave } = options
  const { id: taskId } = task
  const router = useRouter()
  const [startingAgent] = useLauncherStartingAgent()
  // Serves new terminals and reruns alike. Unlike the session openings below, it asks for no
  // focus.
  const showTerminal = (terminalId: string) => tabs.open({ kind: 'terminal', terminalId }, 'permanent')
  const terminalTabs = useTerminalTabs(shownSession?.id, showTerminal)
  const newTerminal = useNewTerminal(taskId, shownSession?.worktreeId, showTerminal)
  const taskDialogs = useTaskDialogs(task, onLeave)
  const startFrom = useQueuedNewSessionFromSource(taskId, (sessionId) => land({ sessionId }))
  // land and startFrom can be new functions on each render. Reading them from the ref at call time
  // keeps them out of the memo's dependencies without calling an outdated one.
  const latest = useLatest({ land, startFrom })

  // Rebuilt when the task, the tabs object or the router changes, so its stability also depends on
  // tabs keeping its identity between renders.
  const steady = useMemo(() => {
    const openAdopted = (sessionId: string) => latest.current.land({ sessionId })
    function openSession({ id: sessionId, taskId: owner }: Pick<SessionRecord, 'id' | 'taskId'>) {
      // A session may belong to another task: on the page of task "a", one owned by "b" is shown
      // through the router instead of getting a tab here.
      if (owner === taskId) tabs.open({ kind: 'session', sessionId }, 'permanent', { focus: true })
      else void showSession(router, { sessionId, taskId: owner })
    }
    const sessionPane: Required<SessionPane> = {
      openSession,
      // Passes both ids, so that landing knows which archived preview the restored session comes
      // from.
      onRestored: (sessionId) => latest.current.land({ previewId: archivedPreviewOf(sessionId), sessionId }),
      openArchivedSession: (sessionId) =>
        tabs.open(previewSelection(archivedPreviewOf(sessionId)), 'permanent', { focus: true }),
      // Without a target the new session is aimed at its own source.
      onNewSessionFromSource: (source, target = source) =>
        latest.current.startFrom(newSessionFromSourceRequest(source, target)),
      openContinuationDraft(source, target) {
        const draft = previewSelection(continuationDraftPreview(taskId, source, target))
        tabs.open(draft, 'permanent', { focus: true })
      },
      openDraftFromMessage(source, boundary) {
        // The undefined holds the place of the target, which this kind of draft does not name; the
        // boundary is the fourth argument.
        const draft = previewSelection(continuationDraftPreview(taskId, source, undefined, boundary))
        tabs.open(draft, 'permanent', { focus: true })
      },
    }
    return { openAdopted, sessionPane, openSession }
  }, [latest, taskId, tabs, router])

  const sessionActions = useSessionActions(steady.sessionPane.openContinuationDraft, (sessionId) => {
    // The session may be open under either of two selections: as itself or as its archived
    // preview.
    const shownAs = [{ kind: 'session', sessionId } as const, previewSelection(archivedPreviewOf(sessionId))]
    const isShown = shownAs.some((selection) => tabs.isOpen(selectionKey(selection)))
    // Whether it was shown is settled in the outer call, and the returned function goes by that
    // answer even if tabs have changed since. A session that was not open is therefore not brought
    // forward.
    return () => isShown && steady.sessionPane.onRestored(sessionId)
  })
  useDeletedWhileWriting(task, contents.sessions)
  // Here the follow-up lands the session without asking whether it has a tab, unlike the one given
  // to useSessionActions above.
  useArchivedWhileWriting(
    contents,
    (sessionId) => void sessionActions.restore(sessionId, () => steady.sessionPane.onRestored(sessionId)),
  )
  function openNewSession(workdirKey?: string) {
    // Lets nextDraftPreview ask which draft ids already have a tab before it settles on one.
    const isOpen = (previewId: string) => tabs.isOpen(selectionKey(previewSelection(previewId)))
    const draft = previewSelection(nextDraftPreview(taskId, startingAgent, isOpen, workdirKey))
    tabs.open(draft, 'permanent', { focus: true })
  }
  return {
    page: {
      task,
      contents,
      tabs,
      land,
      ...steady,
      renderTerminal: terminalTabs.render,
      openChanges,
      openChangesOf,
      openDialog: taskDialogs.open,
      itemActions: {
        sessionMenu: sessionActions.menuOf,
        archivedSessionMenu: sessionActions.archivedMenuOf,
        archiveSession: sessionActions.archive,
        renameSession: sessionActions.rename,
        closeTerminal: terminalTabs.close,
        forceCloseTerminal: terminalTabs.forceClose,
        openTerminalIn: newTerminal.openIn,
        runCommand: newTerminal.run,
        startSessionIn: openNewSession,
      },
    },
    restoreSession: sessionActions.restore,
    requestTerminal: newTerminal.request,
    // The wrapper drops arguments: used directly as a press handler, the inner function would take
    // the event for a workdirKey. startSessionIn passes it on unwrapped because its resource id is
    // meant as that key.
    openNewSession: () => openNewSession(),
    dialogs: (
      <>
        {taskDialogs.dialogs}
        {sessionActions.dialogs}
        {terminalTabs.dialog}
        {newTerminal.menu}
      </>
    ),
  }
}
