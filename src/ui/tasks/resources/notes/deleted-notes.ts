import { useQueryClient } from '@tanstack/react-query'
import { useEffect, useEffectEvent } from 'react'
import type { NoteHistorySummary } from '#common/tasks/notes.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { agentSessionsQuery } from '#ui/foundation/cache/roster-query.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useShowTask } from '#ui/foundation/routes/show-task.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { taskContextQuery } from '#ui/work/tasks/notes.ts'
import { taskAction } from '#ui/work/tasks/task-action.ts'
import { taskResourcesQuery } from '#ui/work/tasks/task-resources.ts'
import { dropNoteEdit, keepEditOfRestored, noteEdits, saveProblems } from '#ui/work/notes/note-edits.ts'
import { noteTitleText } from '#ui/work/notes/note-title.ts'

/** Brings a note back as it was when it was deleted. */
export const useRestoreDeletedNote = taskAction(
  'taskAction.failed.restoreNote',
  async ({ app }, { taskId, id, version }: { taskId: string } & Pick<NoteHistorySummary, 'id' | 'version'>) => {
    const restored = await app.restoreTaskNoteRevision(taskId, id, version, version)
    keepEditOfRestored(id, version, restored.version)
  },
)

/** Says that a note is gone which the person has open, and offers it back with what they were writing. */
export function useDeletionNotice(taskId: string, noteId: string) {
  const t = useTranslation()
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const showTask = useShowTask()
  const { mutateAsync: restore } = useRestoreDeletedNote()

  /** `title` names a note that went with its task. */
  return async function tellDeletion(title = ''): Promise<void> {
    const notes = await client.app.listTaskNoteHistories(taskId).catch(() => [])
    const note = notes.find(({ id, deleted }) => id === noteId && deleted)
    const text = noteEdits.read()[noteId]?.text
    // Who has deleted it knows.
    if (text === undefined && note?.lastActorKind !== 'agent') return
    const sessions = queryClient.getQueryData(agentSessionsQuery(client).queryKey)
    const session = sessions?.find(({ id }) => id === note?.lastActorSessionId)
    const notice = {
      id: `note-deleted:${noteId}`,
      title: deletionText(t, note ? noteTitleText(t, note) : title, note, session?.label),
      ...(note && {
        actions: [
          {
            label: t('taskDetail.note.bringBack'),
            effect: 'leaves' as const,
            async onClick() {
              try {
                await restore({ taskId, ...note })
              } catch {
                // The person was told.
                return false
              }
              showTask({ taskId, note: { noteId } })
              return true
            },
          },
        ],
      }),
    }
    if (text === undefined) {
      toast.info({ ...notice, duration: noticeMs })
      return
    }
    toast.warning({
      ...notice,
      message: t('taskDetail.note.goneKept'),
      showCopy: true,
      copyPayload: text,
      holdsWork: true,
      // The notice also goes once the note is back.
      onUserDismiss: () => saveProblems.read().get(noteId)?.kind === 'gone' && dropNoteEdit(noteId),
    })
  }
}

/** Long enough for whoever looks at another part of the page. */
const noticeMs = 20_000

function deletionText(
  t: Translator,
  name: string,
  note: NoteHistorySummary | undefined,
  session: string | undefined,
): string {
  if (note?.lastActorKind !== 'agent') return t('taskDetail.note.deleted', { name })
  return session === undefined
    ? t('taskDetail.note.deletedByAgent', { name })
    : t('taskDetail.note.deletedBySession', { name, session })
}

/** Watches a note that is read. Whoever writes in it hears of its end when their text can't be saved. */
export function useWatchedNote(taskId: string, noteId: string, isShown: boolean): void {
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const tellDeletion = useDeletionNotice(taskId, noteId)
  const leave = useEffectEvent(() => {
    const context = queryClient.getQueryData(taskContextQuery(client, taskId).queryKey)
    const resources = queryClient.getQueryData(taskResourcesQuery(client, taskId).queryKey)
    const lists = [context?.items, resources]
    const isGone = lists.some((list) => list && !list.some(({ id }) => id === noteId))
    if (isGone && !noteEdits.read()[noteId]) void tellDeletion()
  })
  useEffect(() => (isShown ? () => leave() : undefined), [isShown])
}
