import type { TaskWorktreeEntry } from '#common/tasks/task-summary.ts'
import { z } from 'zod'
import type { TableContext } from '../table-context.ts'
import { createPerTaskReader, type PerTask, type TaskSelection } from './per-task.ts'

/** Who linked something to a task. */
export interface Provenance {
  addedBy?: 'user' | 'agent' | 'system'
  sessionId?: string | null
}

/** A worktree in which a task works. */
export interface WorktreeBinding {
  taskId: string
  repoId: string
  worktreeId: string
  /** The branch that the task works on there. */
  branch: string | null
  addedAt: string
  addedBy: string
  sessionId: string | null
}

export const worktreeBindingSchema = z.object({
  taskId: z.string(),
  repoId: z.string(),
  worktreeId: z.string(),
  branch: z.string().nullable(),
  addedAt: z.string(),
  addedBy: z.string(),
  sessionId: z.string().nullable(),
}) satisfies z.ZodType<WorktreeBinding>

export interface TaskWorktreeStore {
  /** The worktrees of a task, in the order in which they were bound. */
  getTaskWorktreeEntries(taskId: string): TaskWorktreeEntry[]
  /** Binds a worktree to a task. One that is bound already only gets its branch, if that was unknown. */
  addTaskWorktree(
    taskId: string,
    repoId: string,
    worktreeId: string,
    branch: string | null,
    provenance?: Provenance,
  ): void
  removeTaskWorktree(taskId: string, worktreeId: string): void
  /** Restores a binding as it was, if its task and its repository still exist. */
  restoreTaskWorktreeBinding(binding: WorktreeBinding): void
  /** The tasks that work in the worktree, without archived ones, the latest updated first. */
  getTasksForWorktree(worktreeId: string): { taskId: string; taskName: string }[]
  /** The worktree's bindings, the oldest first. */
  getWorktreeBindings(worktreeId: string): WorktreeBinding[]
  /** The tasks that the worktree is bound to, with archived ones. */
  boundTaskIds(worktreeId: string): string[]
}

export function createWorktreeEntryReader({ db }: TableContext): (tasks: TaskSelection) => PerTask<TaskWorktreeEntry> {
  return createPerTaskReader<TaskWorktreeEntry>(
    db,
    'bound.task_id',
    (condition) => `
      SELECT bound.task_id AS taskId, bound.repo_id AS repoId, bound.worktree_id AS worktreeId, bound.branch,
        bound.added_at AS addedAt, worktrees.gone_at AS goneAt
      FROM task_worktrees AS bound LEFT JOIN worktrees ON worktrees.id = bound.worktree_id
      ${condition} ORDER BY bound.task_id, bound.added_at, bound.worktree_id`,
  )
}

export function createTaskWorktreesStore(context: TableContext): TaskWorktreeStore {
  const { db, transaction, watchTaskRows } = context
  const readEntries = createWorktreeEntryReader(context)
  const insert = db.prepare(`
    INSERT INTO task_worktrees (task_id, repo_id, worktree_id, branch, added_at, added_by, session_id)
    VALUES (?, ?, ?, ?, ?, ?, ?) ON CONFLICT DO UPDATE SET branch = coalesce(branch, excluded.branch)`)
  const restore = db.prepare(`
    INSERT INTO task_worktrees (task_id, repo_id, worktree_id, branch, added_at, added_by, session_id)
    SELECT ?1, ?2, ?3, ?4, ?5, ?6, ?7
    WHERE EXISTS (SELECT 1 FROM tasks WHERE id = ?1) AND EXISTS (SELECT 1 FROM repos WHERE id = ?2)
    ON CONFLICT DO NOTHING`)
  const remove = db.prepare('DELETE FROM task_worktrees WHERE task_id = ? AND worktree_id = ?')
  const touchTask = db.prepare('UPDATE tasks SET updated_at = ? WHERE id = ?')
  const selectTasks = db.prepare<{ taskId: string; taskName: string }>(`
    SELECT tasks.id AS taskId, tasks.name AS taskName
    FROM task_worktrees AS bound JOIN tasks ON tasks.id = bound.task_id
    WHERE bound.worktree_id = ? AND tasks.status <> 'archived' ORDER BY tasks.updated_at DESC, tasks.id DESC`)
  const selectBindings = db.prepare<WorktreeBinding>(`
    SELECT task_id AS taskId, repo_id AS repoId, worktree_id AS worktreeId, branch, added_at AS addedAt,
      added_by AS addedBy, session_id AS sessionId
    FROM task_worktrees WHERE worktree_id = ? ORDER BY added_at, task_id`)

  watchTaskRows({
    table: 'task_worktrees',
    watched: ['repo_id', 'worktree_id', 'branch'],
    taskIds: (row) => `SELECT ${row}.task_id`,
  })

  return {
    getTaskWorktreeEntries: (taskId) => readEntries([taskId]).get(taskId) ?? [],
    addTaskWorktree(taskId, repoId, worktreeId, branch, { addedBy = 'user', sessionId = null } = {}) {
      const now = new Date().toISOString()
      transaction(() => {
        insert.run(taskId, repoId, worktreeId, normalizeBranch(branch), now, addedBy, sessionId)
        touchTask.run(now, taskId)
      })
    },
    removeTaskWorktree(taskId, worktreeId) {
      transaction(() => {
        remove.run(taskId, worktreeId)
        touchTask.run(new Date().toISOString(), taskId)
      })
    },
    restoreTaskWorktreeBinding({ taskId, repoId, worktreeId, branch, addedAt, addedBy, sessionId }) {
      restore.run(taskId, repoId, worktreeId, branch, addedAt, addedBy, sessionId)
    },
    getTasksForWorktree: (worktreeId) => selectTasks.all(worktreeId),
    getWorktreeBindings: (worktreeId) => selectBindings.all(worktreeId),
    boundTaskIds: (worktreeId) => selectBindings.all(worktreeId).map(({ taskId }) => taskId),
  }
}

/** The short name of a local branch; null for a text that isn't one. */
export function normalizeBranch(branch: string | null): string | null {
  return branch?.trim().replace(/^refs\/heads\//, '') || null
}
