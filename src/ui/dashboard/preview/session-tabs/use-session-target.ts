/*
 * Finds out what a session tab shows. The first hook gathers where a task's conversations are
 * held, and its `hostPaths` and `hostsReady` have the form that the second one takes. That one
 * reads the kind of session from the tab's id, asks only the source that fits it (live roster,
 * archive or external conversations), and hands the state of all three to
 * `resolveSessionPreviewTarget`.
 */
import { useMemo } from 'react'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { settings } from '#contract/settings/values.ts'
import { useAppSetting } from '#ui/foundation/settings/app-settings.ts'
import { useArchivedSessionsForTask, useSessionRosterSelect } from '#ui/session/data/roster.ts'
import { useTaskResources } from '#ui/work/tasks/task-resources.ts'
import { useExternalConversations } from '#ui/tasks/dialogs/external/external-conversations.ts'
import { useConversationPlaces } from '#ui/tasks/page/content/external-content.tsx'
import { resolveSessionPreviewTarget, subjectOf, type SessionTabName } from './session-target.ts'

/** Where a task's conversations are held, and those that were put away. */
export function useTaskPreviewHosts(task: TaskSummary) {
  const { data: resources } = useTaskResources(task.id)
  const workdirs = useConversationPlaces({ task, contents: { resources } })
  const archived = useArchivedSessionsForTask(task.id)
  // `hostsReady` tells a task without folders from one whose resources haven't come yet, as the
  // paths alone don't show the difference.
  return { workdirs, hostPaths: workdirs.folders, hostsReady: resources !== undefined, archived: archived.sessions }
}

interface SessionPreviewTargetOptions {
  taskId: string
  tab: SessionTabName | undefined
  hostPaths: readonly string[]
  hostsReady: boolean
}

export function useSessionPreviewTarget({ taskId, tab, hostPaths, hostsReady }: SessionPreviewTargetOptions) {
  const subject = tab && subjectOf(tab.id)
  // Stays undefined for an archived or discovered subject, which also turns the roster query off.
  const sessionId = subject?.kind === 'live' ? subject.sessionId : undefined
  const { data, isSuccess } = useSessionRosterSelect(taskId, sessionId !== undefined, (sessions) =>
    sessions.find(({ id }) => id === sessionId),
  )
  // React needs the same hooks in each render, so the kind goes in as a switch instead of standing
  // around the call.
  const { sessions, settled, fetching } = useArchivedSessionsForTask(taskId, { enabled: subject?.kind === 'archived' })
  // Waits for the hosts as well, else it would search with paths that aren't complete yet.
  const { conversations, isSettled, isFetching } = useExternalConversations(
    hostPaths,
    subject?.kind === 'discovered' && hostsReady,
  )
  const { loaded: detectionKnown } = useAppSetting(settings['agents.external-sessions'].key)
  // One answer as long as nothing of it changes: whoever keeps it would else never come to an end.
  return useMemo(
    () =>
      resolveSessionPreviewTarget(tab, {
        live: { data, isSuccess },
        archived: { sessions, settled, fetching },
        discovered: { items: conversations, pastSettled: isSettled, isFetching },
        detectionKnown,
        hostsReady,
      }),
    [
      tab,
      data,
      isSuccess,
      sessions,
      settled,
      fetching,
      conversations,
      isSettled,
      isFetching,
      detectionKnown,
      hostsReady,
    ],
  )
}
