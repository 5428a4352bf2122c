/** Rows that stand together in a list, or as a column or cell of a board. */
export interface DashboardSection<Row> {
  key: string
  /** Given where the key alone doesn't tell it. */
  label?: string
  /** A milestone's title and where it belongs. */
  labelParts?: readonly string[]
  items: readonly Row[]
  /** A cell of an outer group. */
  within?: { outerKey: string; bucketKey: string }
  /** The heading of an outer group, with the rows of all its cells. */
  outer?: { members: readonly Row[] }
}

export const noGroupKey = '__no-group__'

/** Can be taken apart again: ids hold no line breaks. */
export const cellKey = (outerKey: string, bucketKey: string): string => `${outerKey}\n${bucketKey}`

export function readCellKey(key: string): { outerKey: string; bucketKey: string } | undefined {
  const [outerKey, bucketKey] = key.split('\n')
  return outerKey !== undefined && bucketKey !== undefined ? { outerKey, bucketKey } : undefined
}

/** One section for each key, in the order of `order`, and after those by their keys. */
export function sectionsByKey<Row>(
  rows: readonly Row[],
  keysOf: (row: Row) => readonly string[],
  { order = [], keepEmpty = [] }: { order?: readonly string[]; keepEmpty?: readonly string[] } = {},
): DashboardSection<Row>[] {
  const byKey = new Map<string, Row[]>(keepEmpty.map((key) => [key, []]))
  for (const row of rows) {
    for (const key of keysOf(row)) byKey.getOrInsertComputed(key, () => []).push(row)
  }
  const rank = (key: string) => {
    const index = order.indexOf(key)
    return index < 0 ? order.length : index
  }
  return [...byKey]
    .toSorted(([one], [other]) => rank(one) - rank(other) || one.localeCompare(other))
    .map(([key, items]) => ({ key, items }))
}

/** Answers the list of before while the same items stand in it: for another one, thousands of tasks are drawn anew. */
export function createListKeeper<Item>() {
  let last: readonly Item[] = []
  return (items: readonly Item[]): readonly Item[] => {
    const isSame = items.length === last.length && items.every((item, index) => item === last[index])
    if (!isSame) last = items
    return last
  }
}
