import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { SelectableAccount } from '../ports/selectable-accounts.ts'
import { AccountMoveRefusedError } from '../session-errors.ts'
import type { LimitsRoom } from './limits-room.ts'

type Conversation = Pick<SessionMetadata, 'adapterId' | 'accountId'>

/** The other accounts that could go on with a conversation: those that find it where this one keeps it. */
export function moveOptionsOf(
  { accounts, launching }: Pick<LimitsRoom, 'accounts' | 'launching'>,
  { adapterId, accountId }: Conversation,
): SelectableAccount[] {
  const logins = launching.accounts
  if (!launching.getAdapterMap().get(adapterId)?.supportsMultiAccount) return []
  const from = logins.effectiveAccount(adapterId, accountId)
  const scope = logins.conversationScope(adapterId, from)
  return accounts
    .list(adapterId)
    .filter(({ id, isReady }) => isReady && id !== from && logins.conversationScope(adapterId, id) === scope)
}

/** Answers the account that a request for `accountId` means. Fails unless it is ready to take the conversation. */
export async function checkAccountMove(
  room: LimitsRoom,
  conversation: Conversation,
  accountId: string | null,
): Promise<string | null> {
  const { adapterId } = conversation
  const { accounts } = room.launching
  if (accountId !== null && !accounts.owned(adapterId, accountId)) throw new AccountMoveRefusedError()
  const target = accounts.effectiveAccount(adapterId, accountId)
  if (target === accounts.effectiveAccount(adapterId, conversation.accountId)) return target
  const isOffered = () => moveOptionsOf(room, conversation).some(({ id }) => id === target)
  // People sign in to an account in order to go on with it.
  if (!isOffered()) await room.accounts.readLogin(adapterId, target)
  if (!isOffered()) throw new AccountMoveRefusedError()
  await accounts.awaitReady(adapterId, target)
  return target
}
