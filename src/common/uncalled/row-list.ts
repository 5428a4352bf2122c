interface Row {
  id: string
}

/** One change to an ordered list, as it is announced to whoever keeps a copy. */
export type RowListChange<R extends Row> =
  /** `after` places a new row: null puts it first, the id of a row that is not in the list puts it last. */
  | { kind: 'upsert'; row: R; after: string | null }
  | { kind: 'remove'; id: string }
  /** Takes back a removal. */
  | { kind: 'restore'; row: R; index: number }
  /** Rows that `ids` does not name follow in their old order. */
  | { kind: 'reorder'; ids: readonly string[] }

export function applyRowListChange<R extends Row>(rows: readonly R[], change: RowListChange<R>): R[] {
  switch (change.kind) {
    case 'upsert': {
      const { row, after } = change
      if (holds(rows, row.id)) return rows.map((old) => (old.id === row.id ? row : old))
      const before = after === null ? -1 : rows.findIndex(({ id }) => id === after)
      return rows.toSpliced(after !== null && before === -1 ? rows.length : before + 1, 0, row)
    }
    case 'remove':
      return rows.filter(({ id }) => id !== change.id)
    case 'restore':
      return holds(rows, change.row.id) ? [...rows] : rows.toSpliced(change.index, 0, change.row)
    case 'reorder': {
      const named = new Set(change.ids)
      const byId = new Map(rows.map((row) => [row.id, row]))
      return [...[...named].flatMap((id) => byId.get(id) ?? []), ...rows.filter(({ id }) => !named.has(id))]
    }
  }
}

const holds = (rows: readonly Row[], id: string) => rows.some((row) => row.id === id)
