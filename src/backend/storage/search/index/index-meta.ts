import type { SqliteConnection } from '#backend/storage/sqlite.ts'

/** Names of single values about the whole index, which are stored as texts. Times are decimal milliseconds. */
export type IndexMetaKey =
  /** "1" while messages of deleted sessions may still be there, "0" once they are gone. */
  | 'purge_pending'
  /** Present while the full-text index is being merged. */
  | 'merge_round'
  /** When the user first opened the search. */
  | 'activated_at'
  /** Every session whose last activity was before this time is indexed. */
  | 'caught_up_to'
  /** When all conversations had been read that existed at first. */
  | 'backfilled_at'
  /** How many messages were deleted since the last merge. */
  | 'deletions'

export interface IndexMetaReads {
  getMeta(key: IndexMetaKey): string | undefined
}

export interface IndexMeta extends IndexMetaReads {
  setMeta(key: IndexMetaKey, value: string): void
  deleteMeta(key: IndexMetaKey): void
  addDeletions(count: number): void
}

export function createIndexMetaReads(db: SqliteConnection): IndexMetaReads {
  const select = db.prepare<{ value: string }>('SELECT value FROM meta WHERE key = ?')
  return { getMeta: (key) => select.get(key)?.value }
}

export function createIndexMeta(db: SqliteConnection): IndexMeta {
  const upsert = db.prepare(
    'INSERT INTO meta (key, value) VALUES (?, ?) ON CONFLICT DO UPDATE SET value = excluded.value',
  )
  const remove = db.prepare('DELETE FROM meta WHERE key = ?')
  const add = db.prepare(`
    INSERT INTO meta (key, value) VALUES ('deletions', ?)
    ON CONFLICT DO UPDATE SET value = CAST(CAST(value AS INTEGER) + excluded.value AS TEXT)`)
  return {
    ...createIndexMetaReads(db),
    setMeta: (key, value) => void upsert.run(key, value),
    deleteMeta: (key) => void remove.run(key),
    addDeletions(count) {
      if (count > 0) add.run(String(count))
    },
  }
}
