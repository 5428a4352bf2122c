import type { SqliteConnection } from './sqlite.ts'

/** Names of the modes of `secure_delete` by their numbers: SQLite reports a number, but takes 2 for a plain ON. */
const secureDeleteModes = ['OFF', 'ON', 'FAST']

/**
 * Runs a write so that what it replaces or deletes leaves the file and the journal. False when another connection still
 * reads the journal: the old bytes may then stay there until a later checkpoint.
 */
export function eraseOldBytes(db: SqliteConnection, write: () => unknown): boolean {
  if (db.isTransaction) throw new Error('A secret setting cannot be replaced inside a transaction')
  const before = db.prepare<{ secure_delete: number }>('PRAGMA secure_delete').get()?.secure_delete ?? 0
  db.exec('PRAGMA secure_delete = ON')
  try {
    write()
  } finally {
    db.exec(`PRAGMA secure_delete = ${secureDeleteModes[before] ?? 'OFF'}`)
  }
  return db.prepare<{ busy: number }>('PRAGMA wal_checkpoint(TRUNCATE)').get()?.busy === 0
}
