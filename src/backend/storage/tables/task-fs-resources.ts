import type { TableContext } from '../table-context.ts'
import type { BindingState } from '#common/tasks/task-resources.ts'
import { bindingStateColumn } from './binding-states.ts'
import { createPerTaskReader, type PerTask, type TaskSelection } from './per-task.ts'

/** A folder or file that a task works with. */
export interface TaskFsBinding {
  resourceId: string
  addedAt: string
  bindingState: BindingState
  bindingStateAt: string | null
}

export interface TaskFsResourceStore {
  /** The bindings in the order in which they were made. */
  getTaskFsResourceBindings(taskId: string): TaskFsBinding[]
  getTaskIdsForFsResource(resourceId: string): string[]
  /** Binds a folder or file to a task. `revived`: the task had put it aside, or was removing it. */
  bindTaskFsResource(taskId: string, resourceId: string): { added: boolean; revived: boolean }
  unbindTaskFsResource(taskId: string, resourceId: string): boolean
}

type FsBindingRow = Omit<TaskFsBinding, 'bindingState'> & { taskId: string; bindingState: string | null }

export function createFsBindingReader({ db }: TableContext): (tasks: TaskSelection) => PerTask<TaskFsBinding> {
  const readRows = createPerTaskReader<FsBindingRow>(
    db,
    'task_id',
    (condition) => `
      SELECT task_id AS taskId, resource_id AS resourceId, added_at AS addedAt, binding_state AS bindingState,
        binding_state_at AS bindingStateAt
      FROM task_fs_resources ${condition} ORDER BY task_id, added_at, resource_id`,
  )
  const toBinding = ({ taskId: _task, bindingState, ...row }: FsBindingRow): TaskFsBinding => ({
    ...row,
    bindingState: (bindingState && bindingStateColumn.read(bindingState)) || 'live',
  })
  return (tasks) => new Map([...readRows(tasks)].map(([taskId, rows]) => [taskId, rows.map(toBinding)]))
}

export function createTaskFsResourceStore(context: TableContext): TaskFsResourceStore {
  const { db, transaction, watchTaskRows } = context
  const readBindings = createFsBindingReader(context)
  const selectTasks = db.prepare<{ taskId: string }>(
    'SELECT task_id AS taskId FROM task_fs_resources WHERE resource_id = ? ORDER BY added_at, task_id',
  )
  const insert = db.prepare(
    'INSERT INTO task_fs_resources (task_id, resource_id, added_at) VALUES (?, ?, ?) ON CONFLICT DO NOTHING',
  )
  const revive = db.prepare(`
    UPDATE task_fs_resources SET binding_state = NULL, binding_state_at = NULL
    WHERE task_id = ? AND resource_id = ? AND binding_state IS NOT NULL`)
  const remove = db.prepare('DELETE FROM task_fs_resources WHERE task_id = ? AND resource_id = ?')

  watchTaskRows({ table: 'task_fs_resources', watched: ['resource_id'], taskIds: (row) => `SELECT ${row}.task_id` })

  return {
    getTaskFsResourceBindings: (taskId) => readBindings([taskId]).get(taskId) ?? [],
    getTaskIdsForFsResource: (resourceId) => selectTasks.all(resourceId).map(({ taskId }) => taskId),
    bindTaskFsResource: (taskId, resourceId) =>
      transaction(() => {
        const added = insert.run(taskId, resourceId, new Date().toISOString()).changes > 0
        return { added, revived: !added && revive.run(taskId, resourceId).changes > 0 }
      }),
    unbindTaskFsResource: (taskId, resourceId) => remove.run(taskId, resourceId).changes > 0,
  }
}
