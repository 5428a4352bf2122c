import type { TaskGroup } from '#common/tasks/organising.ts'
import { randomUUID } from 'node:crypto'
import type { TableContext } from '../table-context.ts'
import type { OrderAnchor } from '#common/tasks/organising.ts'
import { moveNextTo } from '#common/collections/order-keys.ts'
import { createOrderedRows, keysAtEnd } from './ordered-rows.ts'
import { createRecordTable, flag, nullable, text, type Changes } from './record-table.ts'

export interface TaskGroupStore {
  /** The groups in the person's order. */
  listTaskGroups(): TaskGroup[]
  createTaskGroup(input: { name: string; color?: string | null; taskIds?: string[] }): TaskGroup
  updateTaskGroup(id: string, patch: Partial<Omit<TaskGroup, 'id'>>): TaskGroup | undefined
  /** Deletes a group. Its tasks stay, without a group. */
  deleteTaskGroup(id: string): boolean
  /** Moves a group. False when it is at that place already. */
  reorderTaskGroup(id: string, anchor: OrderAnchor): boolean
  /** Puts tasks into a group. Null takes them out of theirs. */
  setTaskGroup(taskIds: string[], groupId: string | null): void
}

export function createTaskGroupStore(context: TableContext): TaskGroupStore {
  const { db, transaction } = context
  const groups = createRecordTable<TaskGroup & { orderKey: string; createdAt: string }>(
    context,
    'task_groups',
    { id: text, name: text, color: nullable(text), archived: flag, orderKey: text, createdAt: text },
    ['id'],
  )
  const order = createOrderedRows(db, { table: 'task_groups' })()
  const selectAll = groups.select('ORDER BY order_key, id')
  const selectOne = groups.select('WHERE id = ?')
  const deleteOne = db.prepare('DELETE FROM task_groups WHERE id = ?')
  const setGroup = db.prepare('UPDATE tasks SET group_id = ? WHERE id IN (SELECT value FROM json_each(?))')

  const toGroup = ({ id, name, color, archived }: TaskGroup): TaskGroup => ({ id, name, color, archived })
  const setTaskGroup = (taskIds: string[], groupId: string | null) =>
    void setGroup.run(groupId, JSON.stringify(taskIds))

  return {
    listTaskGroups: () => selectAll.all().map(toGroup),
    createTaskGroup: ({ name, color = null, taskIds = [] }) =>
      transaction(() => {
        const group: TaskGroup = { id: randomUUID(), name, color, archived: false }
        groups.insert({ ...group, orderKey: keysAtEnd(order, 1)[0]!, createdAt: new Date().toISOString() })
        setTaskGroup(taskIds, group.id)
        return group
      }),
    updateTaskGroup(id, { name, color, archived }) {
      const changes: Changes<TaskGroup> = { name, color, archived }
      groups.update({ id }, changes)
      const group = selectOne.get(id)
      return group && toGroup(group)
    },
    deleteTaskGroup: (id) => deleteOne.run(id).changes > 0,
    reorderTaskGroup: (id, anchor) =>
      transaction(() => {
        const keys = moveNextTo(order, [id], anchor)
        for (const [moved, key] of keys) order.setKey(moved, key)
        return keys.size > 0
      }),
    setTaskGroup,
  }
}
