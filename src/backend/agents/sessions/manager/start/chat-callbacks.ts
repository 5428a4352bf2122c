/*
 * Connects what chat sessions report to the parts of the manager that act on it: the launch gate,
 * the inbox of turns, the stream, the stored metadata and the handling of limits. A session asks
 * here for leave before it launches or begins a turn, and can be kept waiting. Other callbacks
 * tell what has already happened.
 */
import { accountSlotOf } from '#backend/agents/launch/accounts.ts'
import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import type { ChatSessionCallbacks } from '#backend/agents/sessions/chat/session-callbacks.ts'
import type { ChatSession } from '#backend/agents/sessions/chat/state.ts'
import { askedBy } from '#backend/agents/sessions/messages/prompt-origins.ts'
import { storeMode } from '../records/store-mode.ts'
import { later } from '../registry/ownership.ts'
import { admitLaunch } from './admit-launch.ts'
import { stampAgentVersion } from './agent-version.ts'
import { reattachAfterLostLink } from './reattach-chat.ts'
import type { StartingRoom } from './starting-room.ts'

/** How chat sessions report to the manager. */
export function createChatCallbacks(room: StartingRoom): ChatSessionCallbacks {
  const { db, inbox, launching, limits, live, observeChats, prompts, records, stream } = room
  // The observers are spread first, so a callback named below wins over one of the same name.
  return {
    ...observeChats,
    admitLaunch({ id, initializedAdapter, accountId, pendingPrompts }) {
      return admitLaunch(room, id, initializedAdapter, { accountId, asker: askedBy(pendingPrompts) })
    },
    mayBeginTurn({ id }, waiting, onTurn) {
      const asker = askedBy(waiting)
      // Only an agent's prompt can be refused, when begin finds no room for it; onTurn is handed
      // over for that case, and the broadcast shows the changed session. For a person or an
      // automation the inbox is told, and the turn may begin at once.
      if (asker === 'person') inbox.turns.letGo(id)
      if (asker === 'automation') inbox.turns.follow(id)
      if (asker !== 'agent' || inbox.turns.begin(id, 'prompt', onTurn)) return true
      records.broadcastSession(id)
      return false
    },
    onStateChange: (session) => stream.handleChatState(ownSession(session)),
    onUpdate: (id, update, stamp) => stream.handleChatUpdate(id, update, stamp),
    onFreshConversation: (id, isUnwritten) => stream.handleFreshConversation(id, isUnwritten),
    onConversationReplaced: (session, formerId) => stream.handleReplacedConversation(ownSession(session), formerId),
    onAllowed: ({ id, allowances }) =>
      void db.updateSessionMetadata(id, { allowances: Object.fromEntries(allowances) }),
    onModeAnswered: ({ id }, modeId) => storeMode(db, id, modeId),
    onContextDelivered: prompts.noteContextDelivered,
    onAuthFailure(adapterId, accountId, message, generation) {
      // Generations are counted for each slot, so the account is first resolved to the one in
      // effect. A failure from generation 3 is ignored once the slot stands at 4.
      const slot = accountSlotOf(adapterId, launching.accounts.effectiveAccount(adapterId, accountId))
      // An agent from before the last sign-in says nothing about that one.
      if (launching.signIns.generation(slot) === generation) launching.signIns.recordNeedsSignIn(slot, message)
    },
    onHostProcessStarted(id) {
      db.markSessionHostStarted(id, true)
      // Without an object there is no run to tie a version to, so the stamp is skipped; the stored
      // mark stands either way.
      const runId = live.acp.get(id)?.originRunId
      if (runId) stampAgentVersion(room, id, runId, 'host')
    },
    onSubagentMessageLost: prompts.returnSubagentMessage,
    onLimitTurnSettled(session, cutoff, options) {
      // Stored before the decision, so the cutoff is kept even if deciding throws.
      db.setSessionLimitCutoff(session.id, cutoff)
      limits.decideAfterLimitCutoff(ownSession(session), cutoff, options)
    },
    continuesAfterLimit: limits.continuesAfterLimit,
    onTurnFailed: (session, failure) => limits.noteTurnFailed(ownSession(session), failure),
    onLinkLost: (session) => later(room, session.id, () => reattachAfterLostLink(room, ownSession(session))),
  }
}

/** Sessions know themselves as less than they are; the manager makes them all. */
const ownSession = (session: ChatSession) => session as AcpAgentSession
