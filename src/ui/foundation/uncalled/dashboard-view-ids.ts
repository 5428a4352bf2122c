import type { QueryClient } from '@tanstack/react-query'
import type { DashboardView } from '#common/tasks/organising.ts'
import { onQuerySuccess } from '../cache/on-query-success.ts'
import { queryKeys } from '../cache/query-keys.ts'

/** Tells the dashboard's view memory which views there are, now and after each change. */
export function watchDashboardViewsForMemory(queryClient: QueryClient, remember: (ids: string[]) => void): () => void {
  const report = () => {
    const views = queryClient.getQueryData<readonly DashboardView[]>(queryKeys.dashboardViews())
    if (views) remember(views.map(({ id }) => id))
  }
  report()
  return onQuerySuccess(queryClient, queryKeys.dashboardViews(), report)
}
