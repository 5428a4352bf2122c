/*
 * Supplies the queries and helpers for updating many worktrees' branches at once: the plan of what
 * would happen, the latest run of a repository, an order for the planned items and the totals of
 * finished or running work. The plan is worked out anew after a fetch, while the latest run is
 * read once and then kept current by progress events written to the same key.
 */
import { queryOptions } from '@tanstack/react-query'
import { waitWithTimeout } from '#common/async/cancellation.ts'
import { standsOn, type BatchOperation, type BatchPlanItem, type BatchUpdateRun } from '#common/git/batch-update.ts'
import { fetchDueRemotes } from '#ui/changes/data/remote-fetches.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'

export interface BatchPlanRequest {
  repoId: string
  worktreeIds: readonly string[]
  operation: BatchOperation
  /** A branch without an upstream gets one. */
  publish: boolean
}

/** After so long without an answer, the plan goes by what is known of the remotes. */
const maxFetchWaitMs = 15_000

/** What an update would do. Never an earlier answer. */
export const batchPlanQuery = (
  { git, sync }: Pick<BackendClient, 'git' | 'sync'>,
  { repoId, worktreeIds, operation, publish }: BatchPlanRequest,
) =>
  queryOptions({
    queryKey: queryKeys.batchUpdatePlan(repoId, worktreeIds, operation, publish),
    async queryFn() {
      // The fetch comes first because the plan depends on what is known of the remotes.
      await waitWithTimeout(Promise.all(fetchDueRemotes(git, [repoId], false)), maxFetchWaitMs)
      // `push` is always requested, whereas `publish` is sent only when true.
      return sync.planBatchUpdate(repoId, [...worktreeIds], { push: true, operation, ...(publish && { publish }) })
    },
    staleTime: 0,
    gcTime: 0,
  })

/** Each branch after the one that it is updated from. */
export function orderByBase<Item extends Pick<BatchPlanItem, 'branch' | 'base' | 'pushTarget'>>(
  items: readonly Item[],
): Item[] {
  const left = new Set(items)
  // `delete` is true only the first time, so an item appears once and a circle of bases ends. For
  // `c` on `b` on `a`, taking `c` first yields `a`, `b`, `c`, and the later turns of `b` and `a`
  // add nothing.
  const take = (item: Item): Item[] =>
    left.delete(item) ? [...items.filter((other) => standsOn(item, other)).flatMap(take), item] : []
  return items.flatMap(take)
}

export const latestBatchRunQuery = ({ sync }: Pick<BackendClient, 'sync'>, repoId: string) =>
  queryOptions({
    queryKey: queryKeys.latestBatchUpdateRun(repoId),
    // Never goes stale by age, so mounting again doesn't trigger another read.
    queryFn: () => sync.getLatestBatchUpdateRun(repoId),
    staleTime: Infinity,
  })

export interface BatchRunCounts {
  updated: number
  pushed: number
  published: number
  skipped: number
  conflict: number
  failed: number
  remoteChanged: number
}

/**
 * Status and push are counted separately over all runs: an item that was updated and pushed adds
 * one to both, so the counts needn't sum to the number of items.
 */
export function countBatchRun(runs: readonly Pick<BatchUpdateRun, 'items'>[]): BatchRunCounts {
  const items = runs.flatMap((run) => run.items)
  const withStatus = (name: string) => items.filter(({ status }) => status === name).length
  const withPush = (name: string) => items.filter(({ push }) => push === name).length
  return {
    updated: withStatus('updated'),
    pushed: withPush('pushed'),
    published: withPush('published'),
    skipped: withStatus('skipped'),
    conflict: withStatus('conflict'),
    failed: withStatus('failed'),
    remoteChanged: withPush('remote-changed'),
  }
}
