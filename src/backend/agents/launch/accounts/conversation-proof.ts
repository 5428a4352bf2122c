/*
 * Asks the stores of an agent, one after the other, whether they hold a given conversation, and
 * answers with an account only if exactly one is left. Stores of accounts that share their history
 * are dropped, as they show the same conversations as the normal home. The answer is a snapshot,
 * so it carries a check to be called again before relying on it.
 */
import type { GetAdapterMap } from '#backend/agents/adapters/agent-adapter.ts'
import type { ConversationStore } from '#backend/agents/adapters/members/history.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import { SessionAccountUnknownError } from '../launch-errors.ts'
import type { AccountPlaces } from './account-places.ts'

/** Finds the account whose store holds a session's conversation. Undefined when none does, or it could be several. */
export async function proveConversationAccount(
  { getAdapterMap, accounts }: { getAdapterMap: GetAdapterMap; accounts: AccountPlaces },
  session: Pick<SessionMetadata, 'adapterId' | 'worktreePath' | 'conversationScope'> | undefined,
  conversationId: string,
): Promise<{ accountId: string | null; assertCurrent(): void } | undefined> {
  const adapter = session && conversationId ? getAdapterMap().get(session.adapterId) : undefined
  if (!session || !adapter) return undefined
  const { worktreePath, conversationScope: recorded } = session
  const holders: ConversationStore[] = []
  for (const store of accounts.storesOf(adapter.id)) {
    // A scope recorded with the session narrows the search to stores of that same scope; without
    // one, each store is asked.
    if (recorded && store.conversationScope !== recorded) continue
    const found = adapter.findExternalSession
      ? await adapter.findExternalSession(conversationId, [store], worktreePath)
      : await adapter.externalTranscripts?.locate?.(conversationId, worktreePath, store.accountId)
    if (found) holders.push(store)
  }
  // An account that shares its history sees the conversations of the program's own login.
  const [holder, other] = holders.filter(
    ({ accountId }) => !accountId || accounts.row(accountId)?.historyMode !== 'shared',
  )
  if (!holder || other) return undefined
  const { accountId, conversationScope } = holder
  return {
    accountId,
    // Throws if the account has been fenced since, or if its conversations now belong to another
    // scope, as the holder found may then be the wrong one.
    assertCurrent() {
      const isGone = accountId !== null && accounts.scopes.isFenced(accountId)
      if (isGone || accounts.conversationScope(adapter.id, accountId) !== conversationScope)
        throw new SessionAccountUnknownError()
    },
  }
}
