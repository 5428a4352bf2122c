import { linkUrlKey } from '#common/providers/addresses/link-keys.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { foldLetters } from '#common/text/fold-letters.ts'
import {
  dashboardItemFromIssue,
  dashboardItemFromPullRequest,
  type DashboardItem,
  type ItemOfKind,
} from '#ui/work/items/items.ts'
import type { ProviderLists } from './merge-lists.ts'
import { addressOfItem, type TodoItem } from './todo-item.ts'

/** The tasks that hold an issue or a pull request, by its `linkUrlKey`. */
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

/** Pull requests, and then issues. Copies of one issue that a tracker keeps in step have the tasks of all of them. */
export function dashboardItemsFromProviders(
  { pullRequests, issues }: ProviderLists,
  linkedTasks: LinkedTasks,
): DashboardItem[] {
  const tasksOf = (url: string, kind: 'pr' | 'issue') => (url && linkedTasks.get(linkUrlKey(url, kind))) || noTasks
  const items = [
    ...pullRequests.map((row) => dashboardItemFromPullRequest(row, tasksOf(row.pullRequest.url, 'pr'))),
    ...issues.map((row) => dashboardItemFromIssue(row, tasksOf(row.issue.url, 'issue'))),
  ]
  return joinSyncedCopies([...new Map(items.toReversed().map((item) => [item.id, item])).values()].toReversed())
}

const repositoryNumber = (owner: string | null | undefined, repo: string | null | undefined, number: unknown) =>
  `${owner}/${repo}#${String(number)}`.toLowerCase()

function joinSyncedCopies(items: readonly DashboardItem[]): DashboardItem[] {
  const issues = items.filter((item) => item.kind === 'issue')
  const heads = issues.filter(({ issue }) => issue.issue.syncedWith?.length)
  if (heads.length === 0) return [...items]
  const known = new Map<string, ItemOfKind<'issue'>>()
  for (const item of issues) {
    const { githubIssueNodeId, identifier, repoName, repoOwner } = item.issue.issue
    if (githubIssueNodeId) known.set(githubIssueNodeId, item)
    if (repoName) known.set(repositoryNumber(repoOwner, repoName, identifier), item)
  }
  const joined = new Map<string, DashboardItem>()
  for (const head of heads) {
    const copies = (head.issue.issue.syncedWith ?? [])
      .flatMap(({ id, owner, repo, number }) => known.get(id) ?? known.get(repositoryNumber(owner, repo, number)) ?? [])
      .filter(({ id }) => id !== head.id)
    const linkedTasks = [...new Set([head, ...copies].flatMap((item) => item.linkedTasks))]
    const withTasks = copies.map((copy) => ({ ...copy, linkedTasks }))
    for (const copy of withTasks) joined.set(copy.id, copy)
    joined.set(head.id, { ...head, linkedTasks, syncedCopies: withTasks.map(({ id }) => id) })
  }
  return items.map((item) => joined.get(item.id) ?? item)
}

/** Each item with those copies of it that it stands for. A copy that is open beside the list keeps its row. */
export function foldSyncedCopies(items: readonly TodoItem[], openIds: ReadonlySet<string>): TodoItem[][] {
  const listed = new Map(items.map((item) => [item.id, item]))
  const folded = new Set<string>()
  const copiesOf = new Map<string, TodoItem[]>()
  for (const item of items) {
    if (item.kind !== 'issue' || !item.syncedCopies || folded.has(item.id)) continue
    const copies = item.syncedCopies.filter((id) => listed.has(id) && !folded.has(id) && !openIds.has(id))
    for (const id of copies) folded.add(id)
    copiesOf.set(
      item.id,
      copies.map((id) => listed.get(id)!),
    )
  }
  return items.filter(({ id }) => !folded.has(id)).map((item) => [item, ...(copiesOf.get(item.id) ?? [])])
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
  ].map(foldLetters)
