import type { SqliteMigration } from '../sqlite.ts'

/** Tables of the issues, pull requests and addresses that tasks are linked to. */
export const linkMigrations: SqliteMigration[] = [
  {
    name: 'links-create',
    // `provider` is '' for an address of no known provider, so that the unique key holds for it too.
    sql: `CREATE TABLE links (
      id TEXT PRIMARY KEY NOT NULL,
      kind TEXT NOT NULL,
      provider TEXT NOT NULL DEFAULT '',
      url TEXT NOT NULL,
      identifier TEXT,
      title TEXT,
      project_name TEXT,
      state TEXT,
      provider_state TEXT,
      draft INTEGER,
      merged INTEGER,
      authored_by_me INTEGER,
      head_branch TEXT,
      head_sha TEXT,
      head_is_fork INTEGER,
      head_repo TEXT,
      closed_at TEXT,
      synced_with TEXT,
      moved_to_url TEXT,
      moved_to_identifier TEXT,
      checks TEXT,
      checks_head_sha TEXT,
      changes_requested_by TEXT,
      reviews_by TEXT,
      merge_queue TEXT,
      mergeability TEXT,
      failed_checks TEXT,
      failed_checks_head_sha TEXT,
      provider_created_at TEXT,
      provider_updated_at TEXT,
      github_issue_node_id TEXT,
      synced_at TEXT,
      capture_id TEXT,
      created_at TEXT NOT NULL,
      updated_at TEXT NOT NULL,
      UNIQUE (kind, provider, url)
    ) STRICT;
    CREATE INDEX links_by_issue_node ON links (github_issue_node_id) WHERE github_issue_node_id IS NOT NULL;

    CREATE TABLE github_issue_node_aliases (
      alias TEXT PRIMARY KEY NOT NULL,
      canonical TEXT NOT NULL
    ) STRICT;

    CREATE TABLE task_links (
      id TEXT PRIMARY KEY NOT NULL,
      task_id TEXT NOT NULL REFERENCES tasks (id) ON DELETE CASCADE,
      link_id TEXT NOT NULL REFERENCES links (id) ON DELETE CASCADE,
      scope_repo_id TEXT,
      label TEXT,
      added_by TEXT NOT NULL,
      session_id TEXT,
      added_at TEXT NOT NULL,
      binding_state TEXT,
      binding_state_at TEXT,
      UNIQUE (task_id, link_id)
    ) STRICT;
    CREATE INDEX task_links_by_link ON task_links (link_id);

    CREATE TABLE task_notices (
      task_id TEXT NOT NULL REFERENCES tasks (id) ON DELETE CASCADE,
      kind TEXT NOT NULL,
      link_url TEXT NOT NULL,
      created_at TEXT NOT NULL,
      detail TEXT,
      UNIQUE (task_id, kind, link_url)
    ) STRICT;

    CREATE TABLE pr_watches (
      session_id TEXT NOT NULL,
      task_link_id TEXT NOT NULL REFERENCES task_links (id) ON DELETE CASCADE,
      events TEXT NOT NULL,
      baseline TEXT NOT NULL,
      created_at TEXT NOT NULL,
      reported_at TEXT,
      PRIMARY KEY (session_id, task_link_id)
    ) STRICT;
    CREATE INDEX pr_watches_by_task_link ON pr_watches (task_link_id);

    CREATE TABLE pr_link_activity (
      link_id TEXT PRIMARY KEY NOT NULL REFERENCES links (id) ON DELETE CASCADE,
      cursor TEXT,
      read_for TEXT
    ) STRICT;`,
  },
]
