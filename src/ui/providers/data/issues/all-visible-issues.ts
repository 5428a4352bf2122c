import { replaceEqualDeep, type QueryClient } from '@tanstack/react-query'
import type { AllVisibleIssuePage } from '#common/providers/read-answers.ts'
import type { AllVisibleToken } from '#common/providers/read-health.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { isPagedList, resetProviderList, type PagedList } from '../lists/paged-list.ts'

type AllVisibleList = PagedList<AllVisibleIssuePage>

/** The last change that outdated the list, for each page. */
const dropTokens = new WeakMap<QueryClient, AllVisibleToken>()

const isOlderThan =
  (token: AllVisibleToken) =>
  ({ readToken, superseded }: AllVisibleIssuePage): boolean =>
    superseded === true || (readToken !== undefined && readToken < token)

/** The list's structural sharing: an answer that was overtaken by a change doesn't replace what came after it. */
export const shareAllVisibleList =
  (queryClient: QueryClient) =>
  (previous: unknown, next: unknown): unknown => {
    const token = dropTokens.get(queryClient)
    const isOutdated =
      token !== undefined && isPagedList(next) && (next as AllVisibleList).pages.some(isOlderThan(token))
    return isOutdated && previous !== undefined ? previous : replaceEqualDeep(previous, next)
  }

/** Reads the list anew unless it was read after the change that made the token. Until that is done, its rows stay. */
export function dropAllVisibleBefore(queryClient: QueryClient, token: unknown): void {
  if (typeof token !== 'number' || token <= (dropTokens.get(queryClient) ?? 0)) return
  dropTokens.set(queryClient, token)
  const queryKey = queryKeys.allVisibleIssues()
  const list = queryClient.getQueryData<AllVisibleList>(queryKey)
  if (list && !list.pages.some(isOlderThan(token))) return
  resetProviderList(queryClient, queryKey)
  void queryClient.invalidateQueries({ queryKey, exact: true })
}
