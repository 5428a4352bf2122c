import type { BindingState } from '#common/tasks/task-resources.ts'
import type { TableContext } from '../table-context.ts'
import type { Column } from './record-table.ts'

/** The column for a binding's state. It is NULL for a live binding. */
export const bindingStateColumn: Column<BindingState> = {
  read: (stored) => (stored === 'archived' || stored === 'removing' ? stored : undefined),
  write: (state) => (state === 'live' ? null : state),
  absent: () => 'live',
}

export interface RemovingBinding {
  taskId: string
  /** The binding's id in the task's list of resources. */
  id: string
  /** `note`, `link`, or the kind of the folder or file. */
  kind: string
}

export interface BindingStateStore {
  /** The three setters answer false when the task has no such binding. */
  setFsBindingState(taskId: string, resourceId: string, state: BindingState): boolean
  setLinkBindingState(taskId: string, bindingId: string, state: BindingState): boolean
  /** Sets a note's state. A deleted note has none. */
  setNoteBindingState(taskId: string, noteId: string, state: BindingState): boolean
  /** @uncalled */
  isNoteHeldForRemoval(taskId: string, noteId: string): boolean
  /**
   * The bindings that are being removed: folders and files, then links, then notes. `before` leaves out those whose
   * removal began later.
   */
  listRemovingBindings(before?: string): RemovingBinding[]
}

/** The id by which a task's resource list names a worktree, folder or file of the task. */
export function taskResourceId(taskId: string, resourceId: string): string {
  return `${taskId}:${resourceId}`
}

export function createBindingStatesStore({ db, transaction }: TableContext): BindingStateStore {
  const update = (table: string, key: string) =>
    db.prepare(`UPDATE ${table} SET binding_state = ?, binding_state_at = ? WHERE task_id = ? AND ${key} = ?`)
  const setFs = update('task_fs_resources', 'resource_id')
  const setLink = update('task_links', 'id')
  const setNote = update('task_files', `kind = 'markdown' AND deleted_at IS NULL AND id`)
  const touchNote = db.prepare('UPDATE task_files SET updated_at = ? WHERE id = ?')
  const selectHeldNote = db.prepare(`
    SELECT 1 FROM task_files
    WHERE task_id = ? AND id = ? AND kind = 'markdown' AND binding_state = 'removing' AND deleted_at IS NULL`)
  const isRemoving = `binding_state = 'removing' AND (?1 IS NULL OR binding_state_at < ?1)`
  const selectRemoving = db.prepare<{ taskId: string; id: string; kind: string; isResource: number }>(`
    SELECT task_id AS taskId, resource_id AS id, fs_resources.kind, 1 AS isResource, 0 AS place, binding_state_at AS at
    FROM task_fs_resources JOIN fs_resources ON fs_resources.id = resource_id WHERE ${isRemoving}
    UNION ALL SELECT task_id, id, 'link', 0, 1, binding_state_at FROM task_links WHERE ${isRemoving}
    UNION ALL SELECT task_id, id, 'note', 0, 2, binding_state_at FROM task_files
    WHERE kind = 'markdown' AND deleted_at IS NULL AND ${isRemoving}
    ORDER BY place, at, id`)

  const stateColumns = (state: BindingState) =>
    state === 'live' ? ([null, null] as const) : ([state, new Date().toISOString()] as const)

  return {
    setFsBindingState: (taskId, resourceId, state) => setFs.run(...stateColumns(state), taskId, resourceId).changes > 0,
    setLinkBindingState: (taskId, bindingId, state) =>
      setLink.run(...stateColumns(state), taskId, bindingId).changes > 0,
    setNoteBindingState: (taskId, noteId, state) =>
      transaction(() => {
        if (setNote.run(...stateColumns(state), taskId, noteId).changes === 0) return false
        touchNote.run(new Date().toISOString(), noteId)
        return true
      }),
    isNoteHeldForRemoval: (taskId, noteId) => selectHeldNote.get(taskId, noteId) !== undefined,
    listRemovingBindings: (before) =>
      selectRemoving.all(before ?? null).map(({ taskId, id, kind, isResource }) => ({
        taskId,
        id: isResource ? taskResourceId(taskId, id) : id,
        kind,
      })),
  }
}
