import { mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { DatabaseSync, type SQLInputValue } from 'node:sqlite'

/** Tables with their rows. The first row names the columns. */
export type StoreTables = Readonly<Record<string, readonly Record<string, SQLInputValue>[]>>

/** The database of another agent tool, in the layout that a test needs. */
export function writeStore(path: string, tables: StoreTables): string {
  mkdirSync(dirname(path), { recursive: true })
  const db = new DatabaseSync(path)
  db.exec('BEGIN')
  for (const [table, rows] of Object.entries(tables)) {
    const columns = Object.keys(rows[0]!)
    db.exec(`CREATE TABLE ${table} (${columns.map((column) => `"${column}"`).join(', ')})`)
    const insert = db.prepare(`INSERT INTO ${table} VALUES (${columns.map(() => '?').join(', ')})`)
    for (const row of rows) insert.run(...columns.map((column) => row[column] ?? null))
  }
  db.exec('COMMIT')
  db.close()
  return path
}
