import { useQueryClient } from '@tanstack/react-query'
import { useEffect, useEffectEvent, useRef } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { keyOf } from '#ui/foundation/drafts/local-drafts.ts'
import { taskDrafts } from '#ui/foundation/drafts/task-drafts.ts'
import { cachedTask, cachedTasks } from '#ui/foundation/helpers/place-context.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { sessionDrafts } from '#ui/session/composer/drafts/session-drafts.ts'

/** Whoever deletes a task here has seen what they were writing for it. */
const deletedHere = new Set<string>()
export const noteDeletedHere = (taskIds: readonly string[]): void => taskIds.forEach((id) => deletedHere.add(id))

/** Another window or an agent may delete a task while a person writes for it here: what they wrote can still be copied. */
export function useDeletedWhileWriting(
  { id: taskId, name }: TaskSummary,
  sessions: readonly SessionRecord[] | undefined,
): void {
  const t = useTranslation()
  const queryClient = useQueryClient()
  // The sessions go before their task does.
  const seen = useRef(new Set<string>())
  useEffect(() => sessions?.forEach(({ id }) => seen.current.add(id)), [sessions])

  const leave = useEffectEvent(() => {
    if (!cachedTasks(queryClient) || cachedTask(queryClient, taskId) || deletedHere.has(taskId)) return
    const written = [
      ...[...seen.current].map((sessionId) => sessionDrafts.draftOf(sessionId).read().text),
      ...['', ...taskDrafts.local.indexIds(taskId)].map(
        (draftId) => taskDrafts.local.read(keyOf({ taskId, draftId }))?.text,
      ),
    ]
    const text = written.filter((each) => each?.trim()).join('\n\n')
    if (text === '') return
    toast.warning({
      id: `task-deleted:${taskId}`,
      title: t('taskDetail.note.deleted', { name }),
      message: text,
      showCopy: true,
      copyPayload: text,
      holdsWork: true,
    })
  })
  useEffect(() => () => leave(), [])
}
