import { Suspense } from 'react'
import { useFlows } from '../flows.ts'

/** The dashboard's tabs as a list, for a side bar or the drawer. */
export function VerticalDashboardTabStrip({ onNavigate }: { onNavigate: () => void }) {
  const { 'dashboard-tab-strip': DashboardTabStrip } = useFlows()
  return (
    <Suspense>{DashboardTabStrip && <DashboardTabStrip orientation="vertical" onNavigate={onNavigate} />}</Suspense>
  )
}
