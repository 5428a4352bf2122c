/*
 * Turns rows of one table into ordered lists by a sortable key held in a column. The outer call
 * prepares the statements once; the function it returns binds them to one list, and `keysAtEnd`
 * reads such a list to get keys that follow its last entry.
 */
import type { SqliteConnection, SqliteValue } from '../sqlite.ts'
import { orderKeysBetween, type OrderedList } from '#common/collections/order-keys.ts'

export interface OrderedRows {
  table: string
  idColumn?: string
  keyColumn?: string
  /** The column that names the list of a row, when several lists share the table. */
  listColumn?: string
}

/** Lists that people put in order, whose members are rows of one table. */
export function createOrderedRows(
  db: SqliteConnection,
  { table, idColumn = 'id', keyColumn = 'order_key', listColumn }: OrderedRows,
): (list?: SqliteValue) => OrderedList {
  // A row whose key is NULL belongs to no list, so the reads below pass it over.
  const rows = `FROM ${table} WHERE ${listColumn ? `${listColumn} = :list AND` : ''} ${keyColumn} IS NOT NULL`
  const isCounted = `${idColumn} NOT IN (SELECT value FROM json_each(:skipped))`
  const selectKey = db.prepare<{ key: string }>(`SELECT ${keyColumn} AS key ${rows} AND ${idColumn} = :id`)
  // An aggregate over no rows still yields a row, with a NULL key, which the callers below turn
  // into undefined.
  const selectBelow = db.prepare<{ key: string | null }>(
    `SELECT max(${keyColumn}) AS key ${rows} AND ${keyColumn} < :key AND ${isCounted}`,
  )
  const selectAbove = db.prepare<{ key: string | null }>(
    `SELECT min(${keyColumn}) AS key ${rows} AND ${keyColumn} > :key AND ${isCounted}`,
  )
  const selectAll = db.prepare<{ id: string; key: string }>(
    `SELECT ${idColumn} AS id, ${keyColumn} AS key ${rows} ORDER BY ${keyColumn}, ${idColumn}`,
  )
  // Unlike the reads, this also matches a row whose key is NULL, which is how a row enters the
  // list.
  const setKey = db.prepare(
    `UPDATE ${table} SET ${keyColumn} = :key WHERE ${listColumn ? `${listColumn} = :list AND` : ''} ${idColumn} = :id`,
  )

  return (value) => {
    // The SQL names `:list` when `listColumn` is set, so the value and that column must be given
    // together.
    const list: Record<string, SqliteValue> = value === undefined ? {} : { list: value }
    return {
      keyOf: (id) => selectKey.get({ ...list, id })?.key,
      keyBelow: (key, skipped) =>
        selectBelow.get({ ...list, key, skipped: JSON.stringify([...skipped]) })?.key ?? undefined,
      keyAbove: (key, skipped) =>
        selectAbove.get({ ...list, key, skipped: JSON.stringify([...skipped]) })?.key ?? undefined,
      entries: () => selectAll.all(list),
      setKey: (id, key) => void setKey.run({ ...list, id, key }),
    }
  }
}

/** Keys for new members at the end of a list. */
export function keysAtEnd(list: OrderedList, count: number): string[] {
  // An empty list has no last key, so the new keys then have no lower bound.
  return orderKeysBetween(list.entries().at(-1)?.key, undefined, count)
}
