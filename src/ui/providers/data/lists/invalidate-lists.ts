import { hashKey, type QueryClient, type QueryKey } from '@tanstack/react-query'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { awaitRefresh } from '../warnings/awaiting-refresh.ts'
import { resetProviderList } from './paged-list.ts'

/**
 * Reads the lists of issues and pull requests again that are in use. The list of all visible issues is left to its drop
 * token, and `spared` to whoever shows it.
 */
export function invalidateProviderLists(queryClient: QueryClient, spared?: QueryKey): void {
  const left = new Set([hashKey(queryKeys.allVisibleIssues()), ...(spared ? [hashKey(spared)] : [])])
  if (spared) void queryClient.invalidateQueries({ queryKey: spared, exact: true, refetchType: 'none' })
  for (const root of [queryKeys.issuesRoot(), queryKeys.pullRequestsRoot()]) {
    const lists = queryClient
      .getQueryCache()
      .findAll({ queryKey: root, predicate: ({ queryHash }) => !left.has(queryHash) })
    for (const list of lists) {
      resetProviderList(queryClient, list.queryKey)
      if (list.isActive()) awaitRefresh(queryClient, list.queryHash)
      void queryClient.invalidateQueries({ queryKey: list.queryKey, exact: true })
    }
  }
}
