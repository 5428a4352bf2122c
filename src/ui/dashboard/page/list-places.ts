import type { AnyRouter } from '@tanstack/react-router'
import type { DashboardView } from '#common/tasks/organising.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { contextOf } from '#ui/foundation/routes/page-context.ts'
import { showsGraph } from '../tabs/tab-state.ts'
import type { DashboardSearch } from './dashboard-search.ts'

/** What the address of the dashboard says; nothing while another page is shown. */
export const shownSearch = ({ latestLocation }: AnyRouter): DashboardSearch | undefined =>
  latestLocation.pathname === '/dashboard' ? (latestLocation.search as DashboardSearch) : undefined

/** Whether an address shows a list, beside which panels can stand. */
export const showsList = ({ seg, view, session }: DashboardSearch): boolean =>
  (seg === 'tasks' || seg === 'todo') && view !== 'graph' && session === undefined

/** Whether an address that asks for tasks leads to a list of them. */
export function hasTaskList(router: AnyRouter): boolean {
  const views = contextOf(router).queryClient.getQueryData<readonly DashboardView[]>(queryKeys.dashboardViews()) ?? []
  const { tab, view } = shownSearch(router) ?? {}
  // What the person has just changed of the shown tab may not be saved yet.
  const isGraph = (each: DashboardView) => (each.id === tab && view !== undefined ? view === 'graph' : showsGraph(each))
  return views.length === 0 || views.some((each) => each.type === 'tasks' && !isGraph(each))
}
