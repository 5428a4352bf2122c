/*
 * Reads the issue or pull request behind a link and gives both the same shape. The address is
 * first turned into a lookup, whose kind decides which of two queries runs, and the answer is
 * converted to a dashboard item. A link without a lookup asks nobody and has an undefined item.
 */
import { skipToken, useQuery } from '@tanstack/react-query'
import type { ProviderIssueRow, ProviderPullRequestRow } from '#common/providers/rows.ts'
import { dashboardItemFromIssue, dashboardItemFromPullRequest, type DashboardItem } from '#ui/work/items/items.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { providerIssueQuery, providerPullRequestQuery } from '../data/item-queries.ts'
import { useEnabledWithAccess } from '#ui/work/hosts/provider-access.ts'
import type { ShownLink } from './link-binding.ts'
import { previewLookupOf } from './preview-lookup.ts'

export interface PreviewedItem {
  /** Null when its host knows no such item, or doesn't show it to the person. */
  item: DashboardItem | null | undefined
  error: Error | null
  isReading: boolean
  readAgain: () => void
}

/** The issue or pull request that a link leads to, as its host tells it now. */
export function usePreviewedItem(link: ShownLink): PreviewedItem {
  const client = useBackendClient()
  const enabled = useEnabledWithAccess()
  const found = previewLookupOf(link)
  // Both queries are always set up, because hooks must run in the same order on each render. The
  // one that doesn't apply gets a placeholder key and a skip token, so it never fetches.
  const issue = useQuery(
    found?.kind === 'issue'
      ? { ...providerIssueQuery(client, found.lookup), enabled }
      : { queryKey: ['noIssue'], queryFn: skipToken },
  )
  const pullRequest = useQuery(
    found?.kind === 'pr'
      ? { ...providerPullRequestQuery(client, found.lookup), enabled }
      : { queryKey: ['noPullRequest'], queryFn: skipToken },
  )
  // Without a lookup this picks the issue query, which is skipped in that case.
  const { data, error, isFetching, refetch } = found?.kind === 'pr' ? pullRequest : issue
  // An error is passed on only while there is no data, so a failed refresh doesn't hide an earlier
  // answer. Undefined means not known yet, while null is an answer from the host.
  return {
    item: data === undefined || !found ? undefined : toItem(found.lookup.providerId, data),
    error: data === undefined ? error : null,
    isReading: isFetching,
    readAgain: () => void refetch(),
  }
}

/**
 * A pull request answer is a whole row, but an issue answer is the bare issue, so its provider has
 * to be handed in from the lookup.
 */
function toItem(
  providerId: ProviderIssueRow['providerId'],
  answer: ProviderIssueRow['issue'] | ProviderPullRequestRow | null,
): DashboardItem | null {
  if (!answer) return null
  return 'pullRequest' in answer
    ? dashboardItemFromPullRequest(answer, [])
    : dashboardItemFromIssue({ providerId, issue: answer }, [])
}
