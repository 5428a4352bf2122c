import { useQueryClient } from '@tanstack/react-query'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useProviderRefresh } from '#ui/providers/data/connections/refresh.ts'

/** Reads everything anew that the dashboard shows: tasks, sessions, and what the hosts have. */
export function useDashboardRefresh() {
  const queryClient = useQueryClient()
  const { refresh, isRefreshing } = useProviderRefresh()
  return {
    isRefreshing,
    refresh: () => {
      for (const queryKey of [queryKeys.tasks(), queryKeys.agentSessions()]) {
        void queryClient.invalidateQueries({ queryKey })
      }
      refresh()
    },
  }
}
