import { queryOptions, useQuery } from '@tanstack/react-query'
import type { NewNote } from '#common/tasks/notes.ts'
import type { TaskContextItemPatch } from '#common/tasks/task-resources.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { taskAction } from './task-action.ts'

/** The notes and stored files of a task, with their text. */
export const taskContextQuery = ({ app }: Pick<BackendClient, 'app'>, taskId: string) =>
  queryOptions({
    queryKey: queryKeys.taskContext(taskId),
    queryFn: ({ signal }) => withAbortSignal(app, { signal }).getTaskContext(taskId),
  })

export const useTaskNote = (taskId: string | undefined, noteId: string) =>
  useQuery({
    ...taskContextQuery(useBackendClient(), taskId ?? ''),
    enabled: Boolean(taskId),
    select: ({ items }) => items.find(({ id }) => id === noteId) ?? null,
  })

/** The task that holds a note. */
export const noteTaskQuery = ({ app }: Pick<BackendClient, 'app'>, noteId: string) =>
  queryOptions({
    queryKey: queryKeys.noteTask(noteId),
    queryFn: ({ signal }) => withAbortSignal(app, { signal }).resolveNoteTask(noteId),
    staleTime: Infinity,
  })

interface NoteOfTask {
  taskId: string
  noteId: string
}

/** A note's revisions, newest or not, without their text. An edit of the note makes them stale with the note itself. */
export const useTaskNoteHistory = ({ taskId, noteId }: NoteOfTask) => {
  const { app } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.taskNoteHistory(taskId, noteId),
    queryFn: ({ signal }) => withAbortSignal(app, { signal }).getTaskNoteHistory(taskId, noteId),
  })
}

/** The deleted notes of a task, the one that went last first. */
export const useDeletedTaskNotes = (taskId: string) => {
  const { app } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.taskNoteHistories(taskId),
    queryFn: ({ signal }) => withAbortSignal(app, { signal }).listTaskNoteHistories(taskId),
    select: (notes) =>
      notes.filter(({ deleted }) => deleted).toSorted((a, b) => b.updatedAt.localeCompare(a.updatedAt)),
  })
}

/** A revision never changes. */
export const taskNoteRevisionQuery = (
  { app }: Pick<BackendClient, 'app'>,
  { taskId, noteId }: NoteOfTask,
  version: number,
) =>
  queryOptions({
    queryKey: queryKeys.taskNoteRevision(taskId, noteId, version),
    queryFn: ({ signal }) => withAbortSignal(app, { signal }).getTaskNoteRevision(taskId, noteId, version),
    staleTime: Infinity,
  })

export const useAddTaskNote = taskAction(
  'taskAction.failed.add',
  ({ app }, { taskId, note }: { taskId: string; note: NewNote }) => app.addTaskContextItem(taskId, note),
)

/** Every edit names the version that it was made from: one that somebody else has changed since is refused. */
export const useUpdateTaskNote = taskAction(
  'taskAction.failed.saveNote',
  ({ app }, { taskId, noteId, ...patch }: NoteOfTask & TaskContextItemPatch & { expectedVersion: number }) =>
    app.updateTaskContextItem(taskId, noteId, patch),
)

export const useDeleteTaskNote = taskAction('taskAction.failed.remove', ({ app }, { taskId, noteId }: NoteOfTask) =>
  app.deleteTaskContextItem(taskId, noteId),
)

export const useRestoreTaskNoteRevision = taskAction(
  'taskAction.failed.restoreNote',
  ({ app }, restore: NoteOfTask & { version: number; expectedVersion: number }) =>
    app.restoreTaskNoteRevision(restore.taskId, restore.noteId, restore.version, restore.expectedVersion),
)
