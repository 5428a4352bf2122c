/*
 * Serves the stored records of sessions to pages and lets them rename a session. Reads go from the
 * database through one function that picks the fields a page receives. A rename first checks that
 * the session exists, then writes the label to the database and sends the custom name through the
 * agent service.
 */
import { z } from 'zod'
import type { StoredSessionFacts } from '#contract/requests/signatures/tasks.ts'
import { SessionNotFoundError } from '#backend/agents/sessions/manager/session-errors.ts'
import { locationKey } from '#backend/storage/tables/location-keys.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id, optionalText } from '../checked.ts'
import type { HandlerSet } from '../handler-sets.ts'

/**
 * The fields are listed one by one, so a new column in the stored record does not reach pages
 * until it is added here.
 */
function toFacts(session: SessionMetadata): StoredSessionFacts {
  const { adapterId, accountId, taskId, repoId, worktreeId, worktreePath, label, customLabel } = session
  const { createdAt, lastActiveAt, archived } = session
  const place = { taskId, repoId, worktreeId, worktreePath }
  return { id: session.id, adapterId, accountId, ...place, label, customLabel, createdAt, lastActiveAt, archived }
}

/**
 * Requests about the stored data of sessions. Pages may change only a session's name, because the session manager
 * relies on the rest.
 */
export const createSessionMetadataHandlers = ({ agent, db }: Pick<BackendServices, 'agent' | 'db'>) =>
  ({
    getSessionMetadata: checked([id], (sessionId) => {
      const session = db.getSessionMetadata(sessionId)
      return session ? toFacts(session) : null
    }),
    getSessionsForWorktree: checked([id, optionalText], (path, taskId) =>
      (taskId ? db.getSessionsForTask(taskId) : db.getAllSessionMetadata())
        .filter(({ worktreePath }) => locationKey(worktreePath) === locationKey(path))
        .map(toFacts),
    ),
    saveSessionMetadata: checked(
      [z.object({ id, label: z.string().optional(), customLabel: z.string().optional() })],
      async ({ id: sessionId, label, customLabel }) => {
        // Comes before both writes, so an unknown id changes nothing.
        if (!db.getSessionMetadata(sessionId)) throw new SessionNotFoundError(sessionId)
        // Only undefined means unchanged; a label that was sent is stored whatever its text. It is
        // written before the rename below, so it stays stored even if that rename fails.
        if (label !== undefined) db.updateSessionMetadata(sessionId, { label })
        if (customLabel !== undefined) await agent.renameSession(sessionId, customLabel)
      },
    ),
  }) satisfies HandlerSet<'app'>
