/*
 * Puts the dashboard's tabs and segment buttons in one row of the top bar, if DashboardTabsContext
 * asks for it there and the dashboard-tab-strip flow exists.
 */
import { Suspense, use } from 'react'
import { useCompactLayout } from '#ui/foundation/compact-layout.ts'
import type { TopBarSlot } from '#ui/foundation/slots/slots.ts'
import { useFlows } from '../flows.ts'
import { ShedStage } from '../top-bar/shed.tsx'
import { DashboardSegmentButtons, DashboardTabsContext } from './segment-buttons.tsx'
import styles from './tabs.module.css'

function DashboardTabRow() {
  const { 'dashboard-tab-strip': DashboardTabStrip } = useFlows()
  // Without a provider both values are undefined and no row is drawn. The condition below asks
  // useCompactLayout first, since a hook behind a short circuit would be skipped in some renders.
  const { tabStyle, inTopBar } = use(DashboardTabsContext) ?? {}
  // On a phone the tabs stand in the drawer.
  if (useCompactLayout() || !DashboardTabStrip || !tabStyle || !inTopBar) return null
  return (
    <ShedStage value={0}>
      <div data-dashboard-tab-row data-tab-style={tabStyle} className={styles.row}>
        <div className={styles.strip}>
          <Suspense>
            <DashboardTabStrip orientation="horizontal" />
          </Suspense>
        </div>
        <DashboardSegmentButtons tabStyle={tabStyle} />
      </div>
    </ShedStage>
  )
}

export default { side: 'start', order: 30, Component: DashboardTabRow } satisfies TopBarSlot
