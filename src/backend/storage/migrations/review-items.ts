import type { SqliteMigration } from '../sqlite.ts'

/** Tables of the comments that the person and agents attach to lines. Times are milliseconds since the epoch. */
export const reviewItemMigrations: SqliteMigration[] = [
  {
    name: 'review-items-create',
    sql: `CREATE TABLE review_items (
      id TEXT PRIMARY KEY NOT NULL,
      task_id TEXT NOT NULL REFERENCES tasks (id) ON DELETE CASCADE,
      kind TEXT NOT NULL,
      home_key TEXT NOT NULL,
      worktree_id TEXT NOT NULL,
      root TEXT,
      path TEXT NOT NULL,
      side TEXT NOT NULL,
      start_line INTEGER NOT NULL,
      end_line INTEGER NOT NULL,
      quoted TEXT NOT NULL,
      excerpt TEXT,
      base_revision TEXT,
      scope_commit TEXT,
      note_id TEXT,
      note_version INTEGER,
      body TEXT NOT NULL,
      origin_session_id TEXT,
      delivery_state TEXT NOT NULL,
      delivery_session_id TEXT,
      resolved_at INTEGER,
      resolved_by_session_id TEXT,
      replies_seen_at INTEGER,
      created_at INTEGER NOT NULL,
      updated_at INTEGER NOT NULL
    ) STRICT;
    CREATE INDEX review_items_by_task ON review_items (task_id, created_at);

    CREATE TABLE review_item_sends (
      item_id TEXT NOT NULL REFERENCES review_items (id) ON DELETE CASCADE,
      session_id TEXT NOT NULL,
      prompt_id TEXT,
      sent_at INTEGER NOT NULL
    ) STRICT;
    CREATE INDEX review_item_sends_by_item ON review_item_sends (item_id);
    CREATE INDEX review_item_sends_by_prompt ON review_item_sends (prompt_id);

    CREATE TABLE review_item_replies (
      id TEXT PRIMARY KEY NOT NULL,
      item_id TEXT NOT NULL REFERENCES review_items (id) ON DELETE CASCADE,
      author TEXT NOT NULL,
      session_id TEXT,
      prompt_id TEXT,
      body TEXT NOT NULL,
      created_at INTEGER NOT NULL
    ) STRICT;
    CREATE INDEX review_item_replies_by_item ON review_item_replies (item_id);
    CREATE INDEX review_item_replies_by_prompt ON review_item_replies (prompt_id);`,
  },
]
