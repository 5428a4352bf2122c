/*
 * Reads session rows from an OpenCode database and checks their shape before anyone relies on
 * them. Looking up one session separates a missing row from an answer that cannot be relied on,
 * while listings leave out rows that don't fit. All queries run through `readStore`, which gives
 * undefined when the database cannot be used.
 */
import { isText, isTextOrNull } from '#common/json/checks.ts'
import { finiteNumberOf, type JsonRecord } from '#common/json/read.ts'
import { readStore, type Store } from './store.ts'

/**
 * Holds just for rows that passed `isSessionRow`, since SQLite may store any kind of value in a
 * column.
 */
export interface SessionRow extends JsonRecord {
  id: string
  directory: string
  title: string | null
  time_updated: number
  time_archived: number | null
  parent_id: string | null
}

/** `unknown`: the store cannot answer reliably. */
export type Lookup<Value> = { status: 'absent' | 'unknown' } | { status: 'found'; value: Value }

/**
 * Has to name each field that `isSessionRow` checks: a column missing here would be undefined in
 * the row, and the check would refuse it.
 */
const rowColumns = ['id', 'directory', 'title', 'time_updated', 'time_archived', 'parent_id']
const unknown = { status: 'unknown' } as const

const isSessionRow = (row: JsonRecord): row is SessionRow =>
  isText(row.id) &&
  isText(row.directory) &&
  isTextOrNull(row.title) &&
  finiteNumberOf(row.time_updated) !== undefined &&
  (row.time_archived === null || typeof row.time_archived === 'number') &&
  isTextOrNull(row.parent_id)

/**
 * A database without a `session` table simply has no such session, but one whose table lacks a
 * wanted column has a layout this code cannot read, hence `unknown`.
 */
function lookUp(path: string, id: string, columns: string[]): Lookup<JsonRecord> {
  const found = readStore(path, (store): Lookup<JsonRecord> => {
    if (!store.has('session')) return { status: 'absent' }
    if (!store.has('session', 'id', ...columns)) return unknown
    // Two rows are asked for to notice a duplicate id: with two it is unclear which is meant, so
    // the answer is `unknown`.
    const [value, second] = store.all(`SELECT ${columns.join()} FROM session WHERE id = ? LIMIT 2`, id)
    return second ? unknown : value ? { status: 'found', value } : { status: 'absent' }
  })
  return found ?? unknown
}

export function lookUpSession(path: string, id: string): Lookup<SessionRow> {
  const found = lookUp(path, id, rowColumns)
  if (found.status !== 'found') return found
  return isSessionRow(found.value) ? { status: 'found', value: found.value } : unknown
}

/** What a session has cost, in US dollars. */
export function lookUpCost(path: string, id: string): Lookup<number> {
  const found = lookUp(path, id, ['cost'])
  if (found.status !== 'found') return found
  // A cost that is no finite number becomes -1, and so fails the same test as a negative one. Zero
  // is a valid cost.
  const cost = finiteNumberOf(found.value.cost) ?? -1
  return cost >= 0 ? { status: 'found', value: cost } : unknown
}

/**
 * SQL that tells whether a session was ever prompted: OpenCode stores it before that. Versions differ in the table that
 * holds the prompts.
 */
function wasPrompted(store: Store): string {
  const tests = [
    store.has('session_message', 'session_id', 'type') &&
      `EXISTS (SELECT 1 FROM session_message WHERE session_id = session.id AND type = 'user')`,
    store.has('message', 'session_id') && `EXISTS (SELECT 1 FROM message WHERE session_id = session.id)`,
  ]
  // With neither table there is nothing to test, and `1` lets each session pass.
  return tests.filter(Boolean).join(' OR ') || '1'
}

/** Conversations that somebody began and didn't archive, newest first. */
function listRootSessions(path: string, condition: string, values: (string | number)[], limit = -1): SessionRow[] {
  const rows = readStore(path, (store) => {
    if (!store.has('session', ...rowColumns)) return []
    // The condition stands between ANDs and must not hold a bare OR. The upper bound keeps out
    // times beyond what a number holds exactly: by default `node:sqlite` throws on such an
    // integer, and one row would cost the whole list.
    const sql = `SELECT ${rowColumns.join()} FROM session
      WHERE parent_id IS NULL AND time_archived IS NULL AND ${condition} AND time_updated < ${Number.MAX_SAFE_INTEGER}
        AND (${wasPrompted(store)})
      ORDER BY time_updated DESC LIMIT ?`
    // The limit is the last placeholder, so it follows the values of the condition. SQLite takes
    // -1 as no limit.
    return store.all(sql, ...values, limit)
  })
  // Rows are checked after the limit was applied, so fewer than `limit` may come back. A failed
  // read gives an empty list.
  return rows?.filter(isSessionRow) ?? []
}

export const listRecentSessions = (path: string, sinceMs: number, limit: number) =>
  listRootSessions(path, 'time_updated >= ?', [sinceMs], limit)

export function listFolderSessions(path: string, forms: readonly string[]): SessionRow[] {
  // On Windows it stores folders with either kind of slash.
  const folders =
    process.platform === 'win32' ? forms.flatMap((form) => [form, form.replaceAll('\\', '/')]) : [...forms]
  return listRootSessions(path, `directory IN (${folders.map(() => '?').join()})`, folders)
}
