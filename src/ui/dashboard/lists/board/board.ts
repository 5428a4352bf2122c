import type { DashboardSection } from '#ui/dashboard/model/grouping/sections.ts'

export interface BoardLane<Row> {
  outer: DashboardSection<Row>
  /** The cells by the keys of their columns. */
  cells: ReadonlyMap<string, DashboardSection<Row>>
}

export interface BoardColumn<Row> {
  bucketKey: string
  /** Any of its cells, which tells what the column is called. */
  sample: DashboardSection<Row>
}

export interface BoardLayout<Row> {
  lanes: readonly BoardLane<Row>[]
  columns: readonly BoardColumn<Row>[]
}

/** Groups one below the other, with the same columns: the columns stand in the order in which the lanes bring them. */
export function boardFromRows<Row>(sections: readonly DashboardSection<Row>[]): BoardLayout<Row> {
  const lanes = new Map<string, { outer: DashboardSection<Row>; cells: Map<string, DashboardSection<Row>> }>()
  for (const section of sections) {
    const { key, outer, within } = section
    if (outer) lanes.set(key, { outer: section, cells: new Map() })
    else if (within) lanes.get(within.outerKey)?.cells.set(within.bucketKey, section)
  }
  const columns = new Map<string, BoardColumn<Row>>()
  for (const { cells } of lanes.values()) {
    for (const [bucketKey, sample] of cells) {
      if (!columns.has(bucketKey)) columns.set(bucketKey, { bucketKey, sample })
    }
  }
  return { lanes: [...lanes.values()], columns: [...columns.values()] }
}
