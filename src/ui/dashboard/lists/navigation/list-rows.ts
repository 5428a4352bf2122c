import type { DashboardSection } from '#ui/dashboard/model/grouping/sections.ts'

/** One line of a grouped list: a group's heading, or what stands below it. */
export type ListRow<Item extends { id: string } = { id: string }> = HeaderRow | ItemRow<Item>

export interface HeaderRow {
  kind: 'header'
  groupKey: string
  /** The group around this one. */
  outerKey?: string
  collapsed: boolean
}

export interface ItemRow<Item> {
  kind: 'item'
  id: string
  item: Item
  groupKey: string
  outerKey?: string
}

/** Stays the same while the row moves through the list. */
export const listRowKey = (row: ListRow): string => (row.kind === 'header' ? `group:${row.groupKey}` : `item:${row.id}`)

export interface ListRowsOptions {
  isCollapsed: (groupKey: string) => boolean
  /** What is shown although its group is folded. */
  openIds: ReadonlySet<string>
  /** False where one group is all there is. */
  hasHeaders: boolean
}

export function listRowsOf<Item extends { id: string }>(
  sections: readonly DashboardSection<Item>[],
  { isCollapsed, openIds, hasHeaders }: ListRowsOptions,
): ListRow<Item>[] {
  return sections.flatMap(({ key: groupKey, items, within }): ListRow<Item>[] => {
    const outer = within && { outerKey: within.outerKey }
    const isHidden = hasHeaders && within !== undefined && isCollapsed(within.outerKey)
    const collapsed = hasHeaders && isCollapsed(groupKey)
    const shown = isHidden || collapsed ? items.filter(({ id }) => openIds.has(id)) : items
    return [
      ...(hasHeaders && !isHidden ? [{ kind: 'header' as const, groupKey, collapsed, ...outer }] : []),
      ...shown.map((item) => ({ kind: 'item' as const, id: item.id, item, groupKey, ...outer })),
    ]
  })
}

/** The heading to which a row belongs; null for one at the top. */
export function ownerHeaderIndex(rows: readonly ListRow[], index: number): number | null {
  const row = rows[index]
  if (!row || (row.kind === 'header' && row.outerKey === undefined)) return null
  for (let above = index - 1; above >= 0; above--) {
    const other = rows[above]!
    if (other.kind === 'header') {
      const isOwn = row.kind === 'item' && other.groupKey === row.groupKey
      if (isOwn || other.groupKey === row.outerKey) return above
    }
    const isSibling =
      row.kind === 'item'
        ? other.groupKey === row.groupKey
        : other.groupKey === row.outerKey || other.outerKey === row.outerKey
    if (!isSibling) return null
  }
  return null
}

export type HeaderArrowAction = { kind: 'toggle'; groupKey: string } | { kind: 'land'; index: number; row: ListRow }

/** What the left (-1) and right (1) keys do on a row, as in a tree. */
export function headerArrowAction(
  rows: readonly ListRow[],
  index: number,
  direction: -1 | 1,
): HeaderArrowAction | null {
  const row = rows[index]
  if (!row) return null
  const isHeader = row.kind === 'header'
  if (isHeader && row.collapsed === direction > 0) return { kind: 'toggle', groupKey: row.groupKey }
  if (direction < 0) {
    const owner = ownerHeaderIndex(rows, index)
    return owner === null ? null : { kind: 'land', index: owner, row: rows[owner]! }
  }
  const next = rows[index + 1]
  if (!isHeader || !next) return null
  const isInside = next.kind === 'item' ? next.groupKey === row.groupKey : next.outerKey === row.groupKey
  return isInside ? { kind: 'land', index: index + 1, row: next } : null
}
