import type { OrderAnchor } from '#common/tasks/organising.ts'

/** Next to which group one goes that was dragged to another place in the list. */
export function groupReorderAnchor(
  groupIds: readonly string[],
  movedId: string,
  targetIndex: number,
): OrderAnchor | undefined {
  const from = groupIds.indexOf(movedId)
  const isPlace = Number.isInteger(targetIndex) && targetIndex >= 0 && targetIndex < groupIds.length
  if (from < 0 || !isPlace || targetIndex === from) return undefined
  const others = groupIds.filter((id) => id !== movedId)
  if (targetIndex < from) return { before: others[targetIndex]! }
  return { after: others[targetIndex - 1]! }
}
