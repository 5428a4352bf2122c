import { useState } from 'react'
import type { ListedAgentAccount } from '#common/agents/accounts.ts'
import type { UsageResult } from '#common/agents/usage.ts'
import { AccountUsageMeter } from '#ui/agents/usage/usage-meter.tsx'
import { UsageUnavailableBadge } from '#ui/agents/usage/usage-parts.tsx'
import { useAgentUsage, useUsageRefresh, useUsageSupport } from '#ui/agents/usage/use-agent-usage.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { accountIdOf } from '#ui/session/view/accounts/use-account-data.ts'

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

interface AccountUsageProps {
  account: ListedAgentAccount
  accountName: string
  onSignIn: () => void
}

export function AccountUsage({ account, accountName, onSignIn }: AccountUsageProps) {
  const t = useTranslation()
  const { baseAdapterId: adapterId, login } = account
  const accountId = accountIdOf(account)
  const { supportsUsage, usageEnabled } = useUsageSupport([adapterId])
  const isSupported = supportsUsage(adapterId)
  const { data: usage, isPending } = useAgentUsage(adapterId, accountId, isSupported, 'cached')
  const [emptyCheck, setEmptyCheck] = useState<EmptyUsageCheck | null>(null)
  const owner = { login, usageOwner: usage?.usageOwner }
  const { refresh, refreshing } = useUsageRefresh(adapterId, accountId, { onSuccess: () => setEmptyCheck(owner) })
  if (!isSupported || isPending) return null
  switch (usageChipState({ isRead: usageEnabled, usage, account: owner, emptyCheck })) {
    case 'chip':
      return <AccountUsageMeter {...{ adapterId, accountId, accountName, onSignIn }} />
    case 'unavailable':
      return <UsageUnavailableBadge />
    case 'disabled':
      return null
    case 'prompt':
      return (
        <Button size="sm" variant="quiet" loading={refreshing} onClick={refresh}>
          {t('settings.agents.checkUsage')}
        </Button>
      )
  }
}
