/*
 * Clears the remembered sign-in failures of an account and reconnects the live sessions that were
 * stopped by one. Both are matched by account slot, and the list of sessions is published anew if
 * either was found.
 */
import { accountSlotOf } from '#backend/agents/launch/accounts.ts'
import type { ManagerContext } from '../manager-context.ts'
import { requestReconnect } from '../reconnect/reconnect-session.ts'

/** An account is signed in again: starts the sessions that rest on the missing sign-in. */
export function noteSignInRecovered(context: ManagerContext, adapterId: string, accountId: string | null): void {
  const { db, launching, live, logger, memory, roster } = context
  // Two account ids that resolve to the same effective account count as one here.
  const slotOf = (agent: string, account: string | null) =>
    accountSlotOf(agent, launching.accounts.effectiveAccount(agent, account))
  const slot = slotOf(adapterId, accountId)
  const isOfAccount = (session: { adapterId: string; accountId: string | null } | undefined) =>
    session?.adapterId === adapterId && slotOf(adapterId, session.accountId) === slot

  const blocked = live.values().filter((session) => session.lastError?.code === 'auth_failed' && isOfAccount(session))
  const sessionIds = blocked.map(({ id }) => id)
  let hasCleared = false
  for (const errors of [memory.spawnErrors, memory.setAsideErrors]) {
    const ofSignIn = [...errors].filter(([, { code }]) => code === 'auth_failed').map(([id]) => id)
    for (const id of ofSignIn.filter((failed) => isOfAccount(db.getSessionMetadata(failed)))) {
      errors.delete(id)
      // When the current error is cleared, the one set aside for the session goes too, whatever
      // its code. The other way round, the current error stays.
      if (errors === memory.spawnErrors) memory.setAsideErrors.delete(id)
      hasCleared = true
    }
  }

  if (sessionIds.length > 0) {
    logger.info('auth recovered: respawning sessions blocked on authentication', { adapterId, accountId, sessionIds })
  }
  for (const id of sessionIds) {
    // Marked before the request and unmarked here only if it fails. The requests aren't awaited,
    // so one failure doesn't hold up the others.
    memory.recoveringSignIns.add(id)
    requestReconnect(context, id, undefined, { fromAuthRecovery: true }).catch((err: unknown) => {
      memory.recoveringSignIns.delete(id)
      logger.warn('auth recovered: respawn failed', { sessionId: id, err })
      roster.requestSessionsChanged()
    })
  }
  if (hasCleared || sessionIds.length > 0) roster.requestSessionsChanged()
}
