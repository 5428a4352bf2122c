/*
 * Records when the child agents of a session start and end, as rows of `subagent_runs`. A run
 * counts as open while its `ended_at` is null: starting it clears that column, and both ways of
 * ending fill it only where it is still null. The first end time therefore stands until the run is
 * started again.
 */
import type { TableContext } from '../table-context.ts'

/** A child agent that runs as a program of its own, with its own conversation. Times are ISO texts. */
export interface SubagentRun {
  sessionId: string
  adapterId: string
  conversationId: string
  startedAt: string
  /**
   * Null while the run is open.
   */
  endedAt: string | null
  transcriptPath: string | null
}

export interface SubagentRunStore {
  /** Records a run that starts. One that had ended is open again. */
  startSubagentRun(run: Omit<SubagentRun, 'endedAt' | 'transcriptPath'> & { transcriptPath?: string }): void
  endSubagentRun(sessionId: string, adapterId: string, conversationId: string, at: string): void
  /** Deletes a run that turned out not to have started. */
  deleteSubagentRun(sessionId: string, adapterId: string, conversationId: string): void
  endOpenSubagentRuns(sessionId: string, at: string): void
  /** @uncalled */
  listSubagentRuns(sessionId: string): SubagentRun[]
}

export function createSubagentRunStore({ db }: TableContext): SubagentRunStore {
  // A second start of the same run updates its row. It keeps the first `started_at`, which the
  // update leaves out, and `coalesce` keeps a known transcript path when the new start brings
  // none.
  const start = db.prepare(`
    INSERT INTO subagent_runs (session_id, adapter_id, conversation_id, started_at, transcript_path)
    VALUES (?, ?, ?, ?, ?) ON CONFLICT DO UPDATE SET
    ended_at = NULL, transcript_path = coalesce(excluded.transcript_path, transcript_path)`)
  const end = db.prepare(`
    UPDATE subagent_runs SET ended_at = ?
    WHERE session_id = ? AND adapter_id = ? AND conversation_id = ? AND ended_at IS NULL`)
  const deleteOne = db.prepare(
    'DELETE FROM subagent_runs WHERE session_id = ? AND adapter_id = ? AND conversation_id = ?',
  )
  // Closes what is still open in the session, whatever its adapter, with one shared time.
  const endOpen = db.prepare('UPDATE subagent_runs SET ended_at = ? WHERE session_id = ? AND ended_at IS NULL')
  // Runs with the same start time are put in order by their conversation.
  const select = db.prepare<SubagentRun>(`
    SELECT session_id AS sessionId, adapter_id AS adapterId, conversation_id AS conversationId,
      started_at AS startedAt, ended_at AS endedAt, transcript_path AS transcriptPath
    FROM subagent_runs WHERE session_id = ? ORDER BY started_at, conversation_id`)

  return {
    startSubagentRun: ({ sessionId, adapterId, conversationId, startedAt, transcriptPath }) =>
      void start.run(sessionId, adapterId, conversationId, startedAt, transcriptPath ?? null),
    endSubagentRun: (sessionId, adapterId, conversationId, at) =>
      void end.run(at, sessionId, adapterId, conversationId),
    deleteSubagentRun: (sessionId, adapterId, conversationId) =>
      void deleteOne.run(sessionId, adapterId, conversationId),
    endOpenSubagentRuns: (sessionId, at) => void endOpen.run(at, sessionId),
    listSubagentRuns: (sessionId) => select.all(sessionId),
  }
}
