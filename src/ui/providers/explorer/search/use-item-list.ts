import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import type { ProviderFilter } from '#common/providers/read-requests.ts'
import { useRetryFailedPullRequests } from '#ui/providers/data/connections/connection-changes.ts'
import { useIssueList } from '#ui/providers/data/issues/issue-lists.ts'
import { useAllPullRequests, useRepoIssues, useRepoPullRequests } from '#ui/providers/data/lists/pull-request-lists.ts'
import { itemsInRepositories, type HostedRepository } from '../scope/list-repositories.ts'
import type { NamedRepository } from '../scope/repository-key.ts'
import { longListsOf } from '#ui/providers/data/lists/skipped-lists.ts'
import { useClosedPullRequests } from './closed-pull-requests.ts'
import { ofProvider, toExplorerRead, type ExplorerRead } from './explorer-read.ts'
import type { OpenOrClosed } from './text-search.ts'

export type ItemScope = 'mine' | 'repos' | 'all'

interface ItemList {
  kind: 'issue' | 'pr'
  providers: readonly ProviderSummary[]
  /** The tracker, when its items are listed alone. */
  tracker: ProviderSummary | undefined
  /** The filter for the tracker's items. */
  filter: Omit<ProviderFilter, 'providerId'>
  scope: ItemScope
  /** Whether open or closed pull requests are listed. */
  state: OpenOrClosed
  /** The person has chosen them. */
  picked: readonly HostedRepository[]
  /** Where a provider is searched. */
  reposOf: (provider: ProviderSummary) => readonly NamedRepository[]
}

/** What providers list without a search for a text. */
export function useItemList({ kind, providers, tracker, filter, scope, state, picked, reposOf }: ItemList) {
  const isOfRepositories = scope === 'repos'
  const lists = (list: ItemList['kind'], ofRepositories: boolean) =>
    kind === list && isOfRepositories === ofRepositories && (list === 'issue' || state === 'open')
  // However many open items they have: somebody asks for these.
  const params = { includeRepos: picked.map(({ owner, name }) => `${owner}/${name}`) }
  const issues = useIssueList({
    enabled: lists('issue', false),
    scope: scope === 'all' ? 'all' : 'mine',
    ...(tracker && { filter: { providerId: tracker.id, ...filter } }),
  })
  const repoIssues = useRepoIssues({ params, enabled: lists('issue', true) })
  const pullRequests = useAllPullRequests(undefined, { enabled: lists('pr', false) })
  const repoPullRequests = useRepoPullRequests({ params, enabled: lists('pr', true) })
  const retry = useRetryFailedPullRequests()
  const hasNarrowScope = isOfRepositories || picked.length > 0
  const closed = useClosedPullRequests({
    scopes: providers
      .map((provider) => ({ providerId: provider.id, repos: reposOf(provider) }))
      .filter(({ repos }) => !hasNarrowScope || repos.length > 0),
    visibility: isOfRepositories ? 'repository' : 'mine',
    enabled: kind === 'pr' && state === 'closed',
  })

  function findRead(): ExplorerRead {
    if (kind === 'issue') return isOfRepositories ? toExplorerRead(repoIssues) : toExplorerRead(issues)
    if (state === 'closed') return closed
    if (isOfRepositories) return toExplorerRead(repoPullRequests)
    return {
      ...toExplorerRead(pullRequests),
      isFetching: pullRequests.isFetching || retry.isPending,
      // The back end repeats a failed answer for a while, unless it is told to ask the hosts anew.
      readAgain: () => retry.mutate(),
    }
  }
  const read = findRead()
  // Most lists hold the items of all hosts, whichever was chosen.
  const ofTracker = tracker ? read.candidates.filter(ofProvider(tracker.id)) : read.candidates
  return {
    read: { ...read, candidates: itemsInRepositories(ofTracker, picked) },
    listed: ofTracker,
    skipped: longListsOf(
      'skippedRepos',
      lists('pr', true) ? repoPullRequests.data : undefined,
      lists('issue', true) ? repoIssues.data : undefined,
    ),
  }
}
