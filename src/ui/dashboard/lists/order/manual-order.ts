import { orderKeysBetween } from '#common/collections/order-keys.ts'
import { anchorIdOf, type OrderAnchor } from '#common/tasks/organising.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { compareText } from '#common/text/compare-text.ts'

type OrderedTask = Pick<TaskSummary, 'id' | 'manualOrder'>

/**
 * The keys that put tasks next to another one, in the order given; only those that change. Null when the tasks stand there
 * already; undefined when they can't be placed, as beside a task that nobody has put anywhere.
 */
export function manualOrderKeysForMoves(
  tasks: readonly OrderedTask[],
  taskIds: readonly string[],
  anchor: OrderAnchor,
): Map<string, string> | null | undefined {
  const anchorId = anchorIdOf(anchor)
  const keys = new Map(tasks.map(({ id, manualOrder }) => [id, manualOrder]))
  const anchorKey = keys.get(anchorId)
  const isPlaceable = taskIds.length > 0 && !taskIds.includes(anchorId) && taskIds.every((id) => keys.has(id))
  if (!isPlaceable || anchorKey === undefined) return undefined

  const others = tasks
    .flatMap(({ id, manualOrder }) => (manualOrder === undefined || taskIds.includes(id) ? [] : [manualOrder]))
    .toSorted(compareText)
  const isAfter = 'after' in anchor
  const low = isAfter ? anchorKey : others.findLast((key) => key < anchorKey)
  const high = isAfter ? others.find((key) => key > anchorKey) : anchorKey
  const present = taskIds.map((id) => keys.get(id))
  if (isBetween(present, low, high)) return null
  const wanted = orderKeysBetween(low, high, taskIds.length)
  return new Map(taskIds.map((id, index) => [id, wanted[index]!] as const).filter(([id, key]) => keys.get(id) !== key))
}

/** Whether the keys rise from one bound to the other. */
function isBetween(keys: readonly (string | undefined)[], low = '', high?: string): boolean {
  let below = low
  for (const key of keys) {
    if (key === undefined || key <= below) return false
    below = key
  }
  return high === undefined || below < high
}
