import type { DashboardSection } from '../model/grouping/sections.ts'
import type { DashboardTaskRow } from '../model/task-rows.ts'

type Section = DashboardSection<DashboardTaskRow>

/** By section key, the tasks that a section's actions mean. A lane means those of its cells. */
export interface GroupMembership {
  idsByGroup: ReadonlyMap<string, readonly string[]>
  openIdsByGroup: ReadonlyMap<string, readonly string[]>
  archivedByGroup: ReadonlyMap<string, ReadonlySet<string>>
}

const isArchived = ({ task }: DashboardTaskRow) => task.status === 'archived'

export function groupMembership(sections: readonly Section[]): GroupMembership {
  const cells = Map.groupBy(
    sections.filter(({ within }) => within),
    ({ within }) => within!.outerKey,
  )
  const idsByGroup = new Map<string, readonly string[]>()
  const openIdsByGroup = new Map<string, readonly string[]>()
  const archivedByGroup = new Map<string, ReadonlySet<string>>()
  for (const { key, items, outer } of sections) {
    const ofCells = outer ? [] : (cells.get(key) ?? []).flatMap((cell) => cell.items)
    const own = outer ? outer.members : items
    const members = [...new Map([...own, ...ofCells].map((row) => [row.id, row])).values()]
    const listed = members.filter(({ pendingLaunch }) => !pendingLaunch)
    idsByGroup.set(
      key,
      listed.map(({ id }) => id),
    )
    archivedByGroup.set(key, new Set(listed.filter(isArchived).map(({ id }) => id)))
    openIdsByGroup.set(
      key,
      own.filter((row) => !row.pendingLaunch && !isArchived(row)).map(({ id }) => id),
    )
  }
  return { idsByGroup, openIdsByGroup, archivedByGroup }
}

export type TaskLayout =
  | { kind: 'lanes'; isColumnFolded: (bucketKey: string) => boolean }
  | { kind: 'list' | 'columns'; openIds: ReadonlySet<string>; isColumnFolded: (bucketKey: string) => boolean }

/** All tasks that can be seen, in their order on screen. */
export function visibleTaskItems(
  sections: readonly Section[],
  hidesFolded: boolean,
  isFolded: (key: string) => boolean,
  layout: TaskLayout,
): DashboardTaskRow[] {
  return sections.flatMap(({ key, items, within }) => {
    if (layout.kind === 'lanes' && within) {
      return isFolded(within.outerKey) || layout.isColumnFolded(within.bucketKey) ? [] : items
    }
    const isAway = hidesFolded && (isFolded(key) || (within !== undefined && isFolded(within.outerKey)))
    if (!isAway) return items
    const keepsOpen = layout.kind === 'list' || (layout.kind === 'columns' && !layout.isColumnFolded(key))
    return keepsOpen ? items.filter(({ id }) => layout.openIds.has(id)) : []
  })
}

/** Buckets whose tasks somebody still works on, or has to look at. */
const busyBuckets: ReadonlySet<string> = new Set(['needs-attention', 'unread', 'running', 'important', 'not-started'])

/** Which tasks a clean-up picks by itself, also where their section is folded. */
export function quietTaskIds(sections: readonly Section[], taskIds: readonly string[]): string[] {
  const rows = sections.flatMap(({ items, outer }) => [...items, ...(outer?.members ?? [])])
  const busy = new Set(rows.flatMap(({ id, bucket }) => (busyBuckets.has(bucket) ? [id] : [])))
  return taskIds.filter((id) => !busy.has(id))
}
