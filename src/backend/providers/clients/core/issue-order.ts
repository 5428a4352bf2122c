/*
 * Turns a sort such as `created:asc` into a comparator, by looking up which value of an issue its
 * field compares.
 */
import type { ProviderIssueRecord } from '#common/providers/provider-records.ts'
import type { IssueSort } from '#common/providers/search-criteria.ts'

const sortValues: Partial<Record<string, (issue: ProviderIssueRecord) => number | string>> = {
  created: (issue) => issue.createdDate.getTime(),
  title: (issue) => issue.title.toLowerCase(),
  comments: (issue) => issue.commentCount ?? 0,
  reactions: (issue) => issue.upvoteCount ?? 0,
}

const lastUpdateOf = (issue: ProviderIssueRecord) => (issue.updatedDate ?? issue.createdDate).getTime()

/** Brings issues that an API class read in several lists into one order. */
export function compareIssueRecords(sort: IssueSort): (a: ProviderIssueRecord, b: ProviderIssueRecord) => number {
  const [field = '', direction] = sort.split(':')
  // A field without an entry falls back to the last update instead of failing.
  const valueOf = sortValues[field] ?? lastUpdateOf
  // Anything but `asc` sorts descending: 3 against 5 gives (0 - 1) * -1 = 1, so 5 comes first.
  return (a, b) => (direction === 'asc' ? 1 : -1) * (Number(valueOf(a) > valueOf(b)) - Number(valueOf(a) < valueOf(b)))
}
