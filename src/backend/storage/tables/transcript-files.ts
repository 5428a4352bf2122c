/*
 * Keeps two things for each conversation: a checkpoint of how far its transcript was read, and the
 * path of the transcript file. Both are found by adapter, session and account, and both can be
 * deleted for a whole account. Only checkpoints carry a time, so pruning by age leaves the paths
 * alone. The statements are prepared once, when the store is created, and so its tables must exist
 * by then.
 */
import type { TableContext } from '../table-context.ts'

/** Names a conversation in an agent's own store. The account is null for the agent's default one. */
export interface TranscriptKey {
  adapterId: string
  platformSessionId: string
  accountId: string | null
}

/** How far an agent's transcript file was read, and what was made of it until there. */
export interface TranscriptCheckpoint {
  filePath: string
  lineEnd: number
  fingerprint: string
  stateJson: string
}

export interface TranscriptFileStore {
  getTranscriptFeedCheckpoint(key: TranscriptKey): TranscriptCheckpoint | null
  saveTranscriptFeedCheckpoint(key: TranscriptKey, checkpoint: TranscriptCheckpoint, at?: Date): void
  /**
   * Takes no null, so the rows of an agent's default account can't be deleted this way.
   */
  deleteTranscriptFeedCheckpointsForAccount(accountId: string): number
  /** Deletes the checkpoints of transcripts that nobody has followed for long. Answers how many. */
  pruneTranscriptFeedCheckpoints(now?: Date): number
  getTranscriptPath(key: TranscriptKey): string | null
  saveTranscriptPath(key: TranscriptKey, filePath: string): void
  deleteTranscriptPathsForAccount(accountId: string): number
}

/**
 * 30 days in milliseconds.
 */
const checkpointRetentionMs = 30 * 24 * 60 * 60 * 1000

export function createTranscriptFileStore({ db }: TableContext): TranscriptFileStore {
  // In SQL, `account_id = NULL` matches no row. Both sides therefore turn null into an empty
  // string, and the readers below must pass `accountId ?? ''`.
  const ofConversation = `WHERE adapter_id = ? AND platform_session_id = ? AND coalesce(account_id, '') = ?`
  const selectCheckpoint = db.prepare<TranscriptCheckpoint>(`
    SELECT file_path AS filePath, line_end AS lineEnd, fingerprint, state_json AS stateJson
    FROM transcript_feed_checkpoints ${ofConversation}`)
  // The conflict clause names no columns: the table's own unique constraints decide which row is
  // replaced. The time is replaced too, so each save starts the retention anew.
  const saveCheckpoint = db.prepare(`
    INSERT INTO transcript_feed_checkpoints
      (adapter_id, platform_session_id, account_id, file_path, line_end, fingerprint, state_json, updated_at)
    VALUES (?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT DO UPDATE SET file_path = excluded.file_path,
    line_end = excluded.line_end, fingerprint = excluded.fingerprint, state_json = excluded.state_json,
    updated_at = excluded.updated_at`)
  const deleteCheckpoints = db.prepare('DELETE FROM transcript_feed_checkpoints WHERE account_id = ?')
  // Compares times as text. That gives the order in time because `toISOString` writes UTC in a
  // fixed width.
  const deleteOlder = db.prepare('DELETE FROM transcript_feed_checkpoints WHERE updated_at < ?')
  const selectPath = db.prepare<{ path: string }>(`SELECT file_path AS path FROM transcript_paths ${ofConversation}`)
  const savePath = db.prepare(`
    INSERT INTO transcript_paths (adapter_id, platform_session_id, account_id, file_path) VALUES (?, ?, ?, ?)
    ON CONFLICT DO UPDATE SET file_path = excluded.file_path`)
  const deletePaths = db.prepare('DELETE FROM transcript_paths WHERE account_id = ?')

  return {
    getTranscriptFeedCheckpoint: ({ adapterId, platformSessionId, accountId }) =>
      selectCheckpoint.get(adapterId, platformSessionId, accountId ?? '') ?? null,
    saveTranscriptFeedCheckpoint({ adapterId, platformSessionId, accountId }, checkpoint, at = new Date()) {
      const { filePath, lineEnd, fingerprint, stateJson } = checkpoint
      // The order must match the last five columns of the insert, since the values are bound by
      // position.
      const state = [filePath, lineEnd, fingerprint, stateJson, at.toISOString()]
      // Unlike the reads, this binds a null account as null and not as an empty string.
      saveCheckpoint.run(adapterId, platformSessionId, accountId, ...state)
    },
    deleteTranscriptFeedCheckpointsForAccount: (accountId) => deleteCheckpoints.run(accountId).changes,
    // A checkpoint last saved 31 days before `now` is deleted, one of 29 days stays, and so does
    // one of exactly 30 days.
    pruneTranscriptFeedCheckpoints: (now = new Date()) =>
      deleteOlder.run(new Date(now.getTime() - checkpointRetentionMs).toISOString()).changes,
    getTranscriptPath: ({ adapterId, platformSessionId, accountId }) =>
      selectPath.get(adapterId, platformSessionId, accountId ?? '')?.path ?? null,
    saveTranscriptPath: ({ adapterId, platformSessionId, accountId }, filePath) =>
      void savePath.run(adapterId, platformSessionId, accountId, filePath),
    deleteTranscriptPathsForAccount: (accountId) => deletePaths.run(accountId).changes,
  }
}
