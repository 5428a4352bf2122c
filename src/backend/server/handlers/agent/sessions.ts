import { isRecord } from '#common/json/read.ts'
import type { BackendServices } from '#backend/server/services.ts'
import type { HandlerSet } from '#backend/server/handlers/handler-sets.ts'
import { requireText } from '#backend/server/handlers/request-checks.ts'

/** The sessions that there are, and what becomes of them. */
export const createSessionHandlers = ({ agent, db }: Pick<BackendServices, 'agent' | 'db'>) =>
  ({
    listSessions: () => agent.listSessions(),
    listTaskSessions: (taskId) => agent.listTaskSessions(requireText(taskId, 'taskId')),
    renameSession: (sessionId, name) =>
      agent.renameSession(requireText(sessionId, 'sessionId'), requireText(name, 'name')),

    markSessionRead: (sessionId) => agent.markSessionRead(requireText(sessionId, 'sessionId')),
    markSessionUnread: (sessionId) => agent.markSessionUnread(requireText(sessionId, 'sessionId')),
    getSessionCommands: (sessionId) => agent.getSessionCommands(requireText(sessionId, 'sessionId')),
    probeSession: (sessionId) => agent.probeSession(requireText(sessionId, 'sessionId')),

    stopSession: (sessionId, options) =>
      agent.stopSession(requireText(sessionId, 'sessionId'), {
        force: isRecord(options) && options.force === true,
        confirmHostAgentEnded: isRecord(options) && options.confirmHostAgentEnded === true,
      }),
    reconnectSession: (sessionId) => agent.reconnectSession(requireText(sessionId, 'sessionId')),
    restartSession: (sessionId, options) =>
      agent.restartSession(requireText(sessionId, 'sessionId'), {
        reloadEnv: isRecord(options) && options.reloadEnv === true,
      }),
    resumeAnyway: (sessionId) => agent.resumeAnyway(requireText(sessionId, 'sessionId')),
    terminate: (sessionId) => agent.terminate(requireText(sessionId, 'sessionId')),
    closeSession: (sessionId) => agent.closeSession(requireText(sessionId, 'sessionId')),
    restoreSession: (sessionId) => agent.restoreSession(requireText(sessionId, 'sessionId')),
    deleteSession: (sessionId) => agent.deleteSession(requireText(sessionId, 'sessionId')),

    listArchived: (worktreePath, taskId) =>
      agent.listArchivedSessions(
        db
          .getAllSessionMetadata()
          .filter((row) => row.worktreePath === worktreePath && (!taskId || row.taskId === taskId)),
      ),
    listArchivedForTask: (taskId) => agent.listArchivedSessions(db.getSessionsForTask(requireText(taskId, 'taskId'))),
    listArchivedPanelChats: () =>
      agent.listArchivedSessions(db.getAllSessionMetadata().filter(({ scope }) => scope === 'panel')),
    getClaudeAccountRemovalImpact: (accountId) => agent.accountRemovalImpact(requireText(accountId, 'id')),
  }) satisfies HandlerSet<'agent'>
