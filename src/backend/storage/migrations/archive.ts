import type { SqliteMigration } from '../sqlite.ts'

/** Columns and indexes that separate open work from the archive, so that a query for the one never reads the other. */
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
  {
    name: 'archive-divide-rare-facts',
    // The keys are equal for two addresses of one issue, and NULL until somebody looks for issues (`tables/task-lookups.ts`).
    // Whoever changes how addresses are read takes all of them back.
    sql: `CREATE INDEX session_metadata_with_error ON session_metadata (id) WHERE last_terminal_error IS NOT NULL;
    CREATE INDEX session_metadata_cut_off ON session_metadata (id) WHERE limit_cutoff IS NOT NULL;
    CREATE INDEX session_metadata_with_retry ON session_metadata (id) WHERE turn_retry IS NOT NULL;
    CREATE INDEX session_metadata_in_terminals ON session_metadata (terminal_id) WHERE terminal_id IS NOT NULL;
    CREATE INDEX worktrees_live ON worktrees (repo_id) WHERE gone_at IS NULL;
    CREATE INDEX worktrees_by_path ON worktrees (path COLLATE NOCASE);
    CREATE INDEX session_metadata_by_path ON session_metadata (worktree_path COLLATE NOCASE);
    CREATE INDEX session_metadata_by_home ON session_metadata (home_path COLLATE NOCASE) WHERE home_path IS NOT NULL;
    CREATE INDEX worktrees_by_branch ON worktrees (repo_id, branch);
    CREATE INDEX worktrees_by_base ON worktrees (repo_id, base);
    CREATE INDEX task_worktrees_by_branch ON task_worktrees (repo_id, branch);
    CREATE INDEX tasks_by_folder_end ON tasks (substr(folder_path, -36) COLLATE NOCASE) WHERE folder_path IS NOT NULL;
    CREATE INDEX tasks_launching ON tasks (created_at, id) WHERE has_launch_session = 1;
    CREATE INDEX keeper_sessions_of_terminals ON keeper_sessions (created_at, session_id) WHERE owner_kind = 'terminal';
    DROP INDEX keeper_sessions_in_terminals;
    CREATE INDEX keeper_sessions_in_terminals ON keeper_sessions (
      CASE WHEN json_valid(recovery_state_json) THEN recovery_state_json ->> '$.terminalId' END
    ) WHERE owner_kind = 'agent'
      AND CASE WHEN json_valid(recovery_state_json) THEN recovery_state_json ->> '$.terminalId' END IS NOT NULL;
    CREATE INDEX links_moved ON links (url) WHERE moved_to_url IS NOT NULL;
    CREATE INDEX links_synced ON links (url) WHERE synced_with IS NOT NULL;

    ALTER TABLE links ADD COLUMN issue_key TEXT;
    ALTER TABLE links ADD COLUMN moved_to_key TEXT;
    CREATE INDEX links_by_issue_key ON links (issue_key) WHERE issue_key IS NOT NULL;
    CREATE INDEX links_by_moved_to_key ON links (moved_to_key) WHERE moved_to_key IS NOT NULL;
    CREATE INDEX links_without_issue_key ON links (id) WHERE kind = 'issue' AND issue_key IS NULL;
    CREATE TRIGGER links_lose_issue_key AFTER UPDATE OF url, moved_to_url ON links
    WHEN (NEW.url, NEW.moved_to_url) IS NOT (OLD.url, OLD.moved_to_url) BEGIN
      UPDATE links SET issue_key = NULL, moved_to_key = NULL WHERE id = NEW.id;
    END;`,
  },
]
