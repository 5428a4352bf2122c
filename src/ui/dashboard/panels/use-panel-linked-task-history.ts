import { useQuery } from '@tanstack/react-query'
import { useEffect } from 'react'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { panelLinkedTaskHistoryQuery, type LinkedTaskHistory } from '#ui/work/tasks/linked-task-history.ts'

const nothing: LinkedTaskHistory = {}

/**
 * Finds the tasks that are or were linked to what a panel shows, by its address. An answer to an earlier question
 * counts as none.
 */
export function usePanelLinkedTaskHistory(panel: Parameters<typeof panelLinkedTaskHistoryQuery>[1]): LinkedTaskHistory {
  const { asked, options } = panelLinkedTaskHistoryQuery(useBackendClient(), panel)
  const { data, isFetching, refetch } = useQuery(options)
  const isOutdated = data !== undefined && !(asked in data)
  useEffect(() => {
    if (isOutdated && !isFetching) void refetch()
  }, [isOutdated, isFetching, refetch])
  return data && !isOutdated ? data : nothing
}
