import { parseJson, recordOf } from '#common/json/read.ts'
import { ProviderUnsupportedSortError } from './errors.ts'

export const isPositiveInteger = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) > 0

export function assertPositiveInteger(name: string, value: unknown, method: string): asserts value is number {
  if (!isPositiveInteger(value)) throw new Error(`${method}: ${name} must be a positive integer`)
}

/**
 * After this many known pages in a row a list counts as stalled. Fewer are normal, since lists shift while somebody
 * reads them.
 */
const repeatedPages = 3

/** Makes a test that notices a list whose pages never advance, even when their continuations look new. */
export function createRepetitionTest(): (rows: readonly unknown[]) => boolean {
  const seen = new Set<string>()
  let repeats = 0
  return (rows) => {
    // An empty page says nothing: its rows may have been filtered out.
    if (rows.length === 0) return false
    const page = JSON.stringify([rows.length, identityOf(rows[0]), identityOf(rows.at(-1))])
    repeats = seen.has(page) ? repeats + 1 : 0
    seen.add(page)
    return repeats >= repeatedPages
  }
}

function identityOf(row: unknown): unknown {
  const { url, id } = recordOf(row) ?? {}
  return url || id || JSON.stringify(row)
}

export function clampPageSize(requested: number | undefined, fallback: number, max: number): number {
  return requested !== undefined && requested >= 1 ? Math.min(Math.trunc(requested), max) : fallback
}

/** Makes a cursor for a page number. It also holds the page size, with which the same number means other rows. */
export const encodeRestPageCursor = (page: number, pageSize: number): string => JSON.stringify({ page, pageSize })

export function decodeRestPageCursor(cursor: string | undefined): { page: number; pageSize: number } | undefined {
  const { page, pageSize } = recordOf(parseJson(cursor ?? '')) ?? {}
  return isPositiveInteger(page) && isPositiveInteger(pageSize) ? { page, pageSize } : undefined
}

/** Looks up the host's own word for a sort. `sortScope` names the table in the error for a sort that it lacks. */
export function lookupSortTable<Value>(sortScope: string, table: Partial<Record<string, Value>>, sort: string): Value {
  const value = Object.hasOwn(table, sort) ? table[sort] : undefined
  if (value === undefined) throw new ProviderUnsupportedSortError(sortScope, sort, Object.keys(table))
  return value
}
