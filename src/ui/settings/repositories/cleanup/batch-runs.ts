import { queryOptions } from '@tanstack/react-query'
import type { BatchOperation, BatchUpdateRun } from '#common/git/batch-update.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'

export interface BatchPlanRequest {
  repoId: string
  worktreeIds: readonly string[]
  operation: BatchOperation
  /** A branch without an upstream gets one. */
  publish: boolean
}

/** What an update would do. Never an earlier answer. */
export const batchPlanQuery = (
  { sync }: Pick<BackendClient, 'sync'>,
  { repoId, worktreeIds, operation, publish }: BatchPlanRequest,
) =>
  queryOptions({
    queryKey: queryKeys.batchUpdatePlan(repoId, worktreeIds, operation, publish),
    queryFn: () =>
      sync.planBatchUpdate(repoId, [...worktreeIds], { push: true, operation, ...(publish && { publish }) }),
    staleTime: 0,
    gcTime: 0,
  })

export const latestBatchRunQuery = ({ sync }: Pick<BackendClient, 'sync'>, repoId: string) =>
  queryOptions({
    queryKey: queryKeys.latestBatchUpdateRun(repoId),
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
