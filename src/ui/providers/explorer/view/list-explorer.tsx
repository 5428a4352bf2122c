import { useState } from 'react'
import { isJiraProvider, providerNames } from '#common/providers/provider-ids.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useRetryFailedPullRequests } from '#ui/providers/data/connections/connection-changes.ts'
import { useIssueList } from '#ui/providers/data/issues/issue-lists.ts'
import { useAllPullRequests, useRepoIssues, useRepoPullRequests } from '#ui/providers/data/lists/pull-request-lists.ts'
import { useRepositoryHostMatches } from '#ui/providers/data/repository-matches.ts'
import { activeFilterCount } from '../criteria/active-filters.ts'
import { localRepositories } from '../scope/repo-scope.ts'
import { ofProvider, toExplorerRead } from '../search/explorer-read.ts'
import { useTextSearch } from '../search/use-text-search.ts'
import { ExplorerResults } from './explorer-results.tsx'
import { FilterBar } from './filter-bar.tsx'
import { IssueScopeFilter, type IssuesScope } from './issue-scope-filter.tsx'
import { useExplorerPanel } from './panel-context.ts'
import { JiraProjectFilter, LinearFilter, noNarrowing, type TrackerNarrowing } from './tracker-filters.tsx'

interface ListExplorerProps {
  /** Those that are listed. */
  providers: readonly ProviderSummary[]
  /** The person has chosen it, and it has no search of its own. */
  tracker?: ProviderSummary
}

/** What all providers list together, or a tracker by itself. */
export function ListExplorer({ providers, tracker }: ListExplorerProps) {
  const t = useTranslation()
  const { chooseProvider, kind, linked, providerPicked, text } = useExplorerPanel()
  const [scope, setScope] = useState<IssuesScope>('mine')
  const [narrowing, narrow] = useState<TrackerNarrowing>(noNarrowing)
  const isOfIssues = kind === 'issue'
  const isOfRepositories = scope === 'repos'

  const filter = tracker && { providerId: tracker.id, ...narrowing.filter }
  const issues = useIssueList({
    enabled: isOfIssues && !isOfRepositories,
    scope: scope === 'all' ? 'all' : 'mine',
    ...(filter && { filter }),
  })
  const repoIssues = useRepoIssues({ enabled: isOfIssues && isOfRepositories })
  const pullRequests = useAllPullRequests(undefined, { enabled: !isOfIssues && !isOfRepositories })
  const repoPullRequests = useRepoPullRequests({ enabled: !isOfIssues && isOfRepositories })
  const ofIssues = isOfRepositories ? toExplorerRead(repoIssues) : toExplorerRead(issues)
  const retry = useRetryFailedPullRequests()
  const allPullRequests = isOfRepositories
    ? toExplorerRead(repoPullRequests)
    : {
        ...toExplorerRead(pullRequests),
        isFetching: pullRequests.isFetching || retry.isPending,
        // The back end repeats a failed answer for a while, unless it is told to ask the hosts anew.
        readAgain: () => retry.mutate(),
      }
  // Hosts list them together, whichever was chosen.
  const ofPullRequests = tracker
    ? { ...allPullRequests, candidates: allPullRequests.candidates.filter(ofProvider(tracker.id)) }
    : allPullRequests
  const baseline = isOfIssues ? ofIssues : ofPullRequests

  const { data: matches } = useRepositoryHostMatches()
  const isSearching = text.trim() !== ''
  const found = useTextSearch({
    kind,
    text,
    providers,
    // A list of everybody's issues is only searched where it is limited to repositories.
    visibility: scope === 'mine' ? 'mine' : 'repository',
    reposOf: (provider) =>
      isOfRepositories ? matches.flatMap(({ remotes }) => localRepositories(remotes, provider)) : [],
    baseline,
    enabled: isSearching,
  })
  const { jiraProjectPicked, linearProjectPicked, linearTeamPicked } = narrowing
  return (
    <>
      <FilterBar
        activeCount={activeFilterCount({
          providerPicked,
          jiraProjectPicked,
          linearProjectPicked,
          linearTeamPicked,
          linked,
          explorer: { type: 'client', scope },
        })}
      >
        <IssueScopeFilter scope={scope} onChange={setScope} tracker={tracker} narrowing={narrowing} />
        {tracker && isJiraProvider(tracker.id) && (
          <JiraProjectFilter provider={tracker} narrowing={narrowing} onChange={narrow} />
        )}
        {tracker?.id === 'linear' && <LinearFilter narrowing={narrowing} onChange={narrow} />}
      </FilterBar>
      {isSearching ? (
        <ExplorerResults
          read={{
            ...baseline,
            isLoading: baseline.isLoading || found.isSearching,
            isFetching: baseline.isFetching || found.isSearching,
            readAgain() {
              found.readAgain()
              baseline.readAgain()
            },
          }}
          candidates={found.candidates}
          providers={providers}
          readOf={found.readOf}
        >
          {found.withMore.map((providerId) => (
            <Button key={providerId} variant="quiet" size="sm" onClick={() => chooseProvider(providerId)}>
              {t('taskDetail.addDialog.provider.moreAt', { provider: providerNames[providerId] })}
            </Button>
          ))}
        </ExplorerResults>
      ) : (
        <ExplorerResults read={baseline} providers={providers} />
      )}
    </>
  )
}
