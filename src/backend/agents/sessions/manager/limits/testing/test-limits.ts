/*
 * Replaces the account lookups and quota holds of a test context with ones driven by a list of
 * limited account ids. The returned function swaps that list, and later calls of holdFor see the
 * new one at once.
 */
import type { ManagerGround } from '#backend/agents/sessions/manager/manager-ground.ts'

/** For tests: accounts of which some have used up their plan. The result changes which. */
export function limitAccounts(
  context: Pick<ManagerGround, 'launching' | 'chat'>,
  accounts: readonly { id: string }[],
  limited: readonly string[],
  releaseAt: number,
): (limited: readonly string[]) => void {
  let current = limited
  const { launching, chat } = context
  const quotaHolds = {
    ...launching.quotaHolds,
    // The slash keeps ids apart that share a beginning: 'a1' matches 'a1/x' but not 'a12/x'.
    holdFor: (_: string, slot: string) => (current.some((id) => slot.startsWith(`${id}/`)) ? { releaseAt } : null),
  }
  const logins = {
    ...launching.accounts,
    owned: (_: string, accountId: string | null) => {
      const account = accounts.find(({ id }) => id === accountId)
      return account && { ...account, label: account.id }
    },
    effectiveAccount: (_: string, accountId: string | null) => accountId,
  }
  Object.assign(launching, { quotaHolds, accounts: logins })
  Object.assign(chat, { quotaHolds, accounts: logins })
  return (next) => (current = next)
}
