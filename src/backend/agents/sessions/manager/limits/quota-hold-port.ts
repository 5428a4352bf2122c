/*
 * Gives the quota hold logic its view of sessions and the actions it may take on them, all drawn
 * from the one room it is created with. Questions about chats at work go to the live objects,
 * while dormant sessions are judged by their stored rows. Waits for a reset are read from the
 * database and handed to the delivery code, which works by account slot.
 */
import { accountSlotOf } from '#backend/agents/launch/accounts.ts'
import type { QuotaHoldPort } from '#backend/agents/launch/usage/session-releases.ts'
import { mayStartByItself } from '../records/resumable.ts'
import { later } from '../registry/ownership.ts'
import type { LimitsRoom } from './limits-room.ts'
import { deliverContinuationsAfterReset } from './reset-waits.ts'

export function createQuotaHoldPort(room: LimitsRoom): QuotaHoldPort {
  const { db, inbox, launching, live, reconnecting, records } = room
  return {
    getSession(id) {
      const session = live.acp.get(id)
      if (!session) return undefined
      return {
        // A getter, so that whoever keeps this object reads the session's present state and not
        // the one at lookup.
        get state() {
          return session.state
        },
        get hasExitedOrbiterAgent() {
          return session.hasExitedOrbiterAgent
        },
        hasAgentProcess: () => session.hasAgentProcess(),
        hasParkedPrompts: () => session.hasParkedPrompts(),
        applyQuotaHold: (hold) => session.applyQuotaHold(hold),
        releaseQuotaHold(reason, detail) {
          session.releaseQuotaHold({ onReset: reason === 'reset', reason: detail ?? reason })
          // Read after the release and before the deferred call, so the inbox hears of the state
          // that the release itself left, even if the session has moved on by then.
          const { state, quietLanding: landedQuietly } = session
          later(room, id, () => inbox.stateChanged(id, { state, landedQuietly }))
        },
      }
    },
    // Parked prompts decide only where quotaHoldState is null or undefined.
    listWaitingChats: () =>
      [...live.acp.values()].filter((chat) => chat.quotaHoldState ?? chat.hasParkedPrompts()).map(({ id }) => id),
    mayGoOn(id, onTurn) {
      const mayBegin = inbox.turns.begin(id, 'reset', onTurn)
      if (!mayBegin) records.broadcastSession(id)
      return mayBegin
    },
    isResumableDormant(id) {
      const row = live.has(id) ? undefined : db.getSessionMetadata(id)
      // A live session has no row here and so never counts as dormant.
      if (!row || row.lastState === 'terminated' || !mayStartByItself(room, row)) return false
      return db.getSessionPendingPrompts(id).length > 0
    },
    reconnectSession: (id) => reconnecting.requestReconnect(id),
    sessionScope(id) {
      // Not the live object: after a failed move to another account it still has that one.
      const session = db.getSessionMetadata(id)
      if (!session) return null
      const { adapterId, accountId } = session
      return { adapterId, accountId: launching.accounts.effectiveAccount(adapterId, accountId) }
    },
    getQuotaHeldSessions: () => db.getQuotaHeldSessions(),
    // Rows whose cutoff has no continueAtReset drop out through the empty array.
    listResetWaits: () =>
      db
        .getSessionResetWaits()
        .flatMap(({ sessionId, cutoff: { continueAtReset: hold } }) => (hold ? [{ sessionId, ...hold }] : [])),
    continueResetWaits: ({ adapterId, accountId }) =>
      deliverContinuationsAfterReset(room, adapterId, accountSlotOf(adapterId, accountId)),
  }
}
