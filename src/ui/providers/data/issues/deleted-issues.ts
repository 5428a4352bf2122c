import type { QueryClient } from '@tanstack/react-query'
import { isRecord } from '#common/json/read.ts'
import type { ProviderIssueRow } from '#common/providers/rows.ts'
import type { IssueChange } from '#ui/foundation/events/providers/issue-caches.ts'

type IsGone = (row: ProviderIssueRow) => boolean

const keyOf = (nodeId: string, origin = '') => `${origin} ${nodeId}`

/** The issues that were deleted while a page was open, for each page. Hosts still list them for a while. */
const deletedOf = new WeakMap<QueryClient, Set<string>>()

const keysOf = ({ nodeId, expectedNodeId }: IssueChange, domain: string | undefined) =>
  [nodeId, expectedNodeId].filter((id) => id !== undefined).map((id) => keyOf(id, domain))

const isAmong =
  (keys: ReadonlySet<string>): IsGone =>
  ({ providerId, issue: { githubIssueNodeId, url } }) => {
    if (githubIssueNodeId === undefined) return false
    return keys.has(keyOf(githubIssueNodeId, providerId === 'githubEnterprise' ? URL.parse(url)?.origin : undefined))
  }

export function noteDeletedIssue(queryClient: QueryClient, change: IssueChange, domain: string | undefined): void {
  const known = deletedOf.getOrInsertComputed(queryClient, () => new Set())
  for (const key of keysOf(change, domain)) known.add(key)
}

/** For every answer that lists issues. */
export function dropDeletedIssues<Answer>(queryClient: QueryClient, answer: Answer): Answer {
  const known = deletedOf.get(queryClient)
  return known ? withoutIssues(answer, isAmong(known)) : answer
}

export const withoutDeletedIssue = (data: unknown, change: IssueChange, domain: string | undefined): unknown =>
  withoutIssues(data, isAmong(new Set(keysOf(change, domain))))

/** Looks into pages, lists and what was found for a task or a worktree. Without such an issue the data stay the same object. */
export function withoutIssues<Data>(data: Data, isGone: IsGone): Data {
  if (!isRecord(data)) return data
  if (Array.isArray(data.pages)) {
    const pages: unknown[] = data.pages.map((page) => withoutIssues(page, isGone))
    return pages.every((page, index) => page === (data.pages as unknown[])[index]) ? data : { ...data, pages }
  }
  if (!Array.isArray(data.issues)) return data
  const rows = data.issues as (ProviderIssueRow | { entry: ProviderIssueRow })[]
  const issues = rows.filter((row) => !isGone('entry' in row ? row.entry : row))
  return issues.length === rows.length ? data : { ...data, issues }
}
