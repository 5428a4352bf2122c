/*
 * Connects what chat sessions report with the manager's handlers. `createChatCallbacks` binds them
 * to one context, so they work on the same database and live sessions. Some reports carry the
 * session itself, others only its id, by which the live session is looked up where it is needed.
 */
import { accountSlotOf } from '#backend/agents/launch/accounts.ts'
import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import type { ChatSessionCallbacks } from '#backend/agents/sessions/chat/session-callbacks.ts'
import type { ChatSession } from '#backend/agents/sessions/chat/state.ts'
import { decideAfterLimitCutoff } from '../limits/limit-decisions.ts'
import { noteTurnFailed } from '../limits/turn-retries.ts'
import type { ManagerContext } from '../manager-context.ts'
import { stampAgentVersion } from '../start/agent-version.ts'
import { reattachAfterLostLink } from '../start/reattach-chat.ts'
import { handleFreshConversation } from './fresh-conversation.ts'
import { handleChatState } from './handle-state.ts'
import { handleChatUpdate } from './handle-update.ts'

/** How chat sessions report to the manager. */
export function createChatCallbacks(context: ManagerContext): ChatSessionCallbacks {
  const { db, launching, observeChats } = context
  // The observers are spread first, so a handler below replaces an observer of the same name.
  return {
    ...observeChats,
    onStateChange: (session) => handleChatState(context, ownSession(session)),
    onUpdate: (id, update, stamp) => handleChatUpdate(context, id, update, stamp),
    onFreshConversation: (id, isUnwritten) => handleFreshConversation(context, id, isUnwritten),
    onAuthFailure(adapterId, accountId, _message, generation) {
      // If an agent of generation 3 fails when the slot is already at 4, nothing is recorded; if
      // the slot is still at 3, it is marked as needing a sign-in.
      const slot = accountSlotOf(adapterId, launching.accounts.effectiveAccount(adapterId, accountId))
      // An agent from before the last sign-in says nothing about that one.
      if (launching.signIns.generation(slot) === generation) launching.signIns.recordNeedsSignIn(slot)
    },
    onHostProcessStarted(id) {
      db.markSessionHostStarted(id, true)
      // A session that is no longer live, or has no run id, keeps the mark but gets no version
      // stamp.
      const runId = context.live.acp.get(id)?.originRunId
      if (runId) stampAgentVersion(context, id, runId, 'host')
    },
    onLimitTurnSettled(session, cutoff, options) {
      // The cutoff is stored first, so the row already holds it when the decision is made.
      db.setSessionLimitCutoff(session.id, cutoff)
      decideAfterLimitCutoff(context, ownSession(session), cutoff, options)
    },
    onTurnFailed: (session, failure) => noteTurnFailed(context, ownSession(session), failure),
    onLinkLost: (session) => reattachAfterLostLink(context, ownSession(session)),
  }
}

/** Sessions know themselves as less than they are; the manager makes them all. */
const ownSession = (session: ChatSession) => session as AcpAgentSession
