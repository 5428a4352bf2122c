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

/** Whether issues that were read apart can be brought into this order afterwards. */
export const canMergeBy = (sort: IssueSort): boolean => valueReaderOf(sort) !== undefined

/** An order that issues cannot be merged by leaves them as the provider served them. */
export function sortIssues(issues: Issue[], sort: IssueSort): Issue[] {
  const valueOf = valueReaderOf(sort)
  if (!valueOf) return issues
  const sign = sort.endsWith(':desc') ? -1 : 1
  return issues.sort((a, b) => sign * (Number(valueOf(a) > valueOf(b)) - Number(valueOf(a) < valueOf(b))))
}
