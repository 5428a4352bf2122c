import { useMemo } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useSeedStarterDashboardTabs } from '#ui/shell/frame/tabs/starter-tabs.ts'

/** Starter tabs have no earlier states to read. */
const readEarlierStates = () => ({})

/** The first tabs, wherever the person comes in. */
export function useStarterTabs(): void {
  const t = useTranslation()
  const agentGraph = useMemo(() => ({ name: t('dashboard.segment.agentGraph'), state: { view: 'graph' } }), [t])
  useSeedStarterDashboardTabs({ readEarlierStates, agentGraph })
}
