import { isRecord, textOf } from '#common/json/read.ts'
import { CodedError, invalidRequest } from '#common/server/coded-error.ts'
import { isTextOrNull } from '#common/json/checks.ts'
import { SessionAccountUnknownError } from '#backend/agents/launch/launch-errors.ts'
import type { ManagerContext } from '../manager-context.ts'
import { isUnconfirmedImport } from '../records/stored-record.ts'
import { deleteStoredSession, forgetSession } from '../removal/stored-session.ts'
import { SessionNotFoundError } from '../session-errors.ts'

/** Goes on with a conversation that was begun in an agent program: one that runs there now, or a stored one. */
export async function continueConversation(context: ManagerContext, input: unknown): Promise<unknown> {
  const { db, launching, observed, terminals } = context
  const { taskId, target, worktreeId, repoId, startedFrom } = isRecord(input) ? input : {}
  if (!isTextOrNull(taskId) || !isRecord(target)) {
    throw invalidRequest('A task and an explicit live or stored conversation are required.')
  }
  if (taskId !== null && !db.getTask(taskId)) throw invalidRequest(`No task: ${taskId}`)
  if (target.kind === 'live') {
    if (taskId === null) throw invalidRequest('Select a task to bind this live conversation.')
    const sessionId = textOf(target.sessionId)
    if (!sessionId) throw invalidRequest('The selected live conversation has no Orvane session id.')
    return observed.adopt(sessionId, taskId)
  }
  const { session } = target
  if (target.kind !== 'stored' || !isRecord(session)) {
    throw invalidRequest('An explicit live or stored conversation is required.')
  }
  const { adapterId, sessionId, cwd, accountId, conversationScope } = session
  const isWhole = [adapterId, sessionId, cwd].every((member) => typeof member === 'string') && isTextOrNull(accountId)
  if (!isWhole) throw invalidRequest('The selected stored conversation is incomplete. Refresh the session list.')
  const hasStore = launching.getAdapterMap().get(adapterId as string)?.conversationStore !== undefined
  if (hasStore && !textOf(conversationScope)) throw new SessionAccountUnknownError()
  return terminals.resumeDiscoveredSession({ ...session, taskId, worktreeId, repoId, startedFrom })
}

/** Only for a session that was taken over and shows nothing yet: nothing is lost with it. */
export async function discardImportedSession(context: ManagerContext, id: string): Promise<void> {
  const { db, live, roster } = context
  const conflict = (message: string) => new CodedError('session_not_discardable', message, { kind: 'conflict' })
  const row = db.getSessionMetadata(id)
  if (!row) throw new SessionNotFoundError(id)
  if (live.has(id)) throw conflict('Cannot discard a live session.')
  if (db.getOrbiterSession(id)) throw conflict('Cannot discard an orbiter-managed session; delete it explicitly.')
  if (!isUnconfirmedImport(row)) throw conflict('This session has history and cannot be discarded.')
  deleteStoredSession(context, id, undefined)
  forgetSession(context, id)
  roster.requestSessionsChanged()
}
