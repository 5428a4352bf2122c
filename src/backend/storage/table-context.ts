import type { CatalogFamily } from './catalog-changes.ts'
import type { SqliteConnection, Transaction } from './sqlite.ts'
import type { TaskRowTriggers } from './task-row-changes.ts'

/** What every table module is built with; each takes the members that it needs. */
export interface TableContext {
  db: SqliteConnection
  /** Groups writes; a nested call joins the outer transaction. Changes are reported after its commit. */
  transaction: Transaction
  /** Runs `callback` once the current transaction has committed, or at once outside of one. */
  afterCommit: (callback: () => void) => void
  /** Call it beside each write that changes what the pages' catalog lists show. */
  markCatalog: (family: CatalogFamily) => void
  /** Reports the tasks that a changed row of one table belongs to. */
  watchTaskRows: (triggers: TaskRowTriggers) => void
  /** Runs writes whose changed task rows nobody needs to hear of. */
  quietly: <T>(fn: () => T) => T
  /** Notes that an issue link of the task was folded into another after the issue moved. */
  recordFolded: (taskId: string) => void
  /** Takes the message about a stored value that cannot be read. */
  warn: (message: string) => void
}
