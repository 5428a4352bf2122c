import type { Query, QueryClient, QueryKey } from '@tanstack/react-query'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import { cancelRead } from '#ui/foundation/cache/query-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'

export interface IssueChange {
  deleted?: boolean
  nodeId?: string
  expectedNodeId?: string
}

/** What only the owner of the issue lists knows: the shapes of their pages, and what it keeps beside the cache. */
export interface IssueCacheSteps {
  /** For all hosts when `domain` is `null`; `undefined` is the provider's own cloud. */
  removeStoredRows: (providerId: ProviderId, domain: string | undefined | null) => void
  noteDeletion: (change: IssueChange, domain: string | undefined) => void
  /** The data of this key without the deleted issue. */
  withoutIssue: (key: QueryKey, data: unknown, change: IssueChange) => unknown
  resetPaging: (key: QueryKey) => void
}

export interface IssueCacheOptions {
  steps: IssueCacheSteps
  scope?: { providerId?: ProviderId; domain?: string }
  recoverGitHubProviders?: boolean
  recoverAllVisible?: boolean
}

/** Brings every read up to date that may hold the changed issue. */
export function invalidateIssueCaches(
  queryClient: QueryClient,
  change: IssueChange,
  refresh: (key: QueryKey) => void,
  { steps, scope: { providerId, domain } = {}, recoverGitHubProviders, recoverAllVisible }: IssueCacheOptions,
): void {
  const providers: ProviderId[] = recoverGitHubProviders ? ['github', 'githubEnterprise'] : [providerId ?? 'github']
  for (const provider of providers) steps.removeStoredRows(provider, recoverGitHubProviders ? null : domain)
  if (change.deleted) steps.noteDeletion(change, domain)

  function prune(key: QueryKey) {
    const state = queryClient.getQueryState(key)
    if (!change.deleted || state?.data === undefined) return
    const data = steps.withoutIssue(key, state.data, change)
    if (data !== state.data) queryClient.setQueryData(key, data, { updatedAt: state.dataUpdatedAt })
  }
  /** A read that is under way would bring the issue back as it was. */
  function settle(key: QueryKey, work?: (key: QueryKey) => void) {
    void cancelRead(queryClient, key)
    work?.(key)
    refresh(key)
  }
  /** Thousands of reads, one for each task, are refreshed together. */
  function settleAll(prefix: QueryKey, work?: (key: QueryKey) => void) {
    for (const key of cached(prefix)) {
      void cancelRead(queryClient, key)
      work?.(key)
    }
    refresh(prefix)
  }
  function dropPages(key: QueryKey) {
    prune(key)
    steps.resetPaging(key)
  }
  const readsHost = ({ meta }: Query) => !domain || !Array.isArray(meta?.issueHosts) || meta.issueHosts.includes(domain)
  const cached = (queryKey: QueryKey, predicate?: (query: Query) => boolean) =>
    queryClient.getQueriesData({ queryKey, predicate }).map(([key]) => key)

  settle(queryKeys.allIssues(), dropPages)
  if (recoverAllVisible || domain) settle(queryKeys.allVisibleIssues(), dropPages)
  else prune(queryKeys.allVisibleIssues())
  for (const provider of providers) {
    for (const key of cached(queryKeys.allIssuesFilteredRoot(provider), readsHost)) settle(key, dropPages)
    for (const key of cached(queryKeys.issueSearchProvider(provider), readsHost)) settle(key, dropPages)
    for (const key of cached(queryKeys.issueCountsProvider(provider), readsHost)) settle(key)
  }
  settleAll(queryKeys.repoIssuesRoot(), prune)
  settleAll(queryKeys.worktreeCorrelationsRoot(), prune)
  settleAll(queryKeys.taskIssueCorrelationsRoot())
  settleAll(queryKeys.providerIssue('').slice(0, 1))
}
