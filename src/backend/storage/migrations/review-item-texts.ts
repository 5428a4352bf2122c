import type { SqliteMigration } from '../sqlite.ts'

/** The file of a comment as it was when its lines were found last, compressed, and what it was called at first. */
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
