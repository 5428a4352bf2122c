import type { SqliteMigration } from '../sqlite.ts'

/**
 * Tables for finding a comment's lines again: its file as it was when they were last found, compressed, and the file's
 * first name.
 */
export const reviewItemTextMigrations: SqliteMigration[] = [
  {
    name: 'review-item-texts-create',
    sql: `CREATE TABLE review_item_texts (
      item_id TEXT PRIMARY KEY NOT NULL REFERENCES review_items (id) ON DELETE CASCADE,
      first_path TEXT NOT NULL,
      text BLOB NOT NULL
    ) STRICT`,
  },
]
