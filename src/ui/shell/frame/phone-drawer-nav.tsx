/*
 * Stacks the tab strip, the segment buttons and the contents of the phone-drawer flow in one
 * navigation landmark, and gives all three the same onNavigate, so each can tell the drawer that
 * the person has chosen something.
 */
import { Suspense } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useFlows } from './flows.ts'
import styles from './frame.module.css'
import { DashboardSegmentButtons } from './tabs/segment-buttons.tsx'
import { VerticalDashboardTabStrip } from './tabs/vertical-tab-strip.tsx'

/** The dashboard's tabs, and below them what stands beside the page in a wide window. */
export function PhoneDrawerNav({ onNavigate }: { onNavigate: () => void }) {
  const t = useTranslation()
  // Undefined without such a flow; the tabs and segment buttons then stand alone.
  const { 'phone-drawer': Contents } = useFlows()
  return (
    <nav aria-label={t('phone.drawer.nav')} className={styles.drawerNav}>
      <VerticalDashboardTabStrip onNavigate={onNavigate} />
      <DashboardSegmentButtons tabStyle="plain" onNavigate={onNavigate} />
      <Suspense>{Contents && <Contents onNavigate={onNavigate} />}</Suspense>
    </nav>
  )
}
