/*
 * Turns the start, end and withdrawal of child agent runs into writes to the run store, with times
 * as ISO text. The writes go through one wrapper that logs an error instead of passing it on, so a
 * failing store doesn't disturb the session.
 */
import type { SubagentRunStart } from '#backend/agents/sessions/chat/hooks/owned-hook-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { SubagentRunStore } from '#backend/storage/tables/subagent-runs.ts'

/** Notes the runs of agent programs that a session's agent started. Its functions never fail. */
export interface ChildRunRecorder {
  started(sessionId: string, run: SubagentRunStart): void
  /** Notes the end of a run; `at` is in milliseconds. */
  ended(sessionId: string, adapterId: string, conversationId: string, at?: number): void
  /** Takes back a run whose start has proved wrong. */
  retracted(sessionId: string, adapterId: string, conversationId: string): void
  closeAll(sessionId: string): void
}

export function createChildRunRecorder({
  db,
  hooks,
  logger,
}: {
  db: SubagentRunStore
  hooks: { forgetSubagentConversation(adapterId: string, conversationId: string): void }
  logger: ScopedLogger
}): ChildRunRecorder {
  // Throws on a time that is not a valid date. The callers use it inside the function given to
  // `record`, so that this too ends as a warning.
  const iso = (at: number) => new Date(at).toISOString()
  // Catches only what `write` throws while it runs; the rejection of a promise would get past it.
  function record(what: string, sessionId: string, write: () => void): void {
    try {
      write()
    } catch (err) {
      logger.warn(`could not record ${what}`, { sessionId, err })
    }
  }

  return {
    started(sessionId, run) {
      record('a child agent run', sessionId, () =>
        db.startSubagentRun({ ...run, sessionId, startedAt: iso(run.startedAt) }),
      )
    },
    ended(sessionId, adapterId, conversationId, at = Date.now()) {
      // Done outside the write, so the conversation is forgotten even when the store fails.
      hooks.forgetSubagentConversation(adapterId, conversationId)
      record('the end of a child agent run', sessionId, () =>
        db.endSubagentRun(sessionId, adapterId, conversationId, iso(at)),
      )
    },
    retracted(sessionId, adapterId, conversationId) {
      hooks.forgetSubagentConversation(adapterId, conversationId)
      record('a retracted child agent run', sessionId, () => db.deleteSubagentRun(sessionId, adapterId, conversationId))
    },
    closeAll(sessionId) {
      // Needs no conversation ids: the runs of the session that are still open get the same end
      // time.
      record('the end of child agent runs', sessionId, () => db.endOpenSubagentRuns(sessionId, iso(Date.now())))
    },
  }
}
