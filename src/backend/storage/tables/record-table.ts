import { parseJson, recordOf } from '#common/json/read.ts'
import type { SqliteParameters, SqliteStatement, SqliteValue } from '../sqlite.ts'
import type { TableContext } from '../table-context.ts'

/** How one member of a record is stored in its column. NULL stands for a member without a value. */
export interface Column<T> {
  /** Reads a stored value; undefined for one that makes no sense. */
  read: (stored: Exclude<SqliteValue, null>) => T | undefined
  write: (value: NonNullable<T>) => SqliteValue
  /**
   * The member's value when the column is NULL or makes no sense. Without this function the member is then left out.
   */
  absent?: () => T
}

export const text: Column<string> = {
  read: (stored) => (typeof stored === 'string' ? stored : undefined),
  write: (value) => value,
}

export const number: Column<number> = {
  read: (stored) => (typeof stored === 'number' ? stored : undefined),
  write: (value) => value,
}

export const flag: Column<boolean> = {
  read: (stored) => stored === 1,
  write: (value) => (value ? 1 : 0),
}

export function oneOf<T extends string>(...values: readonly T[]): Column<T> {
  return { read: (stored) => values.find((value) => value === stored), write: (value) => value }
}

/** A column that holds JSON. `read` answers undefined for a value that it refuses. */
export function json<T>(read: (value: unknown) => T | undefined): Column<T> {
  return {
    read: (stored) => (typeof stored === 'string' ? read(parseJson(stored)) : undefined),
    write: (value) => JSON.stringify(value),
  }
}

export const textList: Column<string[]> = {
  ...json((value) => (Array.isArray(value) ? value.filter((item) => typeof item === 'string') : undefined)),
  absent: () => [],
}

export const jsonRecord = json(recordOf)

export function nullable<T>(column: Column<T>): Column<T | null> {
  return { ...(column as Column<T | null>), absent: () => null }
}

export function orElse<T>(column: Column<T>, absent: () => T): Column<T> {
  return { ...column, absent }
}

export type Columns<R> = { [Member in keyof R]-?: Column<Exclude<R[Member], undefined>> }

/** Members to write. Null clears a member that may be absent; a member that is left out keeps its stored value. */
export type Changes<R> = { [Member in keyof R]?: undefined extends R[Member] ? R[Member] | null : R[Member] }

export interface RecordQuery<R> {
  get(...parameters: SqliteParameters): R | undefined
  all(...parameters: SqliteParameters): R[]
}

/** Reads and writes whole records of one table. The column for `lastActiveAt` is `last_active_at`, and so on. */
export interface RecordTable<R> {
  /** Prepares a query for records. `rest` is the SQL after the table's name. */
  select(rest?: string): RecordQuery<R>
  /** Inserts a record. False, without any change, when the key is taken. */
  insert(record: Changes<R>): boolean
  /** Inserts a record, or writes its members over those of the record with the same key. */
  save(record: Changes<R>): void
  /** Changes a record, which `key` names by its members. False when there is no such record. */
  update(key: Changes<R>, changes: Changes<R>): boolean
}

export function createRecordTable<R extends object>(
  { db, warn }: Pick<TableContext, 'db' | 'warn'>,
  table: string,
  columns: Columns<R>,
  keyMembers: (keyof R & string)[],
): RecordTable<R> {
  const fields = (Object.entries(columns) as [string, Column<unknown>][]).map(([member, column], index) => ({
    index,
    member,
    name: columnName(member),
    column,
  }))
  const columnNames = fields.map(({ name }) => name).join(', ')
  const keyNames = keyMembers.map(columnName)
  const statements = new Map<string, SqliteStatement>()
  const complained = new Set<string>()

  function prepared(sql: string): SqliteStatement {
    const statement = statements.get(sql) ?? db.prepare(sql)
    statements.set(sql, statement)
    return statement
  }

  function read(row: SqliteValue[]): R {
    const record: Record<string, unknown> = {}
    for (const { member, name, column, index } of fields) {
      const stored = row[index] ?? null
      let value = stored === null ? undefined : column.read(stored)
      if (value === undefined) {
        if (stored !== null) complain(name)
        value = column.absent?.()
      }
      if (value !== undefined) record[member] = value
    }
    return record as R
  }

  /** Warns about a value that makes no sense, once for each column, since records are read again and again. */
  function complain(name: string) {
    if (complained.has(name)) return
    complained.add(name)
    warn(`A stored value in ${table}.${name} cannot be read and is passed over`)
  }

  function toRow(record: Changes<R>): Record<string, SqliteValue> {
    const row: Record<string, SqliteValue> = {}
    for (const { member, name, column } of fields) {
      const value = (record as Record<string, unknown>)[member]
      if (value !== undefined) row[name] = value === null ? null : column.write(value)
    }
    return row
  }

  function insertSql(row: Record<string, SqliteValue>): string {
    const names = Object.keys(row)
    return `INSERT INTO ${table} (${names.join(', ')}) VALUES (${names.map((name) => `:${name}`).join(', ')})`
  }

  return {
    select(rest = '') {
      const statement = db.prepare<SqliteValue[]>(`SELECT ${columnNames} FROM ${table} ${rest}`)
      statement.setReturnArrays(true)
      return {
        get(...parameters) {
          const row = statement.get(...parameters)
          return row && read(row)
        },
        all: (...parameters) => statement.all(...parameters).map(read),
      }
    },
    insert(record) {
      const row = toRow(record)
      return prepared(`${insertSql(row)} ON CONFLICT DO NOTHING`).run(row).changes > 0
    },
    save(record) {
      const row = toRow(record)
      const assignments = Object.keys(row)
        .filter((name) => !keyNames.includes(name))
        .map((name) => `${name} = excluded.${name}`)
      const change = assignments.length > 0 ? `UPDATE SET ${assignments.join(', ')}` : 'NOTHING'
      prepared(`${insertSql(row)} ON CONFLICT (${keyNames.join(', ')}) DO ${change}`).run(row)
    },
    update(key, changes) {
      const row = toRow(changes)
      const keyRow = toRow(key)
      const assignments = Object.keys(row).map((name) => `${name} = :${name}`)
      const conditions = Object.keys(keyRow).map((name) => `${name} IS :key_${name}`)
      const keyValues = Object.fromEntries(Object.entries(keyRow).map(([name, value]) => [`key_${name}`, value]))
      if (assignments.length === 0) return false
      const sql = `UPDATE ${table} SET ${assignments.join(', ')} WHERE ${conditions.join(' AND ')}`
      return prepared(sql).run({ ...row, ...keyValues }).changes > 0
    },
  }
}

function columnName(member: string): string {
  return member.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)
}
