import { useMemo, useState } from 'react'
import { dashboardItemFromIssue, dashboardItemFromPullRequest, type DashboardItem } from '#ui/dashboard/model/items.ts'
import { useIssueList } from '#ui/providers/data/issues/issue-lists.ts'
import { useAllPullRequests } from '#ui/providers/data/lists/pull-request-lists.ts'
import type { TodoEntry } from '../ranking/rank-todos.ts'

const noEntries: readonly TodoEntry[] = []

export const todoEntryOf = (item: DashboardItem): TodoEntry => {
  const url = item.kind === 'pr' ? item.pr.pullRequest.url : item.issue.issue.url
  return { title: item.title, ref: item.ref, item, ...(url && { url }) }
}

/** The person's issues and pull requests. Once they are read, the list stays as it is while somebody types. */
export function usePaletteTodos(asked: boolean): readonly TodoEntry[] {
  const [isWanted, want] = useState(asked)
  if (asked && !isWanted) want(true)
  const issues = useIssueList({ enabled: isWanted })
  const pullRequests = useAllPullRequests(undefined, { enabled: isWanted })
  const entries = useMemo(
    () => [
      ...(pullRequests.data?.pages ?? []).flatMap((page) =>
        page.pullRequests.map((row) => todoEntryOf(dashboardItemFromPullRequest(row, []))),
      ),
      ...(issues.data?.pages ?? []).flatMap((page) =>
        page.issues.map((row) => todoEntryOf(dashboardItemFromIssue(row, []))),
      ),
    ],
    [pullRequests.data, issues.data],
  )
  const [frozen, freeze] = useState<readonly TodoEntry[] | null>(null)
  if (frozen) return frozen
  if (!isWanted) return noEntries
  const hasSettled = [issues, pullRequests].every(
    ({ isFetching, isError, isSuccess, isPlaceholderData }) =>
      !isFetching && (isError || (isSuccess && !isPlaceholderData)),
  )
  if (hasSettled) freeze(entries)
  return entries
}
