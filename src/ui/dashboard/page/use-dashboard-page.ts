import { useNavigate } from '@tanstack/react-router'
import { useEffect, useState } from 'react'
import type { DashboardView } from '#common/tasks/organising.ts'
import {
  dashboardSearchFromTab,
  dashboardTabStateFromSearch,
  readDashboardTabState,
  resolveDashboardTab,
  sameDashboardTabState,
} from '../tabs/tab-state.ts'
import { useDashboardTabs, useTabEdits } from '../tabs/use-dashboard-tabs.ts'
import type { DashboardSearch } from './dashboard-search.ts'
import { keepTabPanels, openItemsState, panelSearch, panelsFor } from './tab-panels.ts'

export interface PageResolution {
  tab: DashboardView | undefined
  /** The address says what the tab keeps. */
  isSettled: boolean
  /** What the lists show. */
  shownSearch: DashboardSearch
}

export function resolveDashboardPage(
  search: DashboardSearch,
  tabs: readonly DashboardView[] | undefined,
  previousOrder: readonly string[],
): PageResolution {
  const tab = tabs && resolveDashboardTab(search, tabs, {}, previousOrder)
  if (!tab) return { tab: undefined, isSettled: false, shownSearch: search }
  const said = dashboardTabStateFromSearch({ ...search, seg: tab.type })
  const isSettled =
    search.tab === tab.id &&
    search.viewId === undefined &&
    sameDashboardTabState(said, readDashboardTabState(tab.type, tab.state))
  if (isSettled) return { tab, isSettled, shownSearch: search }
  const { session } = search
  const open = session === undefined ? panelsFor(tab.id, search) : { session }
  return { tab, isSettled, shownSearch: { ...dashboardSearchFromTab(tab), ...open } }
}

/** The tab that the address means, and how the person changes what it shows. Address and tab follow each other. */
export function useDashboardPage(search: DashboardSearch) {
  const navigate = useNavigate()
  const tabs = useDashboardTabs()
  const edits = useTabEdits()
  // A deleted tab gives its neighbour in the order that there was.
  const [order, setOrder] = useState<{ tabs: typeof tabs; before: readonly string[] }>({ tabs, before: [] })
  if (order.tabs !== tabs) setOrder({ tabs, before: order.tabs?.map(({ id }) => id) ?? [] })
  const { tab, isSettled, shownSearch } = resolveDashboardPage(search, tabs, order.before)

  const key = tab && !isSettled ? JSON.stringify(shownSearch) : null
  useEffect(() => {
    if (key !== null) void navigate({ to: '/dashboard', search: JSON.parse(key) as DashboardSearch, replace: true })
  }, [key, navigate])

  const tabId = tab?.id
  const panels = isSettled ? JSON.stringify(panelSearch(openItemsState(shownSearch))) : null
  useEffect(() => {
    if (tabId !== undefined && panels !== null) keepTabPanels(tabId, JSON.parse(panels) as DashboardSearch)
  }, [tabId, panels])

  return {
    tab,
    search: shownSearch,
    change: (changes: { [Field in keyof DashboardSearch]?: DashboardSearch[Field] | undefined }) => {
      const merged = Object.entries({ ...shownSearch, ...changes }).filter(([, value]) => value !== undefined)
      const next = Object.fromEntries(merged) as DashboardSearch
      if (tab) edits.edit(tab, dashboardTabStateFromSearch({ ...next, seg: tab.type }))
      void navigate({ to: '/dashboard', search: next, replace: true })
    },
  }
}
