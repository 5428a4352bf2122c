/*
 * Works out which tasks a group's actions apply to, which ones are on screen, and which a clean-up
 * offers, from one flat list of sections. That list may hold lanes: a lane's heading is a section
 * with `outer`, and its cells are sections whose `within.outerKey` names it. The functions only
 * read the sections and the folds they are handed, and none relies on another having run.
 */
import type { DashboardSection } from '../model/grouping/sections.ts'
import type { DashboardTaskRow } from '#ui/tasks/rows/task-rows.ts'
import { columnFoldKey } from './board/column-folds.ts'

type Section = DashboardSection<DashboardTaskRow>

/** The tasks that a section's actions mean, by section key. A lane means those of its cells. */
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
    // Keyed by id, so a task that stands in two places counts once, where it came first: own a, b
    // and cells b, c give a, b, c.
    const members = [...new Map([...own, ...ofCells].map((row) => [row.id, row])).values()]
    // A row with a pending launch gets into none of the three results.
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
    // In lanes a cell vanishes when its lane or its column is folded, whatever `hidesFolded` says,
    // and its open tasks go with it.
    if (layout.kind === 'lanes' && within) {
      return isFolded(within.outerKey) || layout.isColumnFolded(within.bucketKey) ? [] : items
    }
    const isAway = hidesFolded && (isFolded(key) || (within !== undefined && isFolded(within.outerKey)))
    if (!isAway) return items
    // A folded group in a list still shows its open tasks. One in columns does so unless the
    // column itself is folded, and in lanes nothing is left of it.
    const keepsOpen = layout.kind === 'list' || (layout.kind === 'columns' && !layout.isColumnFolded(key))
    return keepsOpen ? items.filter(({ id }) => layout.openIds.has(id)) : []
  })
}

/** Buckets whose tasks somebody still works on, or has to look at. */
const busyBuckets: ReadonlySet<string> = new Set(['needs-attention', 'unread', 'running', 'important', 'not-started'])

export interface CleanupPlan {
  /** All that can be picked. */
  candidates: string[]
  /** The candidates that nobody works on. */
  picked: string[]
  /** The folded headings above them: nobody archives what they don't see. */
  unfolds: string[]
}

export function planCleanup(
  sections: readonly Section[],
  sectionKey: string,
  { isBoard, isCollapsed }: { isBoard: boolean; isCollapsed: (key: string) => boolean },
): CleanupPlan {
  // The key of a lane brings its heading and its cells along.
  const own = sections.filter(({ key, within }) => key === sectionKey || within?.outerKey === sectionKey)
  const isColumn = (section: Section) => isBoard && !section.outer
  // A folded column belongs to all lanes, and stays folded.
  const shown = own.filter(
    (section) => !isColumn(section) || !isCollapsed(columnFoldKey(section.within?.bucketKey ?? section.key)),
  )
  const rows = shown.flatMap(({ items }) => items).filter(({ pendingLaunch }) => !pendingLaunch)
  const open = rows.filter((row) => !isArchived(row))
  // Archived tasks are candidates only where nothing open is left: 3 open and 2 archived give the
  // 3, while 2 archived alone give those 2.
  const candidates = open.length > 0 ? open : rows
  return {
    candidates: candidates.map(({ id }) => id),
    picked: candidates.filter(({ bucket }) => !busyBuckets.has(bucket)).map(({ id }) => id),
    unfolds: own.filter((section) => !isColumn(section) && isCollapsed(section.key)).map(({ key }) => key),
  }
}
