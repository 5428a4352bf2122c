/*
 * Creates the tables of what is known about places on disk and about repositories: folders,
 * removals, forks, remotes and fetched commits. The first group is keyed by path and stands alone,
 * while the later tables are keyed by repository and lose their rows when it is deleted.
 */
import type { SqliteMigration } from '../sqlite.ts'

/**
 * The stamp is made by the migration itself: 16 random bytes written as 32 lowercase hex digits,
 * so each newly created database gets its own. In the tables of a repository the key starts with
 * `repo_id`, so the same fork, remote name or commit can be recorded once for each repository.
 */
export const locationMigrations: SqliteMigration[] = [
  {
    name: 'locations-create',
    sql: `CREATE TABLE trusted_folders (
      path TEXT PRIMARY KEY NOT NULL,
      real_path TEXT,
      added_at TEXT NOT NULL
    ) STRICT;

    CREATE TABLE removed_locations (path TEXT PRIMARY KEY NOT NULL, removed_at TEXT NOT NULL) STRICT;

    CREATE TABLE pending_fs_removals (
      path TEXT PRIMARY KEY NOT NULL,
      owner_kind TEXT NOT NULL,
      owner_id TEXT NOT NULL,
      recorded_at TEXT NOT NULL
    ) STRICT;

    CREATE TABLE profile_stamp (stamp TEXT NOT NULL) STRICT;
    INSERT INTO profile_stamp (stamp) VALUES (lower(hex(randomblob(16))));`,
  },
  {
    name: 'locations-trusted-forks',
    sql: `CREATE TABLE trusted_forks (
      repo_id TEXT NOT NULL REFERENCES repos (id) ON DELETE CASCADE,
      fork TEXT NOT NULL,
      added_at TEXT NOT NULL,
      PRIMARY KEY (repo_id, fork)
    ) STRICT;`,
  },
  {
    name: 'locations-known-remotes',
    sql: `CREATE TABLE known_remotes (
      repo_id TEXT NOT NULL REFERENCES repos (id) ON DELETE CASCADE,
      name TEXT NOT NULL,
      url TEXT NOT NULL,
      PRIMARY KEY (repo_id, name)
    ) STRICT;`,
  },
  {
    name: 'locations-fetched-commits',
    sql: `CREATE TABLE fetched_commits (
      repo_id TEXT NOT NULL REFERENCES repos (id) ON DELETE CASCADE,
      commit_sha TEXT NOT NULL,
      source TEXT NOT NULL,
      PRIMARY KEY (repo_id, commit_sha)
    ) STRICT;`,
  },
]
