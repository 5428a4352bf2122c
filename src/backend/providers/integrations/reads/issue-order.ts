import type { Issue } from '#common/providers/models/issue.ts'
import type { IssueSort } from '#common/providers/search-criteria.ts'

const sortValues: Record<string, ((issue: Issue) => number | string) | undefined> = {
  created: (issue) => issue.createdDate.getTime(),
  updated: (issue) => issue.updatedDate.getTime(),
  title: (issue) => issue.title.toLowerCase(),
  comments: (issue) => issue.commentsCount ?? 0,
  reactions: (issue) => issue.thumbsUpCount ?? 0,
}

const valueReaderOf = (sort: IssueSort) => sortValues[sort.replace(/:.*/, '')]

/** Whether issues from several reads can be merged in this order. */
export const canMergeBy = (sort: IssueSort): boolean => valueReaderOf(sort) !== undefined

/** Sorts issues. An order for which that isn't possible leaves them as the provider answered them. */
export function sortIssues(issues: Issue[], sort: IssueSort): Issue[] {
  const valueOf = valueReaderOf(sort)
  if (!valueOf) return issues
  const sign = sort.endsWith(':desc') ? -1 : 1
  return issues.sort((a, b) => sign * (Number(valueOf(a) > valueOf(b)) - Number(valueOf(a) < valueOf(b))))
}
