/*
 * Checks an untyped request and hands it to one of two ports: a live conversation goes to
 * `observed.adopt`, a stored one to `resumeDiscoveredSession`. All checks come before the
 * handover, so a refused request changes nothing.
 */
import { SessionAccountUnknownError } from '#backend/agents/launch/launch-errors.ts'
import { isTextOrNull } from '#common/json/checks.ts'
import { isRecord, textOf } from '#common/json/read.ts'
import { invalidRequest } from '#common/server/coded-error.ts'
import type { NamingRoom } from './naming-room.ts'

/** Goes on with a conversation that was begun in an agent program, whether it still runs there or is only stored. */
export async function continueConversation(
  { db, launching, observed, resumeDiscoveredSession }: NamingRoom,
  input: unknown,
): Promise<unknown> {
  // Input that is no object is read as an empty one and fails the next check, since a missing
  // `taskId` is neither text nor null.
  const { taskId, target, worktreeId, repoId, startedFrom } = isRecord(input) ? input : {}
  if (!isTextOrNull(taskId) || !isRecord(target)) {
    throw invalidRequest('A task and an explicit live or stored conversation are required.')
  }
  if (taskId !== null && !db.getTask(taskId)) throw invalidRequest(`No task: ${taskId}`)
  if (target.kind === 'live') {
    // Null is a valid answer for a stored conversation, which may go on without a task, but not
    // for a live one.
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
  // `accountId` may be null but must be there: undefined counts as incomplete.
  const isWhole = [adapterId, sessionId, cwd].every((member) => typeof member === 'string') && isTextOrNull(accountId)
  if (!isWhole) throw invalidRequest('The selected stored conversation is incomplete. Refresh the session list.')
  const hasStore = launching.getAdapterMap().get(adapterId as string)?.conversationStore !== undefined
  if (hasStore && !textOf(conversationScope)) throw new SessionAccountUnknownError()
  // The members of the request come last and so win over members of the same name in `session`.
  return resumeDiscoveredSession({ ...session, taskId, worktreeId, repoId, startedFrom })
}
