import { signInNoticeKind } from '#common/tasks/awaited-sign-in.ts'
import type { TaskNotice } from '#common/tasks/task-summary.ts'
import type { TableContext } from '../table-context.ts'
import { createPerTaskReader, type PerTask, type TaskSelection } from './per-task.ts'

export interface TaskNoticeStore {
  /**
   * Puts a notice on every task that has the link, but not on tasks that are on hold or archived. An equal notice that
   * a task has already stays as it is.
   */
  raiseLinkNotice(notice: { kind: string; linkUrl: string; detail?: string }, at: string): void
  raiseTaskNotice(taskId: string, notice: { kind: string; linkUrl: string; detail?: string }, at: string): void
  /**
   * Deletes a task's notices of one kind. Without a kind, it deletes all that are settled once the person has seen
   * them.
   */
  clearTaskNotices(taskId: string, kind?: string): void
}

export function createTaskNoticeReader({ db }: TableContext): (tasks: TaskSelection) => PerTask<TaskNotice> {
  const readRows = createPerTaskReader<TaskNotice & { taskId: string }>(
    db,
    'task_id',
    (condition) => `
      SELECT task_id AS taskId, kind, link_url AS linkUrl, created_at AS createdAt, detail
      FROM task_notices ${condition} ORDER BY task_id, created_at, rowid`,
  )
  return (tasks) =>
    new Map([...readRows(tasks)].map(([taskId, rows]) => [taskId, rows.map(({ taskId: _task, ...notice }) => notice)]))
}

export function createTaskNoticeStore({ db, watchTaskRows }: TableContext): TaskNoticeStore {
  const insert = 'INSERT INTO task_notices (task_id, kind, link_url, created_at, detail)'
  const raiseForLink = db.prepare(`${insert}
    SELECT DISTINCT tasks.id, ?1, ?2, ?3, ?4
    FROM links JOIN task_links ON task_links.link_id = links.id AND task_links.binding_state IS NULL
    JOIN tasks ON tasks.id = task_links.task_id AND tasks.status = 'active'
    WHERE links.url = ?2 ON CONFLICT DO NOTHING`)
  const raise = db.prepare(`${insert} VALUES (?, ?, ?, ?, ?) ON CONFLICT DO NOTHING`)
  const clear = db.prepare('DELETE FROM task_notices WHERE task_id = ? AND kind = ?')
  const clearKnown = db.prepare(`DELETE FROM task_notices WHERE task_id = ? AND kind <> '${signInNoticeKind}'`)

  watchTaskRows({ table: 'task_notices', taskIds: (row) => `SELECT ${row}.task_id` })

  return {
    raiseLinkNotice: ({ kind, linkUrl, detail = null }, at) => void raiseForLink.run(kind, linkUrl, at, detail),
    raiseTaskNotice: (taskId, { kind, linkUrl, detail = null }, at) =>
      void raise.run(taskId, kind, linkUrl, at, detail),
    clearTaskNotices(taskId, kind) {
      if (kind === undefined) clearKnown.run(taskId)
      else clear.run(taskId, kind)
    },
  }
}
