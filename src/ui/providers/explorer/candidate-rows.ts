/*
 * Maps a provider's pull request or issue row to the one candidate shape, so that both kinds can
 * be listed and picked alike. Each function keeps its source row whole in `preview` and builds the
 * key from provider and address, so one address under two providers gives two keys.
 */
import { providerNames } from '#common/providers/provider-ids.ts'
import type { ProviderIssueRow, ProviderPullRequestRow } from '#common/providers/rows.ts'
import { pullRequestStatus } from '#common/tasks/link-status.ts'
import { withoutUndefined } from '#common/json/without-undefined.ts'
import type { ExplorerCandidate } from './candidate.ts'

export function candidateFromPullRequest(item: ProviderPullRequestRow): ExplorerCandidate {
  const { providerId, pullRequest } = item
  const { baseBranch, headBranch, headRepo, number, repoHost, repoName, repoOwner, title, updatedAt, url } = pullRequest
  return {
    key: `${providerId}:${url}`,
    kind: 'pr',
    url,
    identifier: `#${number}`,
    title,
    meta: providerNames[providerId],
    status: { token: pullRequestStatus(pullRequest) },
    input: { url, kind: 'pr', provider: providerId, title },
    preview: { type: 'pr', item },
    repoName,
    ...withoutUndefined({ repoOwner, repoHost, headBranch, headRepo, baseBranch, updatedAt }),
  }
}

export function candidateFromIssue(item: ProviderIssueRow): ExplorerCandidate {
  const { issue, providerId } = item
  const { identifier, providerState, repoHost, repoName, repoOwner, state, title, updatedAt, url } = issue
  // The provider's own state name goes before the plain `state`, and `open` stands in when both
  // are absent. The category is added only if the provider gave one, so an issue with neither
  // state has just the token `open`.
  const category = providerState?.category
  return {
    key: `${providerId}:${url}`,
    kind: 'issue',
    url,
    identifier,
    title,
    meta: providerNames[providerId],
    status: { token: providerState?.name ?? state ?? 'open', ...(category && { category }) },
    input: { url, kind: 'issue', provider: providerId, title },
    preview: { type: 'issue', item },
    ...withoutUndefined({ repoName, repoOwner, repoHost, updatedAt }),
  }
}
