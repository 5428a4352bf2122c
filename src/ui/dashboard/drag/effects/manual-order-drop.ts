import { anchorIdOf, type OrderAnchor, type TaskOrderKeys } from '#common/tasks/organising.ts'
import type { DashboardSection } from '#ui/dashboard/model/grouping/sections.ts'
import { taskRowComparator, type TaskSortMode } from '#ui/tasks/rows/task-order.ts'
import type { DashboardTaskRow } from '#ui/tasks/rows/task-rows.ts'
import type { TaskReorder } from '#ui/dashboard/lists/order/view-task-order.ts'

export interface ManualOrderContext {
  /** All tasks, shown or not. */
  rows: readonly DashboardTaskRow[]
  sections: readonly DashboardSection<DashboardTaskRow>[]
  sort: TaskSortMode
  keys: TaskOrderKeys
}

export interface ManualOrderDrop extends TaskReorder {
  /** Among the cards of its section, counted from 1. */
  position: number
  count: number
}

/** The order in which all tasks stand now. What a search has filtered out keeps its place between the others. */
const presentOrder = ({ keys, rows, sort }: ManualOrderContext): string[] =>
  rows
    .filter(({ task, pendingLaunch }) => task.status !== 'archived' && !pendingLaunch)
    .toSorted(taskRowComparator(sort, keys))
    .map(({ id }) => id)

const isInOrder = (ids: readonly string[], keys: TaskOrderKeys) => {
  const placed = ids.flatMap((id) => keys[id] ?? [])
  return placed.every((key, index) => index === 0 || placed[index - 1]! < key)
}

/** What a move to a place in a section asks of the tab's order; null where there is no such place. */
export function placeManualOrderDrop(
  context: ManualOrderContext,
  taskIds: readonly string[],
  sectionKey: string,
  anchor: OrderAnchor,
): ManualOrderDrop | null {
  const { keys, sections, sort } = context
  const section = sections.find(({ key }) => key === sectionKey)
  const listed = section?.items.flatMap(({ id, pendingLaunch }) => (pendingLaunch || taskIds.includes(id) ? [] : [id]))
  const index = listed?.indexOf(anchorIdOf(anchor)) ?? -1
  if (!listed || index < 0 || taskIds.length === 0) return null
  const isUnplaced = [...taskIds, anchorIdOf(anchor)].some((id) => keys[id] === undefined)
  const order = sort !== 'manual' || isUnplaced ? presentOrder(context) : null
  // Archived tasks have no place in it, and may be moved all the same.
  const adopt = order && [...new Set([...order, ...listed, ...taskIds])]
  return {
    taskIds,
    anchor,
    adopt,
    position: index + ('after' in anchor ? 2 : 1),
    count: listed.length + taskIds.length,
    replaces: sort !== 'manual' && adopt !== null && !isInOrder(adopt, keys),
  }
}

/** Beside which card one goes that a person moves within its section by the menu. */
export function anchorForStep(
  items: readonly DashboardTaskRow[],
  taskId: string,
  step: 'up' | 'down' | 'top',
): OrderAnchor | null {
  const ids = items.filter(({ pendingLaunch }) => !pendingLaunch).map(({ id }) => id)
  const index = ids.indexOf(taskId)
  const other = index < 0 ? undefined : ids[{ up: index - 1, down: index + 1, top: 0 }[step]]
  if (other === undefined || other === taskId) return null
  return step === 'down' ? { after: other } : { before: other }
}
