import { replaceEqualDeep, useQuery } from '@tanstack/react-query'
import { useNavigate, useRouter, useRouterState, type ParsedLocation } from '@tanstack/react-router'
import { useEffect, useState } from 'react'
import { recordOf, textOf } from '#common/json/read.ts'
import type { DashboardView } from '#common/tasks/organising.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { findSettingsPlace } from '#ui/foundation/routes/settings-place.ts'
import { createStoredValue } from '#ui/foundation/stored-value.ts'
import {
  changesOfTab,
  dashboardSearchFromTab,
  dashboardTabStateFromSearch,
  readDashboardTabState,
  resolveDashboardTab,
  sameDashboardTabState,
} from '../tabs/tab-state.ts'
import { dashboardViewsQuery, useDashboardTabs, useTabEdits } from '../tabs/use-dashboard-tabs.ts'
import { parseDashboardSearch, type DashboardSearch } from './dashboard-search.ts'
import { keepTabPanels, openItemsState, panelSearch, panelsFor } from './tab-panels.ts'
import { useDashboardRedirect } from './use-dashboard-redirect.ts'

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
  last: LastTabs = {},
): PageResolution {
  // An address that asks for nothing leads to where the person was.
  const { tab: named = last.tab } = search
  const asked = search.seg || search.viewId || named === undefined ? search : { ...search, tab: named }
  const tab = tabs && resolveDashboardTab(asked, tabs, last.byType, previousOrder)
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

interface LastTabs {
  tab?: string | undefined
  byType?: Partial<Record<DashboardView['type'], string>>
}

/** The tabs that were shown last. They are kept for the next start of the program. */
const lastTabs = createStoredValue('dashboardLastTabs', (stored): LastTabs => {
  const { tab, byType } = recordOf(stored) ?? {}
  const { tasks, todo } = recordOf(byType) ?? {}
  const [lastTasks, lastTodo] = [textOf(tasks), textOf(todo)]
  return { tab: textOf(tab), byType: { ...(lastTasks && { tasks: lastTasks }), ...(lastTodo && { todo: lastTodo }) } }
})

/** Null where another page, or the settings, are what the person sees. */
const dashboardHref = (location: ParsedLocation | undefined): string | null =>
  location?.pathname !== '/dashboard' || findSettingsPlace(location) ? null : location.href

/** Parts that are equal stay the same objects. For another list of filters, lists are filtered and counted anew. */
function createSearchSharing() {
  let last: DashboardSearch | undefined
  return (search: DashboardSearch): DashboardSearch => (last = replaceEqualDeep(last, search))
}

/** The tab that the address means, and how the person changes what it shows. Address and tab follow each other. */
export function useDashboardPage(search: DashboardSearch) {
  const { resolved } = useDashboardRedirect(search, lastTabs.read().tab !== undefined)
  const navigate = useNavigate()
  const tabs = useDashboardTabs()
  const { isError } = useQuery(dashboardViewsQuery(useBackendClient()))
  const edits = useTabEdits()
  // A deleted tab gives its neighbour in the order that there was.
  const [order, setOrder] = useState<{ tabs: typeof tabs; before: readonly string[] }>({ tabs, before: [] })
  if (order.tabs !== tabs) setOrder({ tabs, before: order.tabs?.map(({ id }) => id) ?? [] })
  const { tab, isSettled, ...resolution } = resolveDashboardPage(search, tabs, order.before, lastTabs.read())
  const [share] = useState(createSearchSharing)
  const shownSearch = share(resolution.shownSearch)

  const key = tab && !isSettled ? JSON.stringify(shownSearch) : null
  const router = useRouter()
  // `search` follows an address only once that has loaded. Null on the way to somewhere else, also if the person turns back.
  const shownHref = useRouterState({
    select: ({ location, resolvedLocation }) =>
      location.href === resolvedLocation?.href ? dashboardHref(resolvedLocation) : null,
  })
  useEffect(() => {
    // Whoever is on the way to somewhere else, or in the settings above this page, isn't called back.
    if (!resolved || key === null || shownHref === null || dashboardHref(router.latestLocation) !== shownHref) return
    void navigate({ to: '/dashboard', search: JSON.parse(key) as DashboardSearch, replace: true })
  }, [resolved, key, shownHref, navigate, router])

  const tabId = tab?.id
  const panels = isSettled ? JSON.stringify(panelSearch(openItemsState(shownSearch))) : null
  useEffect(() => {
    if (tabId !== undefined && panels !== null) keepTabPanels(tabId, JSON.parse(panels) as DashboardSearch)
  }, [tabId, panels])

  const tabType = tab?.type
  useEffect(() => {
    if (!isSettled || tabId === undefined || tabType === undefined) return
    const { tab: last, byType } = lastTabs.read()
    if (last !== tabId) lastTabs.update(() => ({ tab: tabId, byType: { ...byType, [tabType]: tabId } }))
  }, [isSettled, tabId, tabType])

  /** What the person asked for last. They may be faster than the page is drawn, and one change must not undo another. */
  function readSearch(): DashboardSearch {
    if (dashboardHref(router.latestLocation) === null) return shownSearch
    const drawn = parseDashboardSearch({ ...search })
    const latest = parseDashboardSearch(router.latestLocation.search)
    return latest.tab !== tab?.id || replaceEqualDeep(drawn, latest) === drawn ? shownSearch : latest
  }

  return {
    tab,
    /** Before, nobody knows how the tab shows its tasks. */
    hasTabs: tabs !== undefined || isError,
    /** Before, a change would give way to what the tab keeps. */
    isReady: tab !== undefined || isError,
    isSettled: isSettled || isError,
    search: shownSearch,
    readSearch,
    change: (changes: { [Field in keyof DashboardSearch]?: DashboardSearch[Field] | undefined }) => {
      const before = readSearch()
      const merged = Object.entries({ ...before, ...changes }).filter(([, value]) => value !== undefined)
      const next = Object.fromEntries(merged) as DashboardSearch
      if (tab) {
        const stateOf = (shown: DashboardSearch) => dashboardTabStateFromSearch({ ...shown, seg: tab.type })
        edits.edit(tab, changesOfTab(stateOf(before), stateOf(next)))
      }
      // Only typing is saved after a pause: a page that ends before would come back as it was.
      if (!('q' in changes)) edits.flush()
      void navigate({ to: '/dashboard', search: next, replace: true })
    },
  }
}
