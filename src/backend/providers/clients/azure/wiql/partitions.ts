import { throwIfCancelled } from '#common/async/cancellation.ts'
import type { IssueSort } from '#common/providers/search-criteria.ts'
import { buildRankingQuery } from './work-item-query.ts'

/** The most work items that a search serves. WIQL itself fails above 20,000. */
export const workItemSearchLimit = 10_000

/** The most ids that a search reads. The one beyond the limit tells that there are more. */
const cap = workItemSearchLimit + 1
const rankingWindow = 200

export interface WorkItemIdsResult {
  ids: number[]
  /** The time at which the server answered the query. */
  asOf: string | undefined
}

export type WorkItemQueryRunner = (query: string, top: number, asOf?: string) => Promise<WorkItemIdsResult>

const snapshotPattern = /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}:\d{2}(?:\.\d{1,7})?(?:Z|[+-]\d{2}:\d{2})$/

/** Whether a text is a valid date. It becomes part of a WIQL query, so nothing else may pass. */
export function isSnapshotDate(value: unknown): value is string {
  return typeof value === 'string' && snapshotPattern.test(value) && !Number.isNaN(Date.parse(value))
}

const distinct = (ids: readonly number[]) => [...new Set(ids)].slice(0, cap)

/**
 * Searches with several queries. All of them ask for the state at the moment of the first, so that a work item that
 * moves meanwhile is neither lost nor found twice. Unranked results have no useful order, which is enough for counting.
 */
export async function searchPartitionedWorkItemIds(
  partitions: readonly string[],
  sort: IssueSort | undefined,
  ranked: boolean,
  run: WorkItemQueryRunner,
  signal?: AbortSignal,
): Promise<number[]> {
  const [firstPartition, ...others] = partitions
  if (firstPartition === undefined) return []
  throwIfCancelled(signal)
  const first = await run(firstPartition, cap)
  throwIfCancelled(signal)
  let merged = distinct(first.ids)
  if (others.length === 0) return merged

  const { asOf } = first
  if (!isSnapshotDate(asOf)) {
    throw new Error('Azure DevOps returned no snapshot date for the partitioned work item search')
  }
  for (const partition of others) {
    throwIfCancelled(signal)
    const ids = distinct((await run(partition, cap, asOf)).ids)
    throwIfCancelled(signal)
    if (ranked) merged = await mergeRankedWorkItemIds(merged, ids, sort, asOf, run, signal)
    else {
      merged = distinct([...merged, ...ids])
      if (merged.length >= cap) break
    }
  }
  return merged
}

/** Merges two ordered lists whose sort values only the server knows, by letting it rank a window of each. */
async function mergeRankedWorkItemIds(
  left: readonly number[],
  right: readonly number[],
  sort: IssueSort | undefined,
  asOf: string,
  run: WorkItemQueryRunner,
  signal?: AbortSignal,
): Promise<number[]> {
  const merged: number[] = []
  let leftAt = 0
  let rightAt = 0
  while (leftAt < left.length && rightAt < right.length && merged.length < cap) {
    throwIfCancelled(signal)
    const leftWindow = new Set(left.slice(leftAt, leftAt + rankingWindow))
    const rightWindow = new Set(right.slice(rightAt, rightAt + rankingWindow))
    const union = leftWindow.union(rightWindow)
    const { ids } = await run(buildRankingQuery([...union], sort), union.size, asOf)
    throwIfCancelled(signal)
    if (ids.length !== union.size || union.difference(new Set(ids)).size > 0) {
      throw new Error('Azure DevOps returned an incomplete work item search ranking')
    }
    for (const id of ids) {
      merged.push(id)
      if (leftWindow.delete(id)) leftAt++
      if (rightWindow.delete(id)) rightAt++
      // What follows a used-up window in its list may rank before the rest of the other window.
      if (leftWindow.size === 0 || rightWindow.size === 0 || merged.length >= cap) break
    }
  }
  return distinct([...merged, ...left.slice(leftAt), ...right.slice(rightAt)])
}
