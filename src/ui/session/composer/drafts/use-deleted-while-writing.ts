/*
 * Compares each new list of a task's sessions with the one before, asks the back end about those
 * that are missing, and shows their unsent text in a toast if they are really gone. When the
 * component unmounts because the task itself is gone, one toast gathers the text of the task's
 * drafts and of the sessions seen so far. Both paths skip ids in `deletedHere`, so a deletion in
 * this window has to be noted before its effect shows here.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useEffect, useEffectEvent, useRef } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { keyOf } from '#ui/foundation/drafts/local-drafts.ts'
import { taskDrafts } from '#ui/foundation/drafts/task-drafts.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { cachedSessions, cachedTask, cachedTasks } from '#ui/foundation/helpers/place-context.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { sessionDrafts } from './session-drafts.ts'

/** The ids of tasks and sessions that were deleted in this window, whose person knew what they were writing there. */
const deletedHere = new Set<string>()
/**
 * Ids are never taken out again.
 */
export const noteDeletedHere = (ids: readonly string[]): void => ids.forEach((id) => deletedHere.add(id))

const noticeOf = (id: string) => `deleted-while-writing:${id}`
const writtenFor = (sessionId: string) => sessionDrafts.draftOf(sessionId).read().text

/**
 * Offers to copy the draft when another window or an agent deletes the task or session for which the person is writing.
 */
export function useDeletedWhileWriting(
  { id: taskId, name }: TaskSummary,
  sessions: readonly SessionRecord[] | undefined,
): void {
  const t = useTranslation()
  const queryClient = useQueryClient()
  const { agent } = useBackendClient()

  function tell(id: string, deleted: string, text: string) {
    toast.warning({
      id: noticeOf(id),
      title: t('taskDetail.note.deleted', { name: deleted }),
      message: text,
      showCopy: true,
      copyPayload: text,
      holdsWork: true,
    })
  }

  const lookForSession = useEffectEvent(async ({ id, label }: SessionRecord) => {
    if (deletedHere.has(id) || writtenFor(id).trim() === '') return
    // Missing from the list isn't proof of deletion: an archived session leaves it too.
    const [open, archived] = await Promise.all([agent.listTaskSessions(taskId), agent.listArchivedForTask(taskId)])
    const kept = [...open, ...cachedSessions(queryClient)].map((session) => session.id)
    const isKept = [...kept, ...archived.map(({ sessionId }) => sessionId)].includes(id)
    // The sessions of a task go before it does, and its own notice has their words too.
    if (!isKept && cachedTask(queryClient, taskId)) tell(id, label, writtenFor(id))
  })
  // Keeps ids of sessions that have already gone, because `leave` still needs their text.
  const seen = useRef(new Set<string>())
  const last = useRef(sessions)
  useEffect(() => {
    // An undefined list leaves `last` alone, so a gap in loading doesn't count as deletion.
    if (!sessions) return
    const ids = new Set(sessions.map(({ id }) => id))
    // From [a, b] to [b], `gone` is [a].
    const gone = last.current?.filter(({ id }) => !ids.has(id)) ?? []
    for (const session of gone) logFailure('looking for a session that is gone', lookForSession(session))
    for (const id of ids) seen.current.add(id)
    last.current = sessions
  }, [sessions])

  const leave = useEffectEvent(() => {
    // Leaving the page while the task still exists, or with no task list cached, says nothing.
    if (!cachedTasks(queryClient) || cachedTask(queryClient, taskId) || deletedHere.has(taskId)) return
    for (const id of seen.current) toast.dismiss(noticeOf(id))
    const written = [
      ...[...seen.current].map(writtenFor),
      ...['', ...taskDrafts.local.indexIds(taskId)].map(
        (draftId) => taskDrafts.local.read(keyOf({ taskId, draftId }))?.text,
      ),
    ]
    const text = written.filter((each) => each?.trim()).join('\n\n')
    if (text !== '') tell(taskId, name, text)
  })
  // With no dependencies, the cleanup runs at unmount and not after each render.
  useEffect(() => () => leave(), [])
}
