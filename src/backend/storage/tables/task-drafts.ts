/*
 * Stores the drafts of tasks, each with a revision that keeps a writer from replacing a text they
 * haven't seen. Saving and deleting both read the current row and compare its `rev` with the
 * caller's `baseRev` in one transaction; a mismatch changes nothing and hands back the current
 * record. Metadata and attachments are stored as JSON texts, which `toRecord` parses again.
 */
import { parseJson, recordOf } from '#common/json/read.ts'
import type {
  DeleteTaskDraftResult,
  PutTaskDraftResult,
  TaskDraft,
  TaskDraftRecord,
} from '#common/records/task-draft.ts'
import type { TableContext } from '../table-context.ts'

export interface TaskDraftStore {
  listTaskDrafts(taskId: string): TaskDraftRecord[]
  getTaskDraft(taskId: string, draftId: string): TaskDraftRecord | null
  /** Stores a draft. `baseRev` is the revision that the writer knows, or null when the draft is new to them. */
  putTaskDraft(taskId: string, draftId: string, draft: TaskDraft, baseRev: number | null): PutTaskDraftResult
  deleteTaskDraft(taskId: string, draftId: string, baseRev: number | null): DeleteTaskDraftResult
}

type Row = Pick<TaskDraftRecord, 'taskId' | 'draftId' | 'text' | 'rev'> & { metadata: string; attachments: string }

export function createTaskDraftStore({ db, transaction }: TableContext): TaskDraftStore {
  const selection = 'SELECT task_id AS taskId, draft_id AS draftId, text, metadata, attachments, rev FROM task_drafts'
  const selectOne = db.prepare<Row>(`${selection} WHERE task_id = ? AND draft_id = ?`)
  const selectForTask = db.prepare<Row>(`${selection} WHERE task_id = ? ORDER BY created_at, draft_id`)
  const selectTask = db.prepare('SELECT 1 FROM tasks WHERE id = ?')
  const save = db.prepare(`
    INSERT INTO task_drafts (task_id, draft_id, text, metadata, attachments, rev, created_at, updated_at)
    VALUES (:taskId, :draftId, :text, :metadata, :attachments, :rev, :now, :now)
    ON CONFLICT DO UPDATE SET text = excluded.text, metadata = excluded.metadata,
    attachments = excluded.attachments, rev = excluded.rev, updated_at = excluded.updated_at`)
  const deleteOne = db.prepare('DELETE FROM task_drafts WHERE task_id = ? AND draft_id = ?')
  // The last revision given out, for drafts of all tasks. It outlasts a deleted row, so a draft
  // made anew in the same millisecond still gets a higher number.
  let lastRev = 0

  function getTaskDraft(taskId: string, draftId: string): TaskDraftRecord | null {
    const row = selectOne.get(taskId, draftId)
    return row ? toRecord(row) : null
  }

  return {
    listTaskDrafts: (taskId) => selectForTask.all(taskId).map(toRecord),
    getTaskDraft,
    putTaskDraft: (taskId, draftId, { text, metadata, attachments }, baseRev) =>
      transaction(() => {
        if (!selectTask.get(taskId)) return { status: 'task-gone' }
        const current = getTaskDraft(taskId, draftId)
        // No row matches only a null base. With a row at 7, the bases 6 and null are stale; with
        // no row, 7 is stale too, so a deleted draft isn't brought back by a late save.
        if ((current?.rev ?? null) !== (baseRev ?? null)) return { status: 'stale', current }

        const now = Date.now()
        // With a row at 1000, a clock at 990 and a last revision of 1005, this gives 1006. The
        // clock matters when `lastRev` starts from 0 again.
        const rev = Math.max((current?.rev ?? 0) + 1, now, lastRev + 1)
        const parts = { text, metadata: JSON.stringify(metadata ?? {}), attachments: JSON.stringify(attachments ?? []) }
        save.run({ taskId, draftId, ...parts, rev, now })
        lastRev = rev
        return { status: 'saved', rev }
      }),
    deleteTaskDraft: (taskId, draftId, baseRev) =>
      transaction(() => {
        const current = getTaskDraft(taskId, draftId)
        // Comes before the comparison, so a repeated deletion isn't stale.
        if (!current) return { status: 'absent' }
        if (current.rev !== baseRev) return { status: 'stale', current }
        deleteOne.run(taskId, draftId)
        return { status: 'deleted' }
      }),
  }
}

function toRecord({ metadata, attachments, ...row }: Row): TaskDraftRecord {
  const list = parseJson(attachments)
  return { ...row, metadata: recordOf(parseJson(metadata)) ?? {}, attachments: Array.isArray(list) ? list : [] }
}
