import type { SqliteMigration } from '../sqlite.ts'

/**
 * Tables of what belongs to one session. A trigger deletes their rows with the session, instead of a foreign key,
 * because some are written before the session's own row.
 */
export const sessionCompanionMigrations: SqliteMigration[] = [
  {
    name: 'session-companions-create',
    sql: `CREATE TABLE session_source_excerpts (
      session_id TEXT NOT NULL,
      source_session_id TEXT NOT NULL,
      excerpt TEXT NOT NULL,
      message_count INTEGER NOT NULL,
      omitted_count INTEGER NOT NULL,
      PRIMARY KEY (session_id, source_session_id)
    ) STRICT;

    CREATE TABLE rewound_conversations (
      adapter_id TEXT NOT NULL,
      platform_id TEXT NOT NULL,
      session_id TEXT NOT NULL,
      rewound_at TEXT NOT NULL,
      PRIMARY KEY (adapter_id, platform_id)
    ) STRICT;
    CREATE INDEX rewound_conversations_by_session ON rewound_conversations (session_id);

    CREATE TABLE subagent_runs (
      session_id TEXT NOT NULL,
      adapter_id TEXT NOT NULL,
      conversation_id TEXT NOT NULL,
      started_at TEXT NOT NULL,
      ended_at TEXT,
      transcript_path TEXT,
      PRIMARY KEY (session_id, adapter_id, conversation_id)
    ) STRICT;

    CREATE TABLE inbox_items (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      session_id TEXT NOT NULL,
      kind TEXT NOT NULL,
      from_session_id TEXT,
      from_task_id TEXT,
      payload TEXT NOT NULL,
      created_at TEXT NOT NULL,
      wake INTEGER NOT NULL,
      read_at TEXT
    ) STRICT;
    CREATE INDEX inbox_items_by_session ON inbox_items (session_id, read_at, id);

    CREATE TRIGGER session_metadata_companion_deletion AFTER DELETE ON session_metadata BEGIN
      DELETE FROM session_source_excerpts WHERE session_id = OLD.id;
      DELETE FROM rewound_conversations WHERE session_id = OLD.id;
      DELETE FROM subagent_runs WHERE session_id = OLD.id;
      DELETE FROM inbox_items WHERE session_id = OLD.id;
    END;`,
  },
]
