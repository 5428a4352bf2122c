import type { SqliteMigration } from '../sqlite.ts'

/** What divides open work from the archive, so that nobody who reads the one goes through the other. */
export const archiveMigrations: SqliteMigration[] = [
  {
    name: 'archive-divide',
    // A session is put away when it is archived itself or with its task. Triggers keep that true, whoever writes.
    sql: `CREATE INDEX tasks_open ON tasks (created_at, id) WHERE status <> 'archived';
    CREATE INDEX tasks_archived ON tasks (archived_at DESC, id DESC) WHERE status = 'archived';
    CREATE INDEX tasks_by_folder ON tasks (folder_path) WHERE folder_path IS NOT NULL;
    CREATE INDEX task_files_of_addresses ON task_files (task_id)
    WHERE kind = 'markdown' AND deleted_at IS NULL AND substr(content, 1, 4) = 'URL:';
    CREATE INDEX links_unsettled ON links (coalesce(synced_at, '')) WHERE kind = 'pr' AND closed_at IS NULL;

    ALTER TABLE session_metadata ADD COLUMN put_away INTEGER NOT NULL DEFAULT 0;
    UPDATE session_metadata SET put_away = 1
    WHERE archived = 1 OR task_id IN (SELECT id FROM tasks WHERE status = 'archived');
    CREATE INDEX session_metadata_open ON session_metadata (created_at, id) WHERE put_away = 0;
    CREATE INDEX session_metadata_archived ON session_metadata (task_id) WHERE archived = 1;
    CREATE INDEX session_metadata_by_adapter ON session_metadata (adapter_id, created_at);
    CREATE INDEX session_metadata_by_worktree ON session_metadata (worktree_id);
    CREATE INDEX session_metadata_by_outside_conversation ON session_metadata (adapter_id, platform_session_id)
    WHERE platform_session_id IS NOT NULL;

    CREATE TRIGGER session_metadata_put_away_at_first AFTER INSERT ON session_metadata
    WHEN NEW.archived = 1 OR NEW.task_id IS NOT NULL BEGIN
      UPDATE session_metadata SET put_away = 1
      WHERE id = NEW.id AND (archived = 1 OR task_id IN (SELECT id FROM tasks WHERE status = 'archived'));
    END;
    CREATE TRIGGER session_metadata_put_away AFTER UPDATE OF archived, task_id ON session_metadata
    WHEN (NEW.archived, NEW.task_id) IS NOT (OLD.archived, OLD.task_id) BEGIN
      UPDATE session_metadata
      SET put_away = archived = 1 OR (task_id IS NOT NULL AND task_id IN (SELECT id FROM tasks WHERE status = 'archived'))
      WHERE id = NEW.id;
    END;
    CREATE TRIGGER tasks_put_sessions_away AFTER UPDATE OF status ON tasks
    WHEN (NEW.status = 'archived') IS NOT (OLD.status = 'archived') BEGIN
      UPDATE session_metadata SET put_away = archived = 1 OR NEW.status = 'archived' WHERE task_id = NEW.id;
    END;
    CREATE TRIGGER tasks_release_sessions AFTER DELETE ON tasks WHEN OLD.status = 'archived' BEGIN
      UPDATE session_metadata SET put_away = archived WHERE task_id = OLD.id;
    END;`,
  },
  {
    name: 'archive-divide-orbiters',
    // The conditions are those of `ledger/orbiter-sessions.ts`, letter by letter: only then are the indexes used.
    sql: `CREATE INDEX keeper_sessions_running ON keeper_sessions (session_id) WHERE
      (CASE WHEN json_valid(recovery_state_json) THEN recovery_state_json ->> '$.lifecycle' END IS NOT 'stopped');
    CREATE INDEX keeper_sessions_in_terminals ON keeper_sessions (
      CASE WHEN json_valid(recovery_state_json) THEN recovery_state_json ->> '$.terminalId' END
    ) WHERE owner_kind = 'agent'`,
  },
]
