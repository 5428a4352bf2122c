import { commitTerminalState } from '../states/commit.ts'
import type { TerminalServices, TerminalSession } from '../terminal-session.ts'

/** Whether an id can be used. Ids come from programs, and go on to command lines and into file names. */
export const isWellFormedId = (id: string): boolean => /^\w[\w.:-]{0,127}$/.test(id)

/**
 * The sessions that hold a conversation. Holding it is the only claim to it, and ends when the holder's process can no
 * longer run.
 */
export function listHolders({ sessions }: TerminalServices, adapterId: string, conversationId: string) {
  return [...sessions.values()].filter(
    (session) =>
      session.platformSessionId === conversationId &&
      session.adapterId === adapterId &&
      !session.run.resources.disposed,
  )
}

/** Whether another session of the same store holds the conversation. Two stores may each have one of the same id. */
export const isClaimedByAnother = (session: TerminalSession, conversationId: string): boolean =>
  listHolders(session.services, session.adapterId, conversationId).some(
    (holder) => holder !== session && holder.conversationScope === session.conversationScope,
  )

export function startTranscriptFeed(session: TerminalSession, { newProcess = false } = {}): void {
  const { id, adapterId, accountId, worktreePath, state, platformSessionId: conversationId, services } = session
  if (!conversationId) return
  const resumedByFreshLaunch = session.transcriptPredatesLaunch
  session.transcriptPredatesLaunch = false
  try {
    const facts = { id, adapterId, conversationId, worktreePath, accountId, state }
    services.manager().bindTerminalConversation({ ...facts, newProcess, resumedByFreshLaunch })
  } catch (err) {
    services.logger.warn('the transcript of a terminal session is not followed', { sessionId: id, err })
  }
}

export function stopIdentitySearch({ id, run, services }: TerminalSession): void {
  run.terminalIdentity = undefined
  run.timers.clear('identity-listing')
  services.bindTurns.release(id)
}

/** Gives the session its conversation. False when another session holds it. */
export function bindConversation(session: TerminalSession, conversationId: string): boolean {
  const { id, platformSessionId: before, services } = session
  if (!isWellFormedId(conversationId) || isClaimedByAnother(session, conversationId)) return false
  session.hookBoundPlatformId = true
  session.run.awaitsFirstIdOfRun = false
  if (conversationId === before) return true
  if (before) {
    session.lastSentAt = session.lastReceivedAt = session.promptCache = undefined
    session.label = session.adapterName
    session.run.observed = { ...session.run.observed, contextWindow: undefined, cost: undefined }
    services.db.clearSessionLastSentReceived(id)
    services.manager().handleFreshConversation(id)
  }
  holdConversation(session, conversationId)
  return true
}

/** Notes that the program goes on with the same conversation under a new id. */
export function continueInNewConversation(
  session: TerminalSession,
  toPlatformSessionId: string,
  pid?: number,
): boolean {
  const { id: sessionId, adapterId, platformSessionId: fromPlatformSessionId, priorPlatformIds, services } = session
  const isNew = ![fromPlatformSessionId, ...priorPlatformIds].includes(toPlatformSessionId)
  if (!fromPlatformSessionId || !isNew || !isWellFormedId(toPlatformSessionId)) return false
  if (isClaimedByAnother(session, toPlatformSessionId)) return false
  session.hookBoundPlatformId = true
  session.run.knownPid = pid
  session.pendingContinuation = undefined
  const fields = { sessionId, fromPlatformSessionId, toPlatformSessionId }
  services.logger.info('terminal session continued in a new conversation', fields)
  const owner = { orvaneSessionId: sessionId, taskId: session.taskId }
  services.hooks.foldContinuedConversation(adapterId, toPlatformSessionId, owner)
  holdConversation(session, toPlatformSessionId)
  return true
}

function holdConversation(session: TerminalSession, conversationId: string): void {
  const { id, platformSessionId: before, priorPlatformIds, services } = session
  stopIdentitySearch(session)
  session.platformSessionId = conversationId
  session.priorPlatformIds = [...priorPlatformIds, ...(before ? [before] : [])].filter(
    (each) => each !== conversationId,
  )
  services.db.setSessionPriorPlatformIds(id, [...session.priorPlatformIds])
  commitTerminalState(session)
  startTranscriptFeed(session)
}

/**
 * Follows the conversation that a status line names, but only during a turn: at rest, the person may only be looking at
 * it.
 */
export function takeStatusLineConversation(session: TerminalSession, named: { id: string; turnActive: boolean }): void {
  const { id: sessionId, adapter, platformSessionId: from, conversationScope, services } = session
  const { id: to, turnActive } = named
  if (!turnActive) return void (session.declinedStatusLineConversation = undefined)
  if (!isWellFormedId(to) || to === from || to === session.declinedStatusLineConversation) return
  const isResumedByAnother = services.db
    .getSessionsByResumeHandle(adapter.id, to)
    .some(
      (row) =>
        row.id !== sessionId &&
        !row.archived &&
        (!adapter.conversationStore || row.conversationScope === conversationScope),
    )
  if (isResumedByAnother || !bindConversation(session, to)) return void (session.declinedStatusLineConversation = to)
  const fields = { sessionId, adapterId: adapter.id, from, to }
  services.logger.info('terminal session took its conversation from the status line', fields)
}
