import type { CatalogFamily } from './catalog-changes.ts'
import type { SqliteConnection, Transaction } from './sqlite.ts'
import type { TaskRowTriggers } from './task-row-changes.ts'

/** What a table module may use. Each takes the members that it needs. */
export interface TableContext {
  db: SqliteConnection
  /** Groups writes; a nested call joins the outer transaction. Changes are reported after its commit. */
  transaction: Transaction
  /** Runs `callback` once the current transaction has committed, or at once outside of one. */
  afterCommit: (callback: () => void) => void
  /** To be called beside each write that changes the pages' lists of the catalogue. */
  markCatalog: (family: CatalogFamily) => void
  /** Reports the tasks to which changed rows of a table belong. */
  watchTaskRows: (triggers: TaskRowTriggers) => void
  /** Runs writes without reporting the tasks that they change. */
  quietly: <T>(fn: () => T) => T
  /** Notes that two links of a task were joined, because their issue had moved. */
  recordFolded: (taskId: string) => void
  /** Called with messages about stored values that can't be read. */
  warn: (message: string) => void
}
