/*
 * Picks what an account's row shows of its usage: a meter, a badge that there is none, a button to
 * check, or nothing. The cached usage, the setting and the last check in this row go into
 * `usageChipState`, which makes the choice. Pressing the button refreshes the usage and notes for
 * whom it was checked.
 */
import { useState } from 'react'
import type { ListedAgentAccount } from '#common/agents/accounts.ts'
import { AccountUsageMeter } from '#ui/work/usage/usage-meter.tsx'
import { UsageUnavailableBadge } from '#ui/work/usage/usage-parts.tsx'
import { useAgentUsage, useUsageRefresh, useUsageSupport } from '#ui/work/usage/use-agent-usage.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { accountIdOf } from '#ui/work/agents/use-account-data.ts'
import { usageChipState, type EmptyUsageCheck } from './usage-chip-state.ts'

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
  // Kept in this component only, so the offer to check returns after a remount.
  const [emptyCheck, setEmptyCheck] = useState<EmptyUsageCheck | null>(null)
  // Identifies whose usage is meant. After a sign-in with another login it no longer equals the
  // noted check, and "unavailable" turns back into the offer to check.
  const owner = { login, usageOwner: usage?.usageOwner }
  // Noted after each successful refresh, even one that found usage; that does no harm, as
  // `usageChipState` looks at the usage first.
  const { refresh, refreshing } = useUsageRefresh(adapterId, accountId, { onSuccess: () => setEmptyCheck(owner) })
  // Must stay below the hooks, which React needs to run in the same order on each render.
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
