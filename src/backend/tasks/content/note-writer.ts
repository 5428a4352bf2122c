/*
 * Adds, edits, deletes and restores a task's notes and tells the rest of the back end about it.
 * Each operation writes first and then calls `announce`, so an error while writing means that
 * nothing is announced. `restore` is built on `edit` and adds its own transaction around the
 * database work.
 */
import { CodedError } from '#common/server/coded-error.ts'
import type { NewNote } from '#common/tasks/notes.ts'
import type { TaskContextItemRecord } from '#common/tasks/task-resources.ts'
import { toTaskContextItemRecord } from '../resources/resource-records.ts'
import { noteVersionConflict, type TaskContextStore } from '../service/task-context-store.ts'
import type { ChangeSource, ContentParts } from './content-parts.ts'

/** Writes a task's notes and announces the change. The session that wrote a note isn't told about it. */
export interface TaskNoteWriter {
  /**
   * With `ackAuthor: false`, the writing session isn't marked as knowing the note.
   */
  add(taskId: string, note: NewNote, source: ChangeSource, options?: { ackAuthor?: boolean }): TaskContextItemRecord
  edit(
    taskId: string,
    source: ChangeSource,
    performEdit: (author: ChangeSource) => TaskContextItemRecord,
  ): TaskContextItemRecord
  remove(taskId: string, noteId: string, source: ChangeSource): void
  /** Restores an earlier version as the newest one, also of a deleted note. */
  restore(
    taskId: string,
    revision: { noteId: string; version: number; expectedVersion?: number },
    source: ChangeSource,
  ): TaskContextItemRecord
}

export function createTaskNoteWriter({
  db,
  events,
  telemetry,
  taskContext,
}: ContentParts & { taskContext: TaskContextStore }): TaskNoteWriter {
  // The author's session is marked before the events go out, so listeners already find it up to
  // date. Without a session, only the events are sent. The version is null when the note was
  // removed.
  function announce(taskId: string, sessionId: string | null | undefined, noteId: string, version: number | null) {
    if (sessionId) taskContext.ackItemNotified(sessionId, noteId, version)
    events.emit('task-context-changed', { taskId })
    events.emit('task-resources-changed', { taskId })
  }

  // `performEdit` receives the source, so the note's author and the session that is marked are the
  // same.
  const edit: TaskNoteWriter['edit'] = (taskId, source, performEdit) => {
    const item = performEdit(source)
    announce(taskId, source.sessionId, item.id, item.version)
    return item
  }

  return {
    edit,
    add(taskId, note, source, { ackAuthor = true } = {}) {
      const item = taskContext.addItem(taskId, note, { origin: 'user', provenance: source })
      announce(taskId, ackAuthor ? source.sessionId : null, item.id, item.version)
      telemetry?.track('taskResourceAdded', { taskId, kind: 'note', addedBy: source.addedBy ?? 'user' })
      return item
    },
    remove(taskId, noteId, source) {
      // Announced even if there was nothing to delete; only the usage event depends on that.
      const isDeleted = taskContext.deleteItem(taskId, noteId, source)
      announce(taskId, source.sessionId, noteId, null)
      if (isDeleted) telemetry?.track('taskResourceRemoved', { taskId, kind: 'note' })
    },
    restore: (taskId, { noteId, version, expectedVersion }, source) =>
      edit(taskId, source, ({ addedBy: kind = 'user', sessionId = null }) =>
        db.transaction(() => {
          // If the note's current version isn't the expected one, the status is `conflict`. The
          // errors below are thrown inside the transaction, so they roll it back, and `edit` then
          // announces nothing.
          const written = db.restoreNoteRevision(taskId, noteId, version, expectedVersion, { kind, sessionId })
          if (written.status === 'missing') {
            const message = `The task has no version ${version} of note ${noteId}.`
            throw new CodedError('task_context_item_not_found', message, { kind: 'not-found' })
          }
          if (written.status === 'conflict') throw noteVersionConflict(written.current.version)
          // The prompt is stored on the task as well, so both are changed in the same transaction
          // and can't drift apart.
          if (written.note.origin === 'prompt') db.updateTask(taskId, { prompt: written.note.content })
          // Reads the note back from the task's list. The assertion relies on a restored note
          // being listed again, even if it was deleted before.
          return toTaskContextItemRecord(db.listTaskFiles(taskId).find(({ id }) => id === noteId)!)
        }),
      ),
  }
}
