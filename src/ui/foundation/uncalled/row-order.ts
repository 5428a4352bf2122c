export type RowOrder = ReadonlyMap<string, number>

/** Puts new rows at the end. Answers the same map when none is new. */
export function rememberRowOrder(order: RowOrder, rows: readonly { key: string }[]): RowOrder {
  if (rows.every(({ key }) => order.has(key))) return order
  const next = new Map(order)
  for (const { key } of rows) if (!next.has(key)) next.set(key, next.size)
  return next
}

export function sortByRememberedOrder<Row extends { key: string }>(rows: readonly Row[], order: RowOrder): Row[] {
  const positionOf = ({ key }: Row) => order.get(key) ?? Number.MAX_SAFE_INTEGER
  return rows.toSorted((one, other) => positionOf(one) - positionOf(other))
}
