/*
 * Gives everything below it the facts that dashboard tabs are drawn by: their style, whether they
 * stand in the top bar, and the automation badges. Two settings and a page value are joined into
 * one context value.
 */
import { useMemo, type ReactNode } from 'react'
import { automationBadges } from '#ui/foundation/automation-badges.ts'
import { tabPlacements, tabStyles } from '#contract/settings/choices.ts'
import { useChoiceSetting } from '#ui/foundation/settings/app-settings.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import type { ProviderSlot } from '#ui/foundation/slots/slots.ts'
import { DashboardTabsContext } from '#ui/shell/frame/tabs/segment-buttons.tsx'

function DashboardTabs({ children }: { children: ReactNode }) {
  const badges = usePageValue(automationBadges)
  const [style] = useChoiceSetting('dashboard.tabStyle', tabStyles, 'folder')
  const [placement] = useChoiceSetting('dashboard.tabPlacement', tabPlacements, 'row')
  // Keeps the same object until one of the three changes, else each render would also render all
  // readers of the context.
  const facts = useMemo(
    () => ({
      tabStyle: style === 'folder' ? ('folder' as const) : ('plain' as const),
      inTopBar: placement === 'row',
      automationBadges: badges,
    }),
    [style, placement, badges],
  )
  return <DashboardTabsContext value={facts}>{children}</DashboardTabsContext>
}

export default { order: 90, Component: DashboardTabs } satisfies ProviderSlot
