/*
 * Keeps the cache key and the fetch together, so callers passing the same task id share one entry;
 * an empty id never fetches by itself.
 */
import { queryOptions } from '@tanstack/react-query'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'

/** The comments on a task's changes and notes. */
export const reviewItemsQuery = ({ app }: Pick<BackendClient, 'app'>, taskId: string) =>
  queryOptions({
    queryKey: queryKeys.reviewItems(taskId),
    queryFn: () => app.listReviewItems(taskId),
    enabled: taskId !== '',
  })
