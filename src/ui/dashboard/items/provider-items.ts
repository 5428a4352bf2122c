import { linkUrlKey } from '#common/providers/addresses/link-keys.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import {
  dashboardItemFromIssue,
  dashboardItemFromPullRequest,
  type DashboardItem,
  type ItemOfKind,
} from '#ui/dashboard/model/items.ts'
import type { ProviderLists } from './merge-lists.ts'
import { addressOfItem } from './todo-item.ts'

/** By `linkUrlKey`, the tasks that hold an issue or a pull request. */
export type LinkedTasks = ReadonlyMap<string, readonly TaskSummary[]>

export function linkedTasksByAddress(tasks: readonly TaskSummary[]): LinkedTasks {
  const found = new Map<string, Set<TaskSummary>>()
  const add = (kind: 'pr' | 'issue', url: string, task: TaskSummary) =>
    url && found.getOrInsertComputed(linkUrlKey(url, kind), () => new Set()).add(task)
  for (const task of tasks) {
    for (const { url } of task.prLinks) add('pr', url, task)
    for (const { url, movedTo } of task.issueLinks) {
      add('issue', url, task)
      if (movedTo) add('issue', movedTo.url, task)
    }
  }
  return new Map([...found].map(([key, of]) => [key, [...of]]))
}

const noTasks: readonly TaskSummary[] = []

/** The task under which an item is shown: one that is under way, before those that are put away. */
export const linkedTaskOf = ({ linkedTasks }: Pick<DashboardItem, 'linkedTasks'>): TaskSummary | undefined =>
  linkedTasks.find(({ status }) => status !== 'archived')

/** Pull requests, and then issues. An issue that a tracker keeps in step with another one stands for both. */
export function dashboardItemsFromProviders(
  { pullRequests, issues }: ProviderLists,
  linkedTasks: LinkedTasks,
  openIds: ReadonlySet<string>,
): DashboardItem[] {
  const tasksOf = (url: string, kind: 'pr' | 'issue') => (url && linkedTasks.get(linkUrlKey(url, kind))) || noTasks
  const items = [
    ...pullRequests.map((row) => dashboardItemFromPullRequest(row, tasksOf(row.pullRequest.url, 'pr'))),
    ...issues.map((row) => dashboardItemFromIssue(row, tasksOf(row.issue.url, 'issue'))),
  ]
  return foldSyncedCopies(
    [...new Map(items.toReversed().map((item) => [item.id, item])).values()].toReversed(),
    openIds,
  )
}

const repositoryNumber = (owner: string | null | undefined, repo: string | null | undefined, number: unknown) =>
  `${owner}/${repo}#${String(number)}`.toLowerCase()

/** A copy that is open beside the list keeps its row. */
function foldSyncedCopies(items: readonly DashboardItem[], openIds: ReadonlySet<string>): DashboardItem[] {
  const heads = items.filter((item) => item.kind === 'issue' && item.issue.issue.syncedWith?.length)
  if (heads.length === 0) return [...items]
  const copies = new Map<string, ItemOfKind<'issue'>>()
  for (const item of items) {
    if (item.kind !== 'issue' || openIds.has(item.id)) continue
    const { githubIssueNodeId, identifier, repoName, repoOwner } = item.issue.issue
    if (githubIssueNodeId) copies.set(githubIssueNodeId, item)
    if (repoName) copies.set(repositoryNumber(repoOwner, repoName, identifier), item)
  }
  const folded = new Set<string>()
  const merged = new Map<string, DashboardItem>()
  for (const head of heads) {
    const own = (head.kind === 'issue' && head.issue.issue.syncedWith) || []
    const found = own.flatMap(
      ({ id, owner, repo, number }) => copies.get(id) ?? copies.get(repositoryNumber(owner, repo, number)) ?? [],
    )
    for (const copy of found) if (copy.id !== head.id) folded.add(copy.id)
    const tasks = new Set([head, ...found].flatMap(({ linkedTasks }) => linkedTasks))
    if (tasks.size > head.linkedTasks.length) merged.set(head.id, { ...head, linkedTasks: [...tasks] })
  }
  return items.filter(({ id }) => !folded.has(id)).map((item) => merged.get(item.id) ?? item)
}

/** What the words of a search are looked for in, in lower case. */
export const searchedTextsOf = (item: DashboardItem): string[] =>
  [
    item.title,
    item.ref,
    item.repo ?? '',
    item.assignee ?? '',
    item.avatar?.username ?? '',
    ...item.labels,
    addressOfItem(item),
  ].map((text) => text.toLowerCase())
