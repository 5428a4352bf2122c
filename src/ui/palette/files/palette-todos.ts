/*
 * Supplies the person's issues and pull requests as palette entries, and starts to read them only
 * when they are first asked for. While pages arrive the list is rebuilt from what is there. Once
 * both lists have settled it is frozen in state, and that same array is returned until the
 * component unmounts.
 */
import { useMemo, useState } from 'react'
import { dashboardItemsFromProviders, type LinkedTasks } from '#ui/dashboard/items/provider-items.ts'
import { itemRecord, type DashboardItem } from '#ui/work/items/items.ts'
import { useIssueList } from '#ui/providers/data/issues/issue-lists.ts'
import { useAllPullRequests } from '#ui/providers/data/lists/pull-request-lists.ts'
import { useReadOn } from '#ui/providers/data/lists/use-read-on.ts'
import type { TodoEntry } from '../ranking/rank-todos.ts'

/**
 * Shared constants, so that renders before the first ask return the same array and the memo below
 * has a steady input.
 */
const noEntries: readonly TodoEntry[] = []
const noTasks: LinkedTasks = new Map()
/** Each page is a request to every host. */
const maxIssuePages = 10

export const todoEntryOf = (item: DashboardItem): TodoEntry => {
  const { url } = itemRecord(item)
  return { title: item.title, ref: item.ref, item, ...(url && { url }) }
}

/** The person's issues and pull requests. Once they are read, the list stays as it is while somebody types. */
export function usePaletteTodos(asked: boolean): readonly TodoEntry[] {
  // Stays true once set, so reading goes on when `asked` turns false again. Setting state during
  // render makes React render again at once, and the check of `isWanted` keeps that from looping.
  const [isWanted, want] = useState(asked)
  if (asked && !isWanted) want(true)
  const issues = useIssueList({ enabled: isWanted })
  const pullRequests = useAllPullRequests(undefined, { enabled: isWanted })
  const [frozen, freeze] = useState<readonly TodoEntry[] | null>(null)
  const isDoneWithIssues = issues.isError || !issues.hasNextPage || (issues.data?.pages.length ?? 0) >= maxIssuePages
  useReadOn(issues, isWanted && !frozen && !isDoneWithIssues)
  const entries = useMemo(() => {
    const lists = {
      pullRequests: (pullRequests.data?.pages ?? []).flatMap((page) => page.pullRequests),
      issues: (issues.data?.pages ?? []).flatMap((page) => page.issues),
    }
    // Pages shift while they are read, and this lists each item once.
    return dashboardItemsFromProviders(lists, noTasks).map(todoEntryOf)
  }, [pullRequests.data, issues.data])
  if (frozen) return frozen
  if (!isWanted) return noEntries
  const hasAllPullRequests = pullRequests.isError || !pullRequests.hasNextPage
  // A list that failed counts as settled, so an error in one doesn't keep the other from being
  // frozen. Placeholder data doesn't count, as the real answer is still to come.
  const hasSettled =
    isDoneWithIssues &&
    hasAllPullRequests &&
    [issues, pullRequests].every(
      ({ isFetching, isError, isSuccess, isPlaceholderData }) =>
        !isFetching && (isError || (isSuccess && !isPlaceholderData)),
    )
  if (hasSettled) freeze(entries)
  return entries
}
