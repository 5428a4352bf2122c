import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { PullRequestPage } from '#common/providers/read-answers.ts'
import type { ProviderPullRequestRow } from '#common/providers/rows.ts'
import type { ConnectionTarget } from './read-targets.ts'

/**
 * The person's pull requests on all hosts. `pullRequests` come from this read, `carriedPullRequests` from an earlier
 * one.
 */
export interface PullRequestSnapshot extends PullRequestPage {
  carriedPullRequests: ProviderPullRequestRow[]
  answeredProviderIds: ProviderId[]
  /** The providers that weren't read because of pacing. `askedProviderIds` are those that were. */
  deferredProviderIds?: ProviderId[]
  askedProviderIds?: ProviderId[]
  /** How many requests the most expensive connection of each provider took. */
  requestCounts?: Partial<Record<ProviderId, number>>
  /** The connections whose pull requests it contains. */
  targets: ConnectionTarget[]
}

export const emptySnapshot: PullRequestSnapshot = {
  pullRequests: [],
  carriedPullRequests: [],
  warnings: [],
  page: { currentPage: 1, itemsPerPage: 0 },
  hasMore: false,
  answeredProviderIds: [],
  targets: [],
}

export const rowsOf = ({ pullRequests, carriedPullRequests }: PullRequestSnapshot): ProviderPullRequestRow[] => [
  ...pullRequests,
  ...carriedPullRequests,
]

export function withRows(
  snapshot: PullRequestSnapshot,
  pullRequests: ProviderPullRequestRow[],
  carried: ProviderPullRequestRow[],
): PullRequestSnapshot {
  const open = new Set(carried.length > 0 ? pullRequests.map(({ pullRequest }) => pullRequest.url) : [])
  const carriedPullRequests = carried.filter(({ pullRequest: { url } }) => !open.has(url) && open.add(url))
  const itemsPerPage = pullRequests.length + carriedPullRequests.length
  return { ...snapshot, pullRequests, carriedPullRequests, page: { ...snapshot.page, itemsPerPage } }
}
