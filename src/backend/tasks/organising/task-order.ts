/*
 * Validates a request to move tasks within a dashboard view, has the database carry it out and
 * announces the keys that changed. Both reorder methods go through one move function, which
 * differs for them only in the part that an error names. The view, the ids and the anchor are
 * checked before the tasks are looked up, and nothing is written until all checks have passed.
 */
import { isRecord } from '#common/json/read.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { anchorIdOf, type OrderAnchor } from '#common/tasks/organising.ts'
import { requireTasks } from '../service/task-errors.ts'
import type { TaskParts } from '../service/task-parts.ts'

export class TaskOrderInputInvalidError extends CodedError {
  override name = 'TaskOrderInputInvalidError'

  constructor(part: 'view id' | 'task id' | 'task ids' | 'anchor' | 'adopted order') {
    super('task_order_input_invalid', `The ${part} of the move is not valid.`, { kind: 'invalid', data: { part } })
  }
}

const isId = (value: unknown): value is string => typeof value === 'string' && value !== ''
/**
 * Refuses an empty list and one with duplicates: for `['a', 'a']` the set has size 1 and the list
 * length 2.
 */
const isIdList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.length > 0 && value.every(isId) && new Set(value).size === value.length
export const isAnchor = (value: unknown): value is OrderAnchor =>
  isRecord(value) && Object.keys(value).length === 1 && isId(value.before ?? value.after)

/** Manages the order in which a person has put the tasks of each view. It checks its input. */
export function createTaskOrder({ db, events }: Pick<TaskParts, 'db' | 'events'>) {
  /** Moves a task. `adopt` is the whole order that the page showed, and `replaces` the one that the view has. */
  function move(
    viewId: string,
    taskIds: unknown,
    part: 'task id' | 'task ids',
    anchor: unknown,
    adopt: unknown,
    replaces: unknown,
  ): void {
    if (!db.listDashboardViews().some(({ id }) => id === viewId)) throw new TaskOrderInputInvalidError('view id')
    if (!isIdList(taskIds)) throw new TaskOrderInputInvalidError(part)
    // A task can't be placed beside itself, so the anchor must not be among the moved tasks.
    if (!isAnchor(anchor) || taskIds.includes(anchorIdOf(anchor))) throw new TaskOrderInputInvalidError('anchor')
    const named = [...taskIds, anchorIdOf(anchor)]
    requireTasks(db, named)
    if (adopt != null) {
      // The adopted order must contain each moved task and the anchor. Moving `a` before `c` with
      // `['a', 'b']` is refused, because `c` is not in it.
      if (!isIdList(adopt) || !new Set(named).isSubsetOf(new Set(adopt))) {
        throw new TaskOrderInputInvalidError('adopted order')
      }
      requireTasks(db, adopt)
    }
    const keys = adopt
      ? db.adoptViewOrderAndMoveMany(viewId, taskIds, anchor, adopt as string[], replaces === true)
      : db.moveTasksInViewOrder(viewId, taskIds, anchor)
    // Without changed keys there is no event.
    if (Object.keys(keys).length > 0) events.emit('dashboard-view-task-order-changed', { viewId, keys })
  }

  return {
    listDashboardViewTaskOrders: () =>
      Object.entries(db.listViewTaskOrders()).map(([viewId, keys]) => ({ viewId, keys })),
    reorderDashboardViewTask: (
      viewId: string,
      taskId: string,
      anchor: OrderAnchor,
      adopt?: string[] | null,
      replaces?: boolean,
    ) => move(viewId, [taskId], 'task id', anchor, adopt, replaces),
    reorderDashboardViewTasks: (
      viewId: string,
      taskIds: string[],
      anchor: OrderAnchor,
      adopt?: string[] | null,
      replaces?: boolean,
    ) => move(viewId, taskIds, 'task ids', anchor, adopt, replaces),
  }
}
