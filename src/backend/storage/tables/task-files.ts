/*
 * Stores the notes and attachments of tasks in `task_files`, and every version of a note also in
 * `task_note_revisions`. A change to a note goes through `writeNote`, which updates the row and
 * then copies it into a new revision, so its callers wrap it in a transaction. Attachments have a
 * version number but no history. Deleting only sets `deletedAt`, so each reader has to decide
 * whether deleted rows count. A separate reader gives agents just the live files that are
 * complete.
 */
import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import type { NoteHead, NoteHistorySummary, NoteRevision } from '#common/tasks/notes.ts'
import type { TableContext } from '../table-context.ts'
import type { BindingState } from '#common/tasks/task-resources.ts'
import { bindingStateColumn } from './binding-states.ts'
import { isCheckboxOnlyChange } from './note-changes.ts'
import { createPerTaskReader, type PerTask, type TaskSelection } from './per-task.ts'
import { createRecordTable, nullable, number, oneOf, orElse, text, type Changes } from './record-table.ts'

/** `markdown` is a note; the others are attachments. */
export type TaskFileKind = 'markdown' | 'image' | 'pdf' | 'file'

/**
 * Where a text comes from. `prompt` repeats the task's prompt, `launch` is the text with which it was started, and
 * `user` stands for everything else.
 */
export type TaskFileOrigin = 'prompt' | 'launch' | 'user' | (string & {})

export interface TaskFileRecord {
  id: string
  taskId: string
  kind: TaskFileKind
  title: string | null
  filename: string | null
  mimeType: string | null
  sizeBytes: number | null
  storageKey: string | null
  /** The text of a note; null for other files. */
  content: string | null
  path: string | null
  origin: TaskFileOrigin
  /** Rises with every change. */
  version: number
  /**
   * The place in the task's list, counted from 1. Deleted files keep theirs, and reordering may
   * give the same number to a present one.
   */
  sortOrder: number
  addedBy: string
  sessionId: string | null
  addedAt: string
  updatedAt: string
  bindingState: BindingState
  bindingStateAt: string | null
}

/** A file without its text, for lists. */
export type TaskFileSummary = Omit<TaskFileRecord, 'content'>

/** A note or file of a task, as agents are told of it. */
export type TaskContextItem = { id: string; version: number; title?: string | null; origin: TaskFileOrigin } & (
  | { type: 'markdown'; content: string }
  | { type: 'image' | 'pdf' | 'file'; filename: string; mimeType: string; sizeBytes: number; storageKey: string }
)

/** Who writes a note. */
export interface NoteActor {
  kind: string
  sessionId: string | null
}

/**
 * The fields left out here are set by `addTaskFile` itself.
 */
export type NewTaskFile = Pick<TaskFileRecord, 'taskId' | 'kind'> &
  Partial<
    Omit<TaskFileRecord, 'taskId' | 'kind' | 'version' | 'sortOrder' | 'addedAt' | 'updatedAt' | 'bindingStateAt'>
  >

export interface NoteEdit {
  /**
   * Null removes the title; leaving it out keeps the present one.
   */
  title?: string | null
  /**
   * An empty text empties the note; leaving it out keeps the present text.
   */
  content?: string
  /** The version from which the edit was made. Without it, the edit is written whatever the note says now. */
  expectedVersion?: number
}

export type NoteWriteResult =
  | { status: 'saved'; note: NoteHead }
  /** The task has no such note, or the note has no such version. */
  | { status: 'missing' }
  | { status: 'conflict'; current: NoteHead }

export interface TaskFileStore {
  listTaskFiles(taskId: string): TaskFileRecord[]
  listTaskFileSummaries(taskId: string): TaskFileSummary[]
  findTaskFileTask(fileId: string): string | undefined
  /** Tasks whose prompt isn't stored as a note yet. */
  listTasksMissingPromptItem(): { id: string; prompt: string }[]

  /** The latest version of a note, also of a deleted one. */
  findNoteHead(noteId: string): NoteHead | undefined
  listNoteHistorySummaries(taskId: string): NoteHistorySummary[]
  /** The versions of a note, the latest first. */
  listNoteRevisions(taskId: string, noteId: string): NoteRevision[]
  getNoteRevision(taskId: string, noteId: string, version: number): NoteRevision | undefined

  /** Adds a file at the end of the task's files. */
  addTaskFile(file: NewTaskFile): TaskFileRecord
  /** Stores a new version of a note, unless its text is the same. */
  saveTaskNote(taskId: string, noteId: string, edit: NoteEdit, actor: NoteActor): NoteWriteResult
  /** Restores the text of an earlier version, and the note itself when it was deleted. */
  restoreNoteRevision(
    taskId: string,
    noteId: string,
    version: number,
    expectedVersion: number | undefined,
    actor: NoteActor,
  ): NoteWriteResult
  /** @uncalled */
  renameTaskFile(taskId: string, fileId: string, title: string | null): boolean
  /** Moves the files to the beginning of the task's list. @uncalled */
  reorderTaskFiles(taskId: string, fileIds: string[]): void
  /** Marks a file as deleted; its row and its versions stay. False when there is no such file. */
  deleteTaskFile(taskId: string, fileId: string, actor: NoteActor): boolean
}

interface RevisionRow {
  version: number
  title: string
  content: string
  /**
   * 0 or 1, which `toRevision` turns into a boolean.
   */
  deleted: number
  actorKind: string
  actorSessionId: string | null
  baseline: number
  writtenAt: string
  /**
   * This and the next two fields come from the version before, and are null for the first version.
   */
  previousTitle: string | null
  previousContent: string | null
  previousDeleted: number | null
}

interface ContextItemRow {
  taskId: string
  id: string
  version: number
  title: string | null
  origin: string
  type: string
  content: string | null
  filename: string | null
  mimeType: string | null
  sizeBytes: number | null
  storageKey: string | null
}

/** Reads the notes and files of tasks in the form in which agents are told of them, without deleted ones. */
export function createContextItemReader({ db }: TableContext): (tasks: TaskSelection) => PerTask<TaskContextItem> {
  // The condition may be empty, in which case the fixed filter has to open the WHERE clause
  // itself. A live file has no `binding_state`, so archived files and those held for removal are
  // left out. Files with the same place follow in the order of their rows.
  const readRows = createPerTaskReader<ContextItemRow>(
    db,
    'task_id',
    (condition) => `
      SELECT task_id AS taskId, id, version, title, origin, kind AS type, content, filename, mime_type AS mimeType,
        size_bytes AS sizeBytes, storage_key AS storageKey
      FROM task_files ${condition} ${condition ? 'AND' : 'WHERE'} deleted_at IS NULL AND binding_state IS NULL
      ORDER BY task_id, sort_order, rowid`,
  )
  // Incomplete files are dropped after the grouping, so a task that has only such files gets an
  // empty list, not a missing entry.
  return (tasks) =>
    new Map([...readRows(tasks)].map(([taskId, rows]) => [taskId, rows.map(toContextItem).filter(isTaskFileRecord)]))
}

/**
 * The check that follows only tests the object and passes it on as it is. The columns of the other
 * kind must therefore be dropped here, or a note would carry a null `filename` along.
 */
function toContextItem({ id, version, title, origin, type, content, ...file }: ContextItemRow): object {
  const { filename, mimeType, sizeBytes, storageKey } = file
  const facts = type === 'markdown' ? { content } : { filename, mimeType, sizeBytes, storageKey }
  return { id, version, title, origin, type, ...facts }
}

/**
 * An attachment needs all four; a null in one of them keeps it from agents.
 */
const attachment = { filename: z.string(), mimeType: z.string(), sizeBytes: z.number(), storageKey: z.string() }

const taskFileSchema = z
  .object({ id: z.string(), version: z.number(), title: z.string().nullish() })
  .and(
    z.discriminatedUnion('type', [
      z.object({ type: z.literal('markdown'), content: z.string() }),
      z.object({ type: z.enum(['image', 'pdf', 'file']), ...attachment }),
    ]),
  )

/** Whether a stored file has all that its kind needs. Agents aren't told of others. */
export function isTaskFileRecord(value: unknown): value is TaskContextItem {
  return taskFileSchema.safeParse(value).success
}

export function createTaskFilesStore(context: TableContext): TaskFileStore {
  const { db, transaction } = context
  // The rows have one field more than `TaskFileRecord`: `deletedAt`, which is taken out before a
  // record is handed to callers. Note heads show it as the flag `deleted`.
  const files = createRecordTable<TaskFileRecord & { deletedAt: string | null }>(
    context,
    'task_files',
    {
      id: text,
      taskId: text,
      kind: orElse(oneOf('markdown', 'image', 'pdf', 'file'), () => 'file'),
      title: nullable(text),
      filename: nullable(text),
      mimeType: nullable(text),
      sizeBytes: nullable(number),
      storageKey: nullable(text),
      content: nullable(text),
      path: nullable(text),
      origin: text,
      version: number,
      sortOrder: number,
      addedBy: text,
      sessionId: nullable(text),
      addedAt: text,
      updatedAt: text,
      bindingState: bindingStateColumn,
      bindingStateAt: nullable(text),
      deletedAt: nullable(text),
    },
    ['id'],
  )
  // Leaves out deleted files, but not archived ones or those held for removal.
  const selectOfTask = files.select('WHERE task_id = ? AND deleted_at IS NULL ORDER BY sort_order, rowid')
  // Includes deleted notes, because their history can still be listed and restored.
  const selectNotes = files.select(`WHERE task_id = ? AND kind = 'markdown' ORDER BY sort_order, rowid`)
  // Finds files of any task, deleted ones too, so callers have to check `taskId` and `deletedAt`
  // themselves.
  const selectOne = files.select('WHERE id = ?')
  // A deleted prompt note doesn't count, so its task is listed again; an archived one does count.
  const selectMissingPrompts = db.prepare<{ id: string; prompt: string }>(`
    SELECT id, prompt FROM tasks WHERE prompt <> '' AND NOT EXISTS (
      SELECT 1 FROM task_files WHERE task_id = tasks.id AND origin = 'prompt' AND deleted_at IS NULL)
    ORDER BY created_at, id`)
  // Counts deleted files too, and gives null for a task that never had a file.
  const selectLastPlace = db.prepare<{ place: number | null }>(
    'SELECT max(sort_order) AS place FROM task_files WHERE task_id = ?',
  )

  const insertRevision = db.prepare(`
    INSERT INTO task_note_revisions
      (task_id, note_id, version, title, content, deleted, actor_kind, actor_session_id, baseline, written_at)
    VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`)
  const previous = 'OVER (PARTITION BY note_id ORDER BY version)'
  // The filter on one version must stay outside the inner query, because `lag` sees only the rows
  // that are selected there. If `version = 2` stood inside, version 1 would be gone before the
  // comparison and the previous text would be null.
  const revisions = `
    SELECT * FROM (
      SELECT version, title, content, deleted, actor_kind AS actorKind, actor_session_id AS actorSessionId, baseline,
        written_at AS writtenAt, lag(title) ${previous} AS previousTitle, lag(content) ${previous} AS previousContent,
        lag(deleted) ${previous} AS previousDeleted
      FROM task_note_revisions WHERE task_id = ? AND note_id = ?)`
  const selectRevisions = db.prepare<RevisionRow>(`${revisions} ORDER BY version DESC`)
  const selectRevision = db.prepare<RevisionRow>(`${revisions} WHERE version = ?`)
  // Beside an aggregate `max`, SQLite takes the other columns from the row that has the maximum.
  const selectHistory = db.prepare<{
    noteId: string
    count: number
    actorKind: string
    actorSessionId: string | null
  }>(`
    SELECT note_id AS noteId, count(*) AS count, max(version), actor_kind AS actorKind, actor_session_id AS actorSessionId
    FROM task_note_revisions WHERE note_id IN (SELECT id FROM task_files WHERE task_id = ?) GROUP BY note_id`)

  type StoredFile = NonNullable<ReturnType<typeof selectOne.get>>

  // Also returns a deleted note, since restoring needs it; whoever wants a live one must check
  // `deletedAt`. A note of another task is treated like an unknown one.
  function findNote(taskId: string, noteId: string): StoredFile | undefined {
    const file = selectOne.get(noteId)
    return file?.taskId === taskId && file.kind === 'markdown' ? file : undefined
  }

  // Copies the note as it is given, with its `updatedAt` as the time of writing, so the row must
  // have been changed before. A missing title or text is stored as an empty one. `baseline` marks
  // the version with which a note was added.
  function addRevision(note: StoredFile, actor: NoteActor, baseline = false) {
    const { taskId, id, version, title, content, deletedAt, updatedAt } = note
    const said = [title ?? '', content ?? '', deletedAt === null ? 0 : 1] as const
    insertRevision.run(taskId, id, version, ...said, actor.kind, actor.sessionId, baseline ? 1 : 0, updatedAt)
  }

  // Raises the version by one and records the result. The row is read again because `changes` may
  // hold only a part of it: a deletion names no text, yet its revision must have the title and
  // content. Needs a surrounding transaction, or a failure between the two writes would leave a
  // version without a revision.
  function writeNote(note: StoredFile, changes: Changes<StoredFile>, actor: NoteActor): StoredFile {
    files.update({ id: note.id }, { ...changes, version: note.version + 1, updatedAt: new Date().toISOString() })
    const written = selectOne.get(note.id)!
    addRevision(written, actor)
    return written
  }

  return {
    listTaskFiles: (taskId) => selectOfTask.all(taskId).map(toFileRecord),
    listTaskFileSummaries: (taskId) =>
      selectOfTask.all(taskId).map(({ content: _content, deletedAt: _deleted, ...summary }) => summary),
    findTaskFileTask(fileId) {
      const file = selectOne.get(fileId)
      // An unknown file gives undefined here, which isn't null, so it ends like a deleted one.
      return file?.deletedAt === null ? file.taskId : undefined
    },
    listTasksMissingPromptItem: () => selectMissingPrompts.all(),

    findNoteHead(noteId) {
      const file = selectOne.get(noteId)
      return file?.kind === 'markdown' ? toNoteHead(file) : undefined
    },
    listNoteHistorySummaries(taskId) {
      // The counts are matched in memory, going by the notes, so a note without revisions is still
      // listed, with 0 and nulls.
      const histories = new Map(selectHistory.all(taskId).map((history) => [history.noteId, history]))
      return selectNotes.all(taskId).map((note) => {
        const history = histories.get(note.id)
        const { taskId: _task, content: _content, sortOrder: _place, ...head } = toNoteHead(note)
        return {
          ...head,
          revisionCount: history?.count ?? 0,
          lastActorKind: history?.actorKind ?? null,
          lastActorSessionId: history?.actorSessionId ?? null,
        }
      })
    },
    // The text is emptied only after `toRevision` has used it for `size` and `checkboxOnly`.
    listNoteRevisions: (taskId, noteId) =>
      selectRevisions.all(taskId, noteId).map((row) => ({ ...toRevision(row), content: '' })),
    getNoteRevision(taskId, noteId, version) {
      const row = selectRevision.get(taskId, noteId, version)
      return row && toRevision(row)
    },

    addTaskFile: (file) =>
      transaction(() => {
        const id = file.id ?? randomUUID()
        const now = new Date().toISOString()
        const { origin = 'user', addedBy = 'user', sessionId = null, bindingState = 'live' } = file
        // With places 1, 2 and 5 the new file gets 6; the first file of a task gets 1.
        const sortOrder = (selectLastPlace.get(file.taskId)?.place ?? 0) + 1
        const state = { bindingState, bindingStateAt: bindingState === 'live' ? null : now }
        const added = { origin, addedBy, sessionId, addedAt: now, updatedAt: now, version: 1, sortOrder }
        // The values made here are spread after `file` and so win over the caller's. An id that is
        // taken, even by another task, ends in the error.
        if (!files.insert({ ...file, id, ...added, ...state })) throw new Error(`There is a task file ${id} already`)
        const stored = selectOne.get(id)!
        // A note's history begins with its first version, written in the name of whoever added it.
        // Attachments get no revision.
        if (stored.kind === 'markdown') addRevision(stored, { kind: addedBy, sessionId }, true)
        return toFileRecord(stored)
      }),
    saveTaskNote: (taskId, noteId, { title, content, expectedVersion }, actor) =>
      transaction(() => {
        const note = findNote(taskId, noteId)
        if (!note || note.deletedAt !== null) return { status: 'missing' }
        // Without an expected version the note is compared with itself and can't conflict. With
        // the note at 3, an edit made from 2 gets the head of version 3 back.
        if ((expectedVersion ?? note.version) !== note.version) return { status: 'conflict', current: toNoteHead(note) }
        // The title falls back only when it is undefined, because null is a value of its own
        // there.
        const said = { title: title === undefined ? note.title : title, content: content ?? note.content }
        // An unchanged text adds no version, and the answer is 'saved' with the old number. An
        // outdated edit has already ended as a conflict above, even if its text is the same.
        const isSame = said.title === note.title && said.content === note.content
        return { status: 'saved', note: toNoteHead(isSame ? note : writeNote(note, said, actor)) }
      }),
    restoreNoteRevision: (taskId, noteId, version, expectedVersion, actor) =>
      transaction(() => {
        const note = findNote(taskId, noteId)
        // Looks the version up under this task and note, so a number that the note never had ends
        // as 'missing'.
        const revision = selectRevision.get(taskId, noteId, version)
        if (!note || !revision) return { status: 'missing' }
        if ((expectedVersion ?? note.version) !== note.version) return { status: 'conflict', current: toNoteHead(note) }
        const { title, content } = revision
        // Writes a new version even when the text is the same: restoring 1 while the note is at 3
        // gives 4. Clearing `deletedAt` is what brings a deleted note back.
        return { status: 'saved', note: toNoteHead(writeNote(note, { title, content, deletedAt: null }, actor)) }
      }),
    renameTaskFile(taskId, fileId, title) {
      const file = selectOne.get(fileId)
      // Notes are turned away because a new title must leave a revision, which `saveTaskNote`
      // takes care of. An unknown file fails the first comparison.
      if (file?.taskId !== taskId || file.deletedAt !== null || file.kind === 'markdown') return false
      return files.update({ id: fileId }, { title, version: file.version + 1, updatedAt: new Date().toISOString() })
    },
    reorderTaskFiles: (taskId, fileIds) =>
      transaction(() => {
        const present = selectOfTask.all(taskId).map(({ id }) => id)
        // A set keeps the first place of each id, so repeated ones count once, and ids that aren't
        // present in the task are dropped. With a, b and c present, the request c, x, c gives c,
        // a, b.
        const order = new Set([...fileIds.filter((id) => present.includes(id)), ...present])
        // Sets the places anew from 1 and leaves the versions alone.
        for (const [index, id] of [...order].entries()) files.update({ id }, { sortOrder: index + 1 })
      }),
    deleteTaskFile: (taskId, fileId, actor) =>
      transaction(() => {
        const file = selectOne.get(fileId)
        if (file?.taskId !== taskId || file.deletedAt !== null) return false
        const deletedAt = new Date().toISOString()
        // Goes back to 'live' so that a file that was held for removal isn't listed as waiting for
        // it once it is deleted.
        const changes = { deletedAt, bindingState: 'live', bindingStateAt: null } as const
        // The deletion of a note is a version of its own, which a later restore builds on. An
        // attachment keeps its version number.
        if (file.kind === 'markdown') writeNote(file, changes, actor)
        else files.update({ id: fileId }, changes)
        return true
      }),
  }
}

function toFileRecord({ deletedAt: _deleted, ...file }: TaskFileRecord & { deletedAt: string | null }): TaskFileRecord {
  return file
}

/**
 * Turns a missing text into an empty one. Of the binding states only 'archived' shows, so a note
 * held for removal looks like a live one here.
 */
function toNoteHead(file: TaskFileRecord & { deletedAt: string | null }): NoteHead {
  return {
    id: file.id,
    taskId: file.taskId,
    title: file.title,
    content: file.content ?? '',
    origin: file.origin,
    version: file.version,
    sortOrder: file.sortOrder,
    addedBy: file.addedBy,
    sessionId: file.sessionId,
    addedAt: file.addedAt,
    updatedAt: file.updatedAt,
    archived: file.bindingState === 'archived',
    deleted: file.deletedAt !== null,
  }
}

/**
 * The first version has nothing before it and is never `checkboxOnly`. Title and deleted flag must
 * be unchanged as well, so deleting a note or bringing it back doesn't pass for a tick. `size`
 * counts UTF-16 units, not bytes.
 */
function toRevision({ previousTitle, previousContent, previousDeleted, ...row }: RevisionRow): NoteRevision {
  return {
    ...row,
    deleted: row.deleted === 1,
    baseline: row.baseline === 1,
    size: row.content.length,
    checkboxOnly:
      previousContent !== null &&
      previousTitle === row.title &&
      previousDeleted === row.deleted &&
      isCheckboxOnlyChange(previousContent, row.content),
  }
}
