import { createCatalogChanges, type CatalogChanges } from './catalog-changes.ts'
import type { SqliteDatabase, Transaction } from './sqlite.ts'
import { createTaskRowChanges, type TaskRowChanges } from './task-row-changes.ts'

export interface ReportedTransaction {
  /**
   * Runs a function in one transaction. After the commit come, in this order: the reports of changed catalogue
   * families, the callbacks that wait for the commit, and the reports of changed tasks.
   */
  transaction: Transaction
  catalog: CatalogChanges
  taskRows: TaskRowChanges
}

/** The transaction that all table modules share, with the two collectors that report what it changed. */
export function createReportedTransaction(
  database: SqliteDatabase,
  warn: (message: string) => void,
): ReportedTransaction {
  const { db } = database
  const catalog = createCatalogChanges({ db, warn })
  const taskRows = createTaskRowChanges({ db, warn })

  const runOutermost: Transaction = (fn, options) => {
    try {
      return database.transaction(fn, options)
    } catch (err) {
      catalog.discard()
      taskRows.discard()
      throw err
    }
  }

  const transaction: Transaction = (fn, options) => {
    if (db.isTransaction) return database.transaction(fn, options)
    const result = runOutermost(fn, options)
    // Before any listener or callback runs: one of them may start a transaction that fails and discards its own.
    taskRows.settle()
    catalog.report()
    taskRows.report()
    return result
  }

  return { transaction, catalog, taskRows }
}
