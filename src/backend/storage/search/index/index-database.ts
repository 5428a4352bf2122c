import { rmSync } from 'node:fs'
import { errorMessage } from '#common/text/error-message.ts'
import {
  openSqliteConnection,
  openSqliteDatabase,
  sqliteResultCode,
  type SqliteDatabase,
  type SqliteMigration,
} from '#backend/storage/sqlite.ts'

/** The index's file in a profile's data folder. It can always be rebuilt from the conversations. */
export const transcriptIndexFileName = 'transcript-search.db'

/** SQLite's error codes for a malformed file, and for a file that is no database. */
const damaged = [11, 26]

const tokenizer = 'trigram remove_diacritics 1'

const migrations: SqliteMigration[] = [
  {
    name: 'transcript-index-create',
    // The full-text table reads the texts from `docs`, which the triggers keep it in step with. A change of a message's
    // place fires none of them.
    sql: `CREATE TABLE sources (
      id INTEGER PRIMARY KEY,
      session_id TEXT NOT NULL,
      kind TEXT NOT NULL CHECK (kind IN ('acp', 'file')),
      log_id TEXT,
      last_row_id INTEGER,
      last_seq INTEGER,
      fingerprint TEXT,
      held INTEGER NOT NULL DEFAULT 0,
      adapter_id TEXT,
      platform_session_id TEXT,
      account_id TEXT,
      path TEXT,
      size INTEGER,
      mtime_ms REAL,
      head_hash TEXT,
      indexed_to INTEGER,
      bound_at INTEGER NOT NULL,
      indexed_at INTEGER,
      status TEXT CHECK (status IN ('ok', 'pending', 'error')),
      error TEXT
    ) STRICT;
    CREATE INDEX sources_by_session ON sources (session_id);
    CREATE UNIQUE INDEX sources_of_logs ON sources (session_id) WHERE kind = 'acp';
    CREATE UNIQUE INDEX sources_of_files
      ON sources (session_id, adapter_id, platform_session_id, coalesce(account_id, '')) WHERE kind = 'file';
    CREATE INDEX sources_in_error ON sources (session_id) WHERE status = 'error';

    CREATE TABLE docs (
      id INTEGER PRIMARY KEY,
      session_id TEXT NOT NULL,
      source_id INTEGER NOT NULL,
      role TEXT NOT NULL CHECK (role IN ('user', 'assistant')),
      ordinal INTEGER NOT NULL,
      row_id INTEGER,
      at INTEGER,
      body TEXT NOT NULL
    ) STRICT;
    CREATE INDEX docs_by_source ON docs (source_id, ordinal);
    CREATE INDEX docs_by_session ON docs (session_id);
    CREATE INDEX docs_with_sessions ON docs (id, session_id);

    CREATE VIRTUAL TABLE docs_fts USING fts5 (body, content = 'docs', content_rowid = 'id', tokenize = '${tokenizer}');
    INSERT INTO docs_fts (docs_fts, rank) VALUES ('usermerge', 2);
    CREATE TRIGGER docs_inserted AFTER INSERT ON docs BEGIN
      INSERT INTO docs_fts (rowid, body) VALUES (NEW.id, NEW.body);
    END;
    CREATE TRIGGER docs_deleted AFTER DELETE ON docs BEGIN
      INSERT INTO docs_fts (docs_fts, rowid, body) VALUES ('delete', OLD.id, OLD.body);
    END;

    CREATE TABLE tombstones (session_id TEXT PRIMARY KEY NOT NULL, deleted_at INTEGER NOT NULL) STRICT, WITHOUT ROWID;
    CREATE TABLE meta (key TEXT PRIMARY KEY NOT NULL, value TEXT NOT NULL) STRICT, WITHOUT ROWID;`,
  },
  {
    name: 'transcript-index-conversations-by-record',
    // Of copies, documents and trees, places were byte offsets, and nothing compressed was read. What was found of them can be
    // found until they are read again, which the first reading does.
    sql: `UPDATE sources SET status = 'pending' WHERE kind = 'file' AND (path GLOB '*conversation-????????????????.jsonl'
        OR path GLOB '*.json' OR path GLOB '*sessions-v2*' OR error = 'Compressed transcripts cannot be read');
      DELETE FROM meta WHERE key = 'backfilled_at' AND EXISTS (SELECT 1 FROM sources WHERE status = 'pending');`,
  },
]

/**
 * Opens the index for its only writer. A damaged file is rebuilt. Fails when this SQLite lacks the full-text search
 * that the index needs.
 */
export function openTranscriptIndex(path: string): SqliteDatabase {
  const scratch = openSqliteConnection(':memory:')
  const probe = probeTrigramTokenizer(scratch)
  scratch.close()
  if (!probe.ok) throw new Error(probe.reason)
  const open = () => openSqliteDatabase({ path, migrations, enableForeignKeyConstraints: false })
  try {
    return open()
  } catch (err) {
    if (!damaged.includes(sqliteResultCode(err) ?? 0)) throw err
    for (const suffix of ['', '-wal', '-shm']) rmSync(path + suffix, { force: true })
    return open()
  }
}

export function probeTrigramTokenizer(
  db: Pick<SqliteDatabase['db'], 'exec' | 'prepare'>,
): { ok: true } | { ok: false; reason: string } {
  try {
    db.exec(`CREATE VIRTUAL TABLE temp.probe USING fts5 (body, tokenize = '${tokenizer}')`)
    try {
      db.exec(`INSERT INTO temp.probe (probe, rank) VALUES ('usermerge', 2);
        INSERT INTO temp.probe (body) VALUES ('fetchWithRetry Café')`)
      const find = db.prepare('SELECT 1 FROM temp.probe WHERE probe MATCH ?')
      const missed = ['retry', 'cafe'].find((word) => !find.get(`"${word}"`))
      if (missed) return { ok: false, reason: `fts5 trigram did not match "${missed}"` }
    } finally {
      db.exec('DROP TABLE temp.probe')
    }
    return { ok: true }
  } catch (err) {
    return { ok: false, reason: errorMessage(err) }
  }
}
