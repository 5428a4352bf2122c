import type { SqliteConnection } from './sqlite.ts'

/** How many pages are released at once, which keeps the event loop busy for a few milliseconds. */
const pagesPerStep = 500

/** Gives some of the free pages of a database file back to the disk; true when there are more. */
export function releaseFreePages(db: SqliteConnection): boolean {
  const countFree = () => db.prepare<{ freelist_count: number }>('PRAGMA freelist_count').get()!.freelist_count
  const before = countFree()
  if (before === 0) return false
  // A prepared statement would free one page per step.
  db.exec(`PRAGMA incremental_vacuum(${pagesPerStep})`)
  const after = countFree()
  return after > 0 && after < before
}
