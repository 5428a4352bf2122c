/*
 * Gives pages the requests for listing sessions, renaming them, and stopping, closing, restoring
 * or deleting them. Arguments are checked first, and the work is then left to `agent`. The lists
 * of archived sessions do more here: they pick rows from the database, filter them by folder, task
 * or scope, and hand them to `agent` to be turned into the answer.
 */
import { z } from 'zod'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, flag, id, optionalText } from '../checked.ts'
import type { HandlerSet } from '#backend/server/handlers/handler-sets.ts'

/** Requests about sessions and what becomes of them. */
export const createSessionHandlers = ({ agent, db }: Pick<BackendServices, 'agent' | 'db'>) =>
  ({
    listSessions: () => agent.listSessions(),
    listTaskSessions: checked([id], (taskId) => agent.listTaskSessions(taskId)),
    renameSession: checked([id, z.string().min(1)], (sessionId, name) => agent.renameSession(sessionId, name)),

    markSessionRead: checked([id], (sessionId) => agent.markSessionRead(sessionId)),
    markSessionUnread: checked([id], (sessionId) => agent.markSessionUnread(sessionId)),
    getSessionCommands: checked([id], (sessionId) => agent.getSessionCommands(sessionId)),
    probeSession: checked([id], (sessionId) => agent.probeSession(sessionId)),

    stopSession: checked([id, stopOptions], (sessionId, options) => agent.stopSession(sessionId, options)),
    restartSession: checked([id, restartOptions], (sessionId, options) => agent.restartSession(sessionId, options)),
    reconnectSession: checked([id], (sessionId) => agent.reconnectSession(sessionId)),
    resumeAnyway: checked([id], (sessionId) => agent.resumeAnyway(sessionId)),
    terminate: checked([id], (sessionId) => agent.terminate(sessionId)),
    closeSession: checked([id], (sessionId) => agent.closeSession(sessionId)),
    restoreSession: checked([id], (sessionId) => agent.restoreSession(sessionId)),
    deleteSession: checked([id], (sessionId) => agent.deleteSession(sessionId)),

    // Without a folder, those of all folders. The assistant's chats have a list of their own.
    listArchived: checked([z.string(), optionalText], (worktreePath, taskId) => {
      // With an empty path, panel chats are kept out. With a path, the folder alone decides and
      // the scope isn't looked at.
      const isIn = ({ scope, worktreePath: path }: { scope?: string | undefined; worktreePath: string }) =>
        worktreePath === '' ? scope !== 'panel' : path === worktreePath
      // A task narrows the rows before the folder does, and both apply: a task together with a
      // path gives that task's sessions in that folder.
      const rows = taskId ? db.getSessionsForTask(taskId) : db.listArchivedSessionMetadata()
      return agent.listArchivedSessions(rows.filter(isIn))
    }),
    // The same loose rows as for `listArchivedPanelChats`, split by scope: a row is in one of the
    // two lists and never in both.
    listLooseArchived: () =>
      agent.listArchivedSessions(
        db.listArchivedSessionMetadata({ loose: true }).filter(({ scope }) => scope !== 'panel'),
      ),
    listArchivedForTask: checked([id], (taskId) => agent.listArchivedSessions(db.getSessionsForTask(taskId))),
    listArchivedPanelChats: () =>
      agent.listArchivedSessions(
        db.listArchivedSessionMetadata({ loose: true }).filter(({ scope }) => scope === 'panel'),
      ),
  }) satisfies HandlerSet<'agent'>

/**
 * Callers may leave the options out. Undefined and null become an empty object before the schema
 * sees them, because `z.object` would refuse both.
 */
const orEmpty = (options: unknown) => options ?? {}
/**
 * These schemas stand below the handlers that use them. That works because they are read when
 * `createSessionHandlers` is called, which has to be after this module has loaded.
 */
const stopOptions = z.preprocess(orEmpty, z.object({ force: flag, confirmHostAgentEnded: flag }))
const restartOptions = z.preprocess(orEmpty, z.object({ reloadEnv: flag, unlessAtWork: flag }))
