/*
 * Gathers the rows of the to-do list, joins them with the tasks that already hold them, and
 * reports how the reads behind them fare. Two paged lists are asked for in either case, and the
 * reads by repository join them only in the scope `everything`. Pages and repository answers are
 * merged into lists, the lists tell which linked tasks to look up, and both together become items,
 * which the chosen repositories then narrow. Sessions without a task travel beside the items and
 * skip that filter. Memos tie these steps to the data that each one uses.
 */
import { useMemo } from 'react'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import type { ListedRepository } from '#common/providers/read-answers.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { useResumableSessions } from '#ui/foundation/helpers/discovered-sessions.ts'
import { useIssueList } from '#ui/providers/data/issues/issue-lists.ts'
import { useAllPullRequests, useRepoIssues, useRepoPullRequests } from '#ui/providers/data/lists/pull-request-lists.ts'
import { longListsOf } from '#ui/providers/data/lists/skipped-lists.ts'
import { useProviderAccess } from '#ui/work/hosts/provider-access.ts'
import { useProvidersQuery } from '#ui/work/hosts/providers-query.ts'
import { useLooseSessions } from '#ui/session/data/roster.ts'
import { useFindsConversations } from '#ui/tasks/composer/new-task/continue-conversation.tsx'
import { useLinkedTaskHistories } from '#ui/work/tasks/linked-task-history.ts'
import { useTasks } from '#ui/work/tasks/tasks.ts'
import { mergeRepositoryLinks, type ProviderLists } from '../items/merge-lists.ts'
import { dashboardItemsFromProviders, linkedTasksByAddress, type LinkedTasks } from '../items/provider-items.ts'
import {
  dashboardItemFromResumableSession,
  dashboardItemFromSession,
  type ResumableSessionItem,
  type SessionItem,
} from '../items/todo-item.ts'
import { repoKeyResolver, todoRepoKey, type TodoScope } from './todo-scope.ts'

/**
 * These stand outside the hooks so that a missing answer is the same object at each render. A new
 * `[]` each time would run the memos that depend on it again.
 */
const noTasks: readonly TaskSummary[] = []
const noProviders: readonly ProviderSummary[] = []
const noRepositories: readonly ListedRepository[] = []

/** Everything that the to-do list can show, and how the reads behind it fare. */
export function useTodoItems({ scope, repos, windowDays }: TodoScope) {
  const readsRepositories = scope === 'everything'
  const issues = useIssueList()
  const pullRequests = useAllPullRequests()
  // Both reads by repository share these options, so their rows cover the same span of days and
  // the same repositories.
  const listing = {
    params: { updatedWithinDays: windowDays, includeRepos: [...repos] },
    keepPrevious: true,
    enabled: readsRepositories,
  }
  const repoPullRequests = useRepoPullRequests(listing)
  const repoIssues = useRepoIssues(listing)
  const providers = useProvidersQuery()

  // A disabled read can still hand out cached data. Dropping it here keeps rows of the wider scope
  // out of the narrower one.
  const [ofRepoPulls, ofRepoIssues] = readsRepositories ? [repoPullRequests.data, repoIssues.data] : []
  // Hosts can have repositories of one name, which are chosen together.
  const listed = useMemo(() => {
    const all = [...(ofRepoPulls?.listedRepos ?? []), ...(ofRepoIssues?.listedRepos ?? [])]
    // A repeated key keeps its first place but takes the last value: pulls that list a and b, with
    // issues that list b and c, give a, b, c, where b comes from the issues.
    return all.length > 0 ? [...new Map(all.map((each) => [each.key, each])).values()] : noRepositories
  }, [ofRepoPulls, ofRepoIssues])
  // The memo below depends on the pages alone, since a result object also changes when merely its
  // fetch status does.
  const [issuePages, pullRequestPages] = [issues.data?.pages, pullRequests.data?.pages]
  const lists = useMemo(() => {
    const own = {
      pullRequests: (pullRequestPages ?? []).flatMap((page) => page.pullRequests),
      issues: (issuePages ?? []).flatMap((page) => page.issues),
    }
    return mergeRepositoryLinks(own, {
      pullRequests: ofRepoPulls?.pullRequests ?? [],
      issues: ofRepoIssues?.issues ?? [],
    })
  }, [pullRequestPages, issuePages, ofRepoPulls, ofRepoIssues])
  const linkedTasks = useLinkedTasks(lists)
  const items = useMemo(() => {
    const all = dashboardItemsFromProviders(lists, linkedTasks)
    // An empty choice means no filter, not an empty list.
    if (!readsRepositories || repos.length === 0) return all
    const resolve = repoKeyResolver(listed)
    // The chosen keys and the items' keys go through the same `resolve`, so that they are compared
    // in one form. An item without a key drops out as soon as anything is chosen.
    const chosen = new Set(repos.map(resolve))
    return all.filter((item) => {
      const key = todoRepoKey(item)
      return key !== undefined && chosen.has(resolve(key))
    })
  }, [lists, linkedTasks, readsRepositories, repos, listed])

  const pages = [issues, pullRequests]
  /** The further pages of pull requests come by themselves. */
  const isReadingOn = pullRequests.hasNextPage && !pullRequests.isError
  // Outside the wider scope the disabled reads are left out, so that their state counts neither as
  // loading nor as failed.
  const reads = readsRepositories ? [...pages, repoPullRequests, repoIssues] : pages
  // A first load is awaited, and so is a fetch while rows of former parameters stand in. A
  // background refetch of the same rows has no placeholder data and doesn't count.
  const isAwaited = ({ isFetching, isLoading, isPlaceholderData }: (typeof reads)[number]) =>
    isLoading || (isFetching && isPlaceholderData)
  const summaries = providers.data ?? noProviders
  const connected = useMemo(() => summaries.filter((provider) => provider.connected), [summaries])
  const access = useProviderAccess()
  // A refetch that fails while older data is still there is no failure here. The providers come
  // first, so their error is the one shown when several reads fail.
  const failed = [providers, ...reads].filter(({ isError, data }) => isError && data === undefined)
  return {
    items,
    loose: useLooseItems(),
    connected,
    /** Nothing is known yet of what is connected. */
    isConnecting: access === undefined || (access && providers.isPending),
    /** Why a list is missing altogether. What a host refuses is no such failure: it comes as a warning beside the rows. */
    error: failed[0]?.error ?? null,
    // Only the failed reads run again; the others keep their answers.
    readAgain: () => failed.forEach(({ refetch }) => void refetch()),
    /** No read has answered yet, or some rows are still to come. */
    isLoading: connected.length > 0 && (reads.some(isAwaited) || isReadingOn),
    /** Nothing is known yet of other people's items. */
    isReadingRepositories: readsRepositories && (repoPullRequests.isLoading || repoIssues.isLoading),
    listed,
    skipped: longListsOf('skippedRepos', ofRepoPulls, ofRepoIssues),
    capped: longListsOf('cappedRepos', ofRepoPulls, ofRepoIssues),
    pending: [...(ofRepoPulls?.pendingRepos ?? []), ...(ofRepoIssues?.pendingRepos ?? [])],
    repositoryRead: readsRepositories ? { pullRequests: ofRepoPulls, issues: ofRepoIssues } : undefined,
    hasNextPage: issues.hasNextPage || (pullRequests.hasNextPage && !isReadingOn),
    /** The last further page could not be read. */
    isNextPageFailed: pages.some(({ isFetchNextPageError }) => isFetchNextPageError),
    isFetchingNextPage: pages.some(({ isFetchingNextPage }) => isFetchingNextPage),
    fetchNextPage: () => {
      // One call moves both lists on. A list that has no further page, or is already fetching one,
      // is passed over.
      for (const list of pages) if (list.hasNextPage && !list.isFetchingNextPage) void list.fetchNextPage()
    },
    queries: { issues, pullRequests },
  }
}

export type TodoItems = ReturnType<typeof useTodoItems>

const none: readonly never[] = []

/** The tasks that hold what is listed. Those of long ago only the back end knows. */
function useLinkedTasks({ pullRequests, issues }: ProviderLists): LinkedTasks {
  const { data: tasks = noTasks } = useTasks()
  const ofPulls = useLinkedTaskHistories(
    'pr',
    pullRequests.map(({ pullRequest }) => pullRequest.url),
    none,
  )
  const ofIssues = useLinkedTaskHistories(
    'issue',
    issues.map(({ issue }) => issue.url),
    none,
  )
  return useMemo(() => {
    // A task that holds both a pull request and an issue occurs in both histories; the map by id
    // leaves one row. Later entries win, hence the tasks come after the histories.
    const earlier = [ofPulls, ofIssues].flatMap((history) => Object.values(history).flat())
    // The list has the newer rows.
    return linkedTasksByAddress([...new Map([...earlier, ...tasks].map((task) => [task.id, task])).values()])
  }, [tasks, ofPulls, ofIssues])
}

/** Sessions without a task, and conversations that the agents' own programs have kept. */
function useLooseItems(): readonly (SessionItem | ResumableSessionItem)[] {
  const { data: sessions = none } = useLooseSessions()
  const finds = useFindsConversations()
  const { data: stored } = useResumableSessions(finds)
  // Stored conversations appear only while `finds` holds, even if an answer is at hand, and count
  // as none until it has come.
  return useMemo(
    () => [
      ...sessions.map(dashboardItemFromSession),
      ...(finds ? (stored?.sessions ?? none).map(dashboardItemFromResumableSession) : none),
    ],
    [sessions, stored, finds],
  )
}
