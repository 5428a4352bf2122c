import type { UsageResult } from '#common/agents/usage.ts'

/** For whom a check has found no usage. */
export interface EmptyUsageCheck {
  login: string | null | undefined
  usageOwner: string | null | undefined
}

const isSame = (one: string | null | undefined, other: string | null | undefined) => (one ?? null) === (other ?? null)

/** What an account's row shows of its usage: the meters, an offer to check, that there is none, or nothing. */
export function usageChipState({
  isRead,
  usage,
  account,
  emptyCheck,
}: {
  isRead: boolean
  usage: Pick<UsageResult, 'snapshot' | 'error'> | null | undefined
  account: EmptyUsageCheck
  emptyCheck: EmptyUsageCheck | null
}): 'chip' | 'prompt' | 'unavailable' | 'disabled' {
  if (!isRead) {
    const { planBalance, quotaExhausted, usedCredits, windows = [] } = usage?.snapshot ?? {}
    const showsAnything = windows.length > 0 || planBalance || usedCredits !== undefined || quotaExhausted
    return showsAnything ? 'chip' : 'disabled'
  }
  if (usage?.snapshot ?? usage?.error) return 'chip'
  const wasEmpty =
    emptyCheck !== null && isSame(emptyCheck.login, account.login) && isSame(emptyCheck.usageOwner, account.usageOwner)
  return wasEmpty ? 'unavailable' : 'prompt'
}
