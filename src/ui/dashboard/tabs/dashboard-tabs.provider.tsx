import { useMemo, type ReactNode } from 'react'
import { automationBadges } from '#ui/foundation/automation-badges.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import type { ProviderSlot } from '#ui/foundation/slots/slots.ts'
import { DashboardTabsContext } from '#ui/shell/frame/tabs/segment-buttons.tsx'

function DashboardTabs({ children }: { children: ReactNode }) {
  const badges = usePageValue(automationBadges)
  const facts = useMemo(() => ({ tabStyle: 'plain' as const, automationBadges: badges }), [badges])
  return <DashboardTabsContext value={facts}>{children}</DashboardTabsContext>
}

export default { order: 90, Component: DashboardTabs } satisfies ProviderSlot
