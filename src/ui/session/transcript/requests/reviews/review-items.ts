import { queryOptions } from '@tanstack/react-query'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { isMethodNotOffered } from '#ui/foundation/client/errors.ts'

/** The comments on a task's changes and notes. */
export const reviewItemsQuery = ({ app }: Pick<BackendClient, 'app'>, taskId: string) =>
  queryOptions({
    queryKey: queryKeys.reviewItems(taskId),
    queryFn: async () => {
      try {
        return await app.listReviewItems(taskId)
      } catch (error) {
        // An older back end keeps no comments.
        if (isMethodNotOffered(error)) return []
        throw error
      }
    },
    enabled: taskId !== '',
  })
