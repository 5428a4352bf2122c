import { useNavigate } from '@tanstack/react-router'
import { useEffect } from 'react'
import type { TaskRowContext } from '#common/task-query/match.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { pendingLanding } from '../lists/navigation/landing.ts'
import { applyDashboardFilters } from '../model/search/task-filters.ts'
import type { DashboardTaskRow } from '#ui/tasks/rows/task-rows.ts'
import { dashboardSearchFromTab, readDashboardTabState, showsGraph } from '../tabs/tab-state.ts'
import { useDashboardTabs } from '../tabs/use-dashboard-tabs.ts'
import { taskToReveal } from './reveal-task.ts'
import { readTabPanels } from './tab-panels.ts'

interface RevealingList {
  /** Undefined until they are known, and while the list changes to another tab or search. */
  rows: readonly DashboardTaskRow[] | undefined
  /** What the list draws, once nothing covers it. */
  isListed: (taskId: string) => boolean
  isCovered: boolean
  /** Takes away what covers the list. */
  uncover: () => void
  context: TaskRowContext
  /** Ends the search that leaves the task out; null where none does. */
  clearSearch: (() => void) | null
}

/** Leads to the row of a task that was asked for: in this tab, or else in another one that lists it. */
export function useRevealedTask({ rows, isListed, isCovered, uncover, context, clearSearch }: RevealingList): void {
  const taskId = usePageValue(taskToReveal)
  const navigate = useNavigate()
  const tabs = useDashboardTabs()
  // Each step changes what is drawn, and the next one begins there.
  useEffect(() => {
    if (taskId === null || !rows) return
    if (isCovered) return uncover()
    const row = rows.find(({ id }) => id === taskId)
    if (row && isListed(taskId)) pendingLanding.set({ id: taskId, focus: true, locate: true, reveals: true })
    else if (row && clearSearch) {
      const other = tabs?.find((tab) => {
        if (tab.type !== 'tasks' || showsGraph(tab)) return false
        const search = readDashboardTabState(tab.type, tab.state)
        return applyDashboardFilters([row], { search, context }).length > 0
      })
      if (!other) return clearSearch()
      return void navigate({
        to: '/dashboard',
        search: { ...dashboardSearchFromTab(other), ...readTabPanels(other.id) },
      })
    }
    taskToReveal.set(null)
  })
}
