import type { SqliteMigration } from '../sqlite.ts'

export const sessionRemainsMigrations: SqliteMigration[] = [
  {
    name: 'session-remains-create',
    // Sessions are deleted one by one, by repository and with their task; nothing that is kept per session may stay.
    // No foreign keys do this: an update can be stored before the session's own row is.
    sql: `CREATE TRIGGER session_remains AFTER DELETE ON session_metadata BEGIN
      DELETE FROM session_updates WHERE session_id = OLD.id;
      DELETE FROM session_update_index WHERE session_id = OLD.id;
      DELETE FROM session_logs WHERE session_id = OLD.id;
      DELETE FROM session_pending_prompts WHERE session_id = OLD.id;
      DELETE FROM inbox_wake_events WHERE session_id = OLD.id;
    END`,
  },
]
