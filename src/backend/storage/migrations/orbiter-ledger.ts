/*
 * Creates the ledger of keeper processes and of the messages exchanged with them.
 * `keeper_sessions` has one row for each session, naming its current incarnation, and the other
 * four tables hang on the pair of session and incarnation. Deleting the parent row therefore
 * clears its watermarks, requests, notifications and delivery proofs together.
 */
import type { SqliteMigration } from '../sqlite.ts'

/**
 * Ends in a table constraint, and SQLite wants all columns before the constraints, so a table puts
 * its own columns above this text and only further constraints, such as its key, below it. The
 * foreign key needs the parent's UNIQUE (session_id, incarnation_id), although `session_id` alone
 * is already unique there. It cascades on deletion only: changing the parent's `incarnation_id`
 * while rows still point to it is refused.
 */
const ofIncarnation = `
  session_id TEXT NOT NULL,
  incarnation_id TEXT NOT NULL,
  FOREIGN KEY (session_id, incarnation_id) REFERENCES keeper_sessions (session_id, incarnation_id) ON DELETE CASCADE`

/**
 * The checks keep values that belong together either all set or all NULL: a process id with its
 * start identity, and the four owner columns. An owner token without an owner pid compares 0 with
 * 1 and is refused. The ledger stores request ids as text and keeps their type beside them, so
 * number 7 and string "7" are two requests, and the direction keeps equal ids from the two sides
 * apart.
 */
export const orbiterLedgerMigrations: SqliteMigration[] = [
  {
    name: 'orbiter-ledger-create',
    // What belongs to an incarnation goes with it: nobody reads the conversation of one that was replaced.
    sql: `CREATE TABLE keeper_sessions (
      session_id TEXT PRIMARY KEY NOT NULL,
      owner_kind TEXT NOT NULL CHECK (owner_kind IN ('agent', 'terminal')),
      agent_session_id TEXT,
      terminal_id TEXT,
      incarnation_id TEXT NOT NULL,
      endpoint TEXT NOT NULL,
      bearer_token TEXT NOT NULL,
      install_id TEXT NOT NULL,
      log_directory TEXT,
      keeper_pid INTEGER NOT NULL,
      keeper_start_identity TEXT NOT NULL,
      agent_pid INTEGER,
      agent_start_identity TEXT,
      runtime_refs_json TEXT NOT NULL,
      recovery_version INTEGER NOT NULL,
      recovery_state_json TEXT NOT NULL,
      survival_policy TEXT,
      host_bridge TEXT,
      owner_token TEXT,
      owner_pid INTEGER,
      owner_start_identity TEXT,
      owner_acquired_at TEXT,
      created_at TEXT NOT NULL,
      updated_at TEXT NOT NULL,
      UNIQUE (session_id, incarnation_id),
      CHECK ((agent_pid IS NULL) = (agent_start_identity IS NULL)),
      CHECK ((owner_token IS NULL) = (owner_pid IS NULL)
        AND (owner_token IS NULL) = (owner_start_identity IS NULL)
        AND (owner_token IS NULL) = (owner_acquired_at IS NULL))
    ) STRICT;
    CREATE INDEX keeper_sessions_by_agent_session ON keeper_sessions (agent_session_id);

    CREATE TABLE keeper_frame_watermarks (
      rx INTEGER NOT NULL DEFAULT 0,
      tx INTEGER NOT NULL DEFAULT 0,
      stderr INTEGER NOT NULL DEFAULT 0,
      ${ofIncarnation},
      PRIMARY KEY (session_id, incarnation_id)
    ) STRICT;

    CREATE TABLE keeper_request_ledger (
      id INTEGER PRIMARY KEY,
      request_direction TEXT NOT NULL CHECK (request_direction IN ('tx', 'rx')),
      rpc_id_type TEXT NOT NULL CHECK (rpc_id_type IN ('number', 'string')),
      rpc_id_value TEXT NOT NULL,
      request_json TEXT NOT NULL,
      response_json TEXT,
      request_delivery_seq INTEGER,
      response_delivery_seq INTEGER,
      created_at TEXT NOT NULL,
      settled_at TEXT,
      ${ofIncarnation},
      UNIQUE (session_id, incarnation_id, request_direction, rpc_id_type, rpc_id_value)
    ) STRICT;

    CREATE TABLE keeper_outbound_notifications (
      notification_id TEXT NOT NULL,
      exact_json TEXT NOT NULL,
      delivery_seq INTEGER,
      created_at TEXT NOT NULL,
      ${ofIncarnation},
      PRIMARY KEY (session_id, incarnation_id, notification_id)
    ) STRICT;

    CREATE TABLE keeper_tx_delivery_proofs (
      seq INTEGER NOT NULL,
      ${ofIncarnation},
      PRIMARY KEY (session_id, incarnation_id, seq)
    ) STRICT, WITHOUT ROWID;`,
  },
]
