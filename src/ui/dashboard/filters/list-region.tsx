import type { ReactNode } from 'react'

/** The panel that the selected tab controls. */
export const tabPanelId = 'dashboard-tabpanel'
export const tabElementId = (tabId: string): string => `dashboard-tab-${tabId}`

interface DashboardListRegionProps {
  label: string
  /** Missing while there are no tabs. */
  tabId: string | undefined
  children: ReactNode
}

/** What a tab shows, for whoever goes from tab to content by landmarks. It has no box of its own. */
export const DashboardListRegion = ({ label, tabId, children }: DashboardListRegionProps) => (
  <div
    {...(tabId === undefined
      ? { role: 'region' }
      : { role: 'tabpanel', id: tabPanelId, 'aria-labelledby': tabElementId(tabId) })}
    aria-label={label}
    data-dashboard-find=""
    style={{ display: 'contents' }}
  >
    {children}
  </div>
)
