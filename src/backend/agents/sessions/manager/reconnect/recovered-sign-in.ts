/*
 * Clears the sign-in failures of one account once it works again. One account test serves both the
 * live sessions, whose ids go back to the caller, and the failures held in the records, which are
 * dropped here.
 */
import { accountSlotOf } from '#backend/agents/launch/accounts.ts'
import type { ReconnectingRoom } from './reconnecting-room.ts'

/**
 * Forgets failures for want of a sign-in, because the account is signed in again. Answers the live sessions that rest
 * on one.
 */
export function releaseSignInBlocks(
  { db, launching, live, logger, records, roster }: ReconnectingRoom,
  adapterId: string,
  accountId: string | null,
): string[] {
  // Compares slots, not stored ids: two sessions with different accountId values still match when
  // effectiveAccount leads both to one slot.
  const slotOf = (agent: string, account: string | null) =>
    accountSlotOf(agent, launching.accounts.effectiveAccount(agent, account))
  const slot = slotOf(adapterId, accountId)
  const isOfAccount = (session: { adapterId: string; accountId: string | null } | undefined) =>
    session?.adapterId === adapterId && slotOf(adapterId, session.accountId) === slot

  const blocked = live.values().filter((session) => session.lastError?.code === 'auth_failed' && isOfAccount(session))
  const sessionIds = blocked.map(({ id }) => id)
  // Without a stored row the test gets undefined and answers false.
  const hasCleared = records.dropSignInFailures((id) => isOfAccount(db.getSessionMetadata(id)))
  if (sessionIds.length > 0) {
    logger.info('auth recovered: respawning sessions blocked on authentication', { adapterId, accountId, sessionIds })
  }
  if (hasCleared || sessionIds.length > 0) roster.requestSessionsChanged()
  return sessionIds
}
