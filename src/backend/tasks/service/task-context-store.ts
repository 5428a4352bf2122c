/*
 * Keeps the notes of tasks as markdown rows among the task's files, and keeps the prompt column of
 * a task in step with its one note of origin 'prompt'. A write first has its sizes checked, then
 * goes to the database together with an actor derived from the provenance. Editing a note and
 * replacing a launch note run inside a transaction, because each makes two writes that belong
 * together. Callers emit the events themselves, after the store has returned. The backfill at the
 * end goes through the same store methods, task by task.
 */
import { CodedError } from '#common/server/coded-error.ts'
import type { NewNote } from '#common/tasks/notes.ts'
import type { TaskContextItemPatch, TaskContextItemRecord } from '#common/tasks/task-resources.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { NoteActor, TaskFileRecord } from '#backend/storage/tables/task-files.ts'
import type { Provenance } from '#backend/storage/tables/task-worktrees.ts'
import { toTaskContextItemRecord } from '../resources/resource-records.ts'
import { TaskNotFoundError } from './task-errors.ts'

/**
 * Measured in UTF-8 bytes, not characters: 100,000 characters of three bytes each come to 300,000
 * and are refused.
 */
export const maxNoteBytes = 262_144
export const maxNoteTitleBytes = 512

export class TaskContextItemInvalidError extends CodedError {
  override name = 'TaskContextItemInvalidError'

  constructor(message: string) {
    super('task_context_item_invalid', message, { kind: 'invalid' })
  }
}

/**
 * The current version is also put into `data`, so a caller can use it without parsing the message.
 */
export function noteVersionConflict(version: number): CodedError {
  const message = `The note was changed meanwhile, and is at version ${version} now. Read it again.`
  return new CodedError('version_conflict', message, { kind: 'conflict', data: { version } })
}

/** Stores the notes of tasks, among them the one that repeats the prompt (the "prompt item"). It announces nothing. */
export interface TaskContextStore {
  addItem(
    taskId: string,
    note: NewNote,
    options?: { origin?: 'user' | 'launch'; provenance?: Provenance },
  ): TaskContextItemRecord
  /**
   * Changes a note. For the prompt item, this also changes the task's prompt. An outdated `expectedVersion` fails with
   * `version_conflict`.
   */
  updateItem(
    taskId: string,
    itemId: string,
    patch: Omit<TaskContextItemPatch, 'expectedVersion'>,
    options?: { expectedVersion?: number; provenance?: Provenance },
  ): TaskContextItemRecord
  /** Deletes a note. False when it doesn't exist. The prompt item can't be deleted. */
  deleteItem(taskId: string, itemId: string, provenance?: Provenance): boolean
  /**
   * Notes which version of an item a session knows, so that it isn't told about that. Null: it knows that the item is
   * gone.
   */
  ackItemNotified(sessionId: string, itemId: string, version: number | null): void

  findPromptItem(taskId: string): { id: string; content: string } | undefined
  /** Creates the prompt item. False for a blank prompt, and when the task has one. */
  seedPromptItem(taskId: string, prompt: string): boolean
  /** Replaces a launch note that only repeats the prompt by the prompt item. */
  adoptLegacyPromptItem(taskId: string): boolean
}

/**
 * Narrows an unknown value to a string for the caller. The limit is inclusive: exactly 262,144
 * bytes still pass. An empty text passes too.
 */
export function checkNoteContent(content: unknown): asserts content is string {
  if (typeof content !== 'string') throw new TaskContextItemInvalidError("A note's content must be a text.")
  if (Buffer.byteLength(content) > maxNoteBytes) {
    throw new TaskContextItemInvalidError(`A note holds at most ${maxNoteBytes} bytes. Split it, or attach a file.`)
  }
}

/**
 * A null, undefined or empty title passes unmeasured.
 */
function checkNoteTitle(title: string | null | undefined): void {
  if (title && Buffer.byteLength(title) > maxNoteTitleBytes) {
    throw new TaskContextItemInvalidError(`A note's title holds at most ${maxNoteTitleBytes} bytes.`)
  }
}

/**
 * Defaults fill in whatever is undefined: no provenance gives kind 'user' with a null session, and
 * { addedBy: 'system' } gives kind 'system' with a null session.
 */
const actorOf = ({ addedBy = 'user', sessionId = null }: Provenance = {}): NoteActor => ({ kind: addedBy, sessionId })

export function createTaskContextStore(db: AppDatabase): TaskContextStore {
  // Looks only among the files listed for this task, so an id that belongs to another task is not
  // found here.
  const find = (taskId: string, matches: (file: TaskFileRecord) => boolean) => db.listTaskFiles(taskId).find(matches)

  function findPromptItem(taskId: string) {
    const item = find(taskId, ({ origin }) => origin === 'prompt')
    // Null content is turned into an empty text, so callers can compare it with a prompt directly.
    return item && { id: item.id, content: item.content ?? '' }
  }

  function seedPromptItem(taskId: string, prompt: string): boolean {
    // Only the check trims. The prompt is stored as given, so that later comparisons with the
    // task's own prompt hold.
    if (prompt.trim() === '' || findPromptItem(taskId)) return false
    db.addTaskFile({ taskId, kind: 'markdown', content: prompt, origin: 'prompt' })
    return true
  }

  return {
    addItem(taskId, { id, content, title = null }, { origin = 'user', provenance } = {}) {
      checkNoteContent(content)
      checkNoteTitle(title)
      // The name is read only to learn whether the task exists. An unnamed result would be
      // undefined, and nothing has been written by then.
      if (db.getTaskName(taskId) === undefined) throw new TaskNotFoundError(taskId)
      // Adding a note again under an id the task already has returns the stored note unchanged, so
      // a repeated request makes no second one. The content sent the second time is dropped.
      const present = id === undefined ? undefined : find(taskId, (file) => file.id === id)
      if (present) return toTaskContextItemRecord(present)
      const { kind: addedBy, sessionId } = actorOf(provenance)
      // One that was deleted meanwhile keeps its id, and its history.
      const isTaken = id !== undefined && db.findNoteHead(id) !== undefined
      // With a taken id, the note is stored under a new one, so callers must go on with the id in
      // the returned record, not the one they sent.
      const note = {
        id: isTaken ? undefined : id,
        kind: 'markdown',
        content,
        title,
        origin,
        addedBy,
        sessionId,
      } as const
      return toTaskContextItemRecord(db.addTaskFile({ taskId, ...note }))
    },
    updateItem: (taskId, itemId, { title, content }, { expectedVersion, provenance } = {}) =>
      db.transaction(() => {
        // A prompt may be longer than a note.
        if (content !== undefined && db.findNoteHead(itemId)?.origin !== 'prompt') checkNoteContent(content)
        // Unlike the content, the title is limited for the prompt item as well.
        checkNoteTitle(title)
        // The save reports a missing note or an outdated version as a status. Both are turned into
        // errors before the prompt is touched.
        const written = db.saveTaskNote(taskId, itemId, { title, content, expectedVersion }, actorOf(provenance))
        if (written.status === 'missing') {
          throw new CodedError('task_context_item_not_found', `The task has no note ${itemId}.`, { kind: 'not-found' })
        }
        if (written.status === 'conflict') throw noteVersionConflict(written.current.version)
        // A patch with only a title leaves `content` undefined, and so leaves the task's prompt
        // alone.
        if (written.note.origin === 'prompt' && content !== undefined) db.updateTask(taskId, { prompt: content })
        // Read again within the same transaction, after the save has succeeded, which is why the
        // item is taken to be there.
        return toTaskContextItemRecord(find(taskId, ({ id }) => id === itemId)!)
      }),
    deleteItem(taskId, itemId, provenance) {
      // This throws instead of returning false, because false means that there was no such note.
      if (findPromptItem(taskId)?.id === itemId) {
        throw new TaskContextItemInvalidError("The task's prompt cannot be deleted. Edit it instead.")
      }
      return db.deleteTaskFile(taskId, itemId, actorOf(provenance))
    },
    ackItemNotified(sessionId, itemId, version) {
      // Takes the item out of the stored map first, so both cases build on the rest. With { a: 2,
      // b: 5 }, item a at version 3 gives { b: 5, a: 3 }, and null gives { b: 5 }. A session
      // without metadata starts from an empty map.
      const { [itemId]: _before, ...others } = db.getSessionMetadata(sessionId)?.contextNotifiedItems ?? {}
      const contextNotifiedItems = version === null ? others : { ...others, [itemId]: version }
      db.updateSessionMetadata(sessionId, { contextNotifiedItems })
    },

    findPromptItem,
    seedPromptItem,
    adoptLegacyPromptItem: (taskId) =>
      db.transaction(() => {
        const prompt = db.getTaskSummary(taskId)?.prompt ?? ''
        // Only an exact match counts, so a launch note whose text differs from the prompt in any
        // way stays a note of its own.
        const legacy = find(taskId, ({ origin, content }) => origin === 'launch' && content === prompt)
        // Seeding comes before the deletion. When it is declined, for a blank prompt or because a
        // prompt item exists, the launch note stays.
        if (!legacy || !seedPromptItem(taskId, prompt)) return false
        return db.deleteTaskFile(taskId, legacy.id, actorOf({ addedBy: 'system' }))
      }),
  }
}

/** Creates missing prompt items, and answers how many. Never fails. */
export function backfillPromptItems(db: AppDatabase, taskContext: TaskContextStore, logger: ScopedLogger): number {
  let count = 0
  for (const { id: taskId, prompt } of db.listTasksMissingPromptItem()) {
    // The try stands inside the loop, so a task that fails is logged and the next ones still get
    // their item.
    try {
      if (prompt.trim() === '' || taskContext.findPromptItem(taskId)) continue
      // Adopting must come first. Once a prompt item is seeded, adopting declines, and the launch
      // note would remain as a duplicate. A task counts once, whichever of the two succeeds.
      if (taskContext.adoptLegacyPromptItem(taskId) || taskContext.seedPromptItem(taskId, prompt)) count += 1
    } catch (err) {
      logger.warn('prompt context item backfill skipped a task', { taskId, err })
    }
  }
  if (count > 0) logger.info('backfilled prompt context items for legacy tasks', { count })
  return count
}
