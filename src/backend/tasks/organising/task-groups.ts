/*
 * Manages the groups that tasks can be put into. Names, colours and ids are checked before the
 * database is changed, and a refused request throws. After a change to the groups themselves,
 * `announce` reads the list afresh, sends it to listeners and tracks the action.
 */
import { CodedError } from '#common/server/coded-error.ts'
import { anchorIdOf, taskGroupColors, type OrderAnchor, type TaskGroup } from '#common/tasks/organising.ts'
import { requireTasks, TaskRequestRefusal } from '../service/task-errors.ts'
import type { TaskParts } from '../service/task-parts.ts'

export const maxGroupNameLength = 100

export interface TaskGroups {
  listTaskGroups: () => TaskGroup[]
  createTaskGroup: (input: { name: string; color?: string | null; taskIds?: string[] }) => TaskGroup
  updateTaskGroup: (id: string, patch: Partial<Omit<TaskGroup, 'id'>>) => TaskGroup
  /** Deletes a group. Its tasks stay. */
  deleteTaskGroup: (id: string) => void
  /** Puts tasks into a group. Null takes them out of theirs. */
  setTaskGroup: (taskIds: string[], groupId: string | null) => void
  reorderTaskGroup: (groupId: string, anchor: OrderAnchor) => void
}

export function createTaskGroups({ db, events, track }: Pick<TaskParts, 'db' | 'events' | 'track'>): TaskGroups {
  function announce(action: string): void {
    const groups = db.listTaskGroups()
    events.emit('task-groups-changed', groups)
    track?.('taskGroupsChanged', { action, groupCount: groups.length })
  }

  // Throws for an unknown id, so that the code after it can rely on the group.
  function requireGroup(id: string): void {
    if (db.listTaskGroups().some((group) => group.id === id)) return
    throw new CodedError('task_group_not_found', `Task group not found: ${id}`, { kind: 'not-found' })
  }

  function checkName(given: string): string {
    const name = given.trim()
    // The length counts after trimming, so 100 letters with spaces around them pass, and the
    // trimmed name is what gets stored.
    if (name !== '' && name.length <= maxGroupNameLength) return name
    throw new TaskRequestRefusal(`A group needs a name of at most ${maxGroupNameLength} characters.`)
  }

  function checkColor(color: string | null | undefined): void {
    // Null, undefined and an empty text all pass as no colour.
    if (!color || taskGroupColors.some((known) => known === color)) return
    throw new TaskRequestRefusal(`A group's colour is one of ${taskGroupColors.join(', ')}.`)
  }

  return {
    listTaskGroups: () => db.listTaskGroups(),
    createTaskGroup({ name, color, taskIds = [] }) {
      requireTasks(db, taskIds)
      checkColor(color)
      // `checkName` runs while the argument is built, so a bad name still stops the write.
      const group = db.createTaskGroup({ name: checkName(name), color, taskIds })
      announce('create')
      return group
    },
    updateTaskGroup(id, { name, ...patch }) {
      requireGroup(id)
      checkColor(patch.color)
      // The name is added only when given, so a patch of the colour alone carries no `name` key.
      // The `!` relies on `requireGroup` above.
      const group = db.updateTaskGroup(id, { ...patch, ...(name !== undefined && { name: checkName(name) }) })!
      announce('update')
      return group
    },
    deleteTaskGroup(id) {
      if (db.deleteTaskGroup(id)) announce('delete')
    },
    setTaskGroup(taskIds, groupId) {
      // Null means leaving a group, so there is none to look up.
      if (groupId !== null) requireGroup(groupId)
      requireTasks(db, taskIds)
      db.setTaskGroup(taskIds, groupId)
      // Tracks the number of tasks moved, and sends no `task-groups-changed` event.
      track?.('taskGroupsChanged', { action: groupId === null ? 'leave' : 'join', taskCount: taskIds.length })
    },
    reorderTaskGroup(groupId, anchor) {
      // Both the moved group and the one it is placed beside must exist.
      for (const id of [groupId, anchorIdOf(anchor)]) requireGroup(id)
      if (db.reorderTaskGroup(groupId, anchor)) announce('reorder')
    },
  }
}
