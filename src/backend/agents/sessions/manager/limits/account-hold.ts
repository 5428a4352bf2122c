import { accountSlotOf } from '#backend/agents/launch/accounts.ts'
import type { QuotaHold } from '#common/session/pending-prompts.ts'
import type { LimitsRoom } from './limits-room.ts'

interface OfAccount {
  adapterId: string
  accountId: string | null
}

/** The key under which the session's account is known to those who watch its usage. */
export const slotOf = ({ launching }: Pick<LimitsRoom, 'launching'>, { adapterId, accountId }: OfAccount) =>
  accountSlotOf(adapterId, launching.accounts.effectiveAccount(adapterId, accountId))

/** The limit that the session's account has used up; null while it may work. */
export const accountHoldOf = (room: Pick<LimitsRoom, 'launching'>, session: OfAccount): QuotaHold | null =>
  room.launching.quotaHolds.holdFor(session.adapterId, slotOf(room, session))

/** When the account can work again, in milliseconds; null when nobody knows. */
export const releaseTimeOf = (room: Pick<LimitsRoom, 'launching'>, session: OfAccount | undefined) =>
  (session && accountHoldOf(room, session)?.releaseAt) ?? null
