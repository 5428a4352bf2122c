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

/** The id of the task that a note belongs to. */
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

/** A note's revisions, without their text. They are read again when the note changes. */
export const useTaskNoteHistory = ({ taskId, noteId }: NoteOfTask) => {
  const { app } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.taskNoteHistory(taskId, noteId),
    queryFn: ({ signal }) => withAbortSignal(app, { signal }).getTaskNoteHistory(taskId, noteId),
  })
}

/** The deleted notes of a task, the last deleted one first. */
export const useDeletedTaskNotes = (taskId: string) => {
  const { app } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.taskNoteHistories(taskId),
    queryFn: ({ signal }) => withAbortSignal(app, { signal }).listTaskNoteHistories(taskId),
    select: (notes) =>
      notes.filter(({ deleted }) => deleted).toSorted((a, b) => b.updatedAt.localeCompare(a.updatedAt)),
  })
}

/** The text of one revision. It never changes, so it is read once. */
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

/**
 * Changes a note. Each change names the version on which it is based, and is refused when that is no longer the current
 * one.
 */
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
