import type { IssueSort } from '#common/providers/search-criteria.ts'
import type { AzureRestContext } from '../rest/rest-context.ts'
import { queryWorkItemIds } from '../rest/work-item-requests.ts'
import { searchPartitionedWorkItemIds } from '../wiql/partitions.ts'

/** The ids of matching work items, in their order. One id beyond `workItemSearchLimit` tells that there are more. */
export const findWorkItemIds = (
  rest: AzureRestContext,
  namespace: string,
  queries: readonly string[],
  sort: IssueSort | undefined,
): Promise<number[]> =>
  searchPartitionedWorkItemIds(
    queries,
    sort,
    true,
    (query, top, asOf) => queryWorkItemIds(rest, namespace, query, top, asOf),
    rest.signal,
  )
