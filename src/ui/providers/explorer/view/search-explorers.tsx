/*
 * Searches one provider for issues or pull requests and shows the filters above the results. In
 * both explorers, the stored record supplies criteria and a repository scope, the criteria are
 * fitted to the provider's capabilities, and together with the panel's text they form a request.
 * The query runs only when the scope is sufficient and confirmed, and its answer becomes the
 * `read` that feeds both the results and the repository menu. Changes to criteria or scope go
 * through `useExplorerCriteria`, which saves the two together. Counts are asked for separately
 * from the list.
 */
import { useInfiniteQuery, useQueryClient } from '@tanstack/react-query'
import { Tag } from 'lucide-react'
import { useState } from 'react'
import { isSelfHostedProvider } from '#common/providers/provider-ids.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import type { IssueCapabilities, PullRequestCapabilities } from '#common/providers/read-answers.ts'
import type { IssueCriteria, PullRequestCriteria } from '#common/providers/read-requests.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { AddDialogEmptyState } from '#ui/providers/add-dialog/pick-rows.tsx'
import { useEnabledWithAccess } from '#ui/work/hosts/provider-access.ts'
import { useVisibleResult } from '#ui/providers/data/visibility/hidden-scope.ts'
import { hiddenFilters } from '#ui/providers/data/visibility/list-filters.ts'
import { activeFilterCount } from '../criteria/active-filters.ts'
import {
  draftOptions,
  issueLabelOptions,
  issueRelationshipOptions,
  issueStateOptions,
  pullRequestRelationshipOptions,
  pullRequestStateOptions,
  windowOptions,
} from '../criteria/filter-options.ts'
import {
  fitIssueCriteria,
  isOwnIssueSearch,
  issueCriteriaForPreset,
  issueFilterOptions,
  issueOptionCountScopes,
  issueSearchRequest,
} from '../criteria/issue-criteria.ts'
import { defaultPullRequestCriteria, fitPullRequestCriteria } from '../criteria/pull-request-criteria.ts'
import { restoreExplorerRecord, storeExplorerRecord } from '../criteria/stored-record.ts'
import { defaultWindowDays } from '../criteria/time-window.ts'
import { repositoriesOfScope } from '../scope/repo-scope.ts'
import { useRepoScope, type RepoScopeState } from '../scope/use-repo-scope.ts'
import { toExplorerRead } from '../search/explorer-read.ts'
import { filterRows } from '../search/filter-rows.ts'
import {
  issueSearchQuery,
  pullRequestSearchQuery,
  useIssueCounts,
  usePullRequestCounts,
} from '../search/search-queries.ts'
import { normalizeSearchText } from '../search/text-search.ts'
import { ExplorerResults } from './explorer-results.tsx'
import { FilterBar } from './filter-bar.tsx'
import { FilterChip, FilterMenu, SearchableMenu } from './filter-menu.tsx'
import { useExplorerPanel } from './panel-context.ts'
import { RepositoryFilter } from './repository-filter.tsx'
import styles from './explorer.module.css'

interface SearchExplorerProps<Capabilities> {
  provider: ProviderSummary
  capabilities: Capabilities
  /** From the last time. */
  stored: unknown
  /**
   * Takes the whole record, scope and criteria together, and not just the part that changed.
   */
  save: (record: unknown) => void
}

interface Windows {
  updatedAfter?: string
  createdAfter?: string
  text?: string
}

/** What a provider is searched by. Each change is there again the next time. */
function useExplorerCriteria<Criteria extends Windows>(
  { provider, stored, save }: SearchExplorerProps<unknown>,
  initial: (now: number) => Criteria,
) {
  // Read once per mount, so that restoring, saving, time windows and counts all measure from the
  // same moment. With a new time on each render, the windows would keep moving.
  const [now] = useState(() => Date.now())
  // Restored only on the first render. A later change of `stored`, such as the one that follows
  // from `save`, doesn't overwrite what the person has chosen since.
  const [restored] = useState(() => restoreExplorerRecord<Criteria>(stored, provider.id, now))
  const [criteria, setCriteria] = useState(() => restored?.criteria ?? initial(now))
  const scope = useRepoScope(provider, restored)
  return {
    now,
    criteria,
    // Saves `next` and not `criteria`, because the state still has the old value until the next
    // render. The scope is saved along with it, so that the record stays complete.
    apply: (next: Criteria): void => {
      setCriteria(next)
      save(storeExplorerRecord({ ...scope, criteria: next }, now))
    },
    scope: {
      ...scope,
      // Wraps the scope's own setter to store the result beside the current criteria. The setter
      // returns the scope it has taken on; if it returns nothing, nothing is saved. This property
      // has to come after the spread, or the unwrapped setter would win and changes of scope would
      // be lost the next time.
      setRepoScope(next) {
        const chosen = scope.setRepoScope(next)
        if (chosen) save(storeExplorerRecord({ ...chosen, criteria }, now))
        return chosen
      },
    } satisfies RepoScopeState,
  }
}

/** An address, and what no host can search for, is looked for in what is listed. */
const isSearchable = (text: string) => text.trim() === '' || normalizeSearchText(text) !== undefined

export function IssueExplorer(props: SearchExplorerProps<IssueCapabilities>) {
  const { provider, capabilities } = props
  const t = useTranslation()
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const { linked, providerPicked, text } = useExplorerPanel()
  const {
    now,
    criteria: chosen,
    apply,
    scope,
  } = useExplorerCriteria<IssueCriteria>(props, (at) =>
    issueCriteriaForPreset('mine', { now: at, windowDays: defaultWindowDays }),
  )
  // `chosen` stays as the person left it, while the request, the menus and the counts use the
  // fitted criteria. A filter that the provider doesn't support therefore has no effect on the
  // search, even if it was stored.
  const criteria = fitIssueCriteria(chosen, capabilities)
  // Undefined for text that can't be searched for. The request then goes out without text, and the
  // loaded rows are filtered here with `filterRows` instead. Blank text is also left out of the
  // request, but `isSearchable` accepts it, so the rows stay unfiltered.
  const search = normalizeSearchText(text)
  const repos = repositoriesOfScope(scope.repoScope)
  const request = issueSearchRequest({
    providerId: provider.id,
    repos,
    criteria: { ...criteria, ...(search && { text: search }) },
    capabilities,
  })
  const isOwn = isOwnIssueSearch(criteria)
  // A search for the person's own issues is narrow enough without repositories; any other needs at
  // least one. Without either, the query stays disabled.
  const hasScope = isOwn || repos.length > 0
  const enabled = useEnabledWithAccess(hasScope && !scope.needsConfirmation)
  const result = useInfiniteQuery({ ...issueSearchQuery(client, queryClient, request), enabled })
  const rows = result.data?.pages.flatMap(({ issues }) => issues)
  const read = toExplorerRead(useVisibleResult(result, hiddenFilters.allIssues, rows))

  // One flag for all the menus that show counts. The numbers beside the options are fetched only
  // while one of these menus is open, as each option is a search of its own.
  const [isChoosing, setChoosing] = useState(false)
  const ofRows = rows?.flatMap(({ issue }) => issue.labels?.map(({ name }) => name) ?? []) ?? []
  // Chosen labels come first and stay in the menu even if no loaded issue has them, so that they
  // can be unticked. With `bug` chosen and `ui`, `bug` on the rows, the result is `bug`, `ui`.
  // Labels that occur only on pages not loaded yet are absent until those pages arrive.
  const labels = [...new Set([...(criteria.labels ?? []), ...ofRows])]
  const scopes = issueOptionCountScopes(request, issueFilterOptions(capabilities, labels), now)
  const { counts, isCounting } = useIssueCounts(provider.id, scopes, isChoosing && enabled)
  // The total for the whole request, under the key `all` by which it is read below. It doesn't
  // wait for a menu to open, but it is left out for a person's own issues, where `total` then has
  // no count from here.
  const all = useIssueCounts(provider.id, [{ ...request, key: 'all' }], !isOwn && enabled)

  // Shared by the filter menus below, so that opening any of them starts the counting.
  const counted = { isCounting, onOpenChange: setChoosing, onApply: apply }
  const labelsLabel = t('taskDetail.addDialog.phone.provider.filterLabels')
  return (
    <>
      <FilterBar
        activeCount={activeFilterCount({
          providerPicked,
          linked,
          explorer: { type: 'issue', criteria, capabilities, now },
        })}
      >
        <RepositoryFilter provider={provider} scope={scope} candidates={read.candidates} />
        <FilterMenu
          {...counted}
          label={t('taskDetail.addDialog.phone.provider.filterRelationship')}
          options={(custom) => issueRelationshipOptions(t, capabilities, criteria, counts, custom)}
        />
        {capabilities.states && (
          <FilterMenu
            {...counted}
            label={t('taskDetail.addDialog.phone.provider.filterState')}
            options={() => issueStateOptions(t, criteria, counts)}
          />
        )}
        {capabilities.updatedAfter && (
          <FilterMenu
            {...counted}
            label={t('taskDetail.addDialog.phone.provider.filterWindow')}
            options={() => windowOptions(t, criteria, now, counts)}
          />
        )}
        {capabilities.labels && (
          <FilterChip
            label={labelsLabel}
            value={criteria.labels?.join(', ') || t('launcher.explorer.labels.any')}
            icon={<Tag aria-hidden size={12} />}
            onOpenChange={setChoosing}
          >
            <SearchableMenu
              label={labelsLabel}
              placeholder={t('launcher.explorer.labels.search')}
              isCounting={isCounting}
              options={issueLabelOptions(criteria, labels, counts).map((option) => ({
                ...option,
                // The option's own `apply` only builds the next criteria; the outer one sets and
                // saves them.
                onSelect: () => apply(option.apply(now)),
              }))}
            >
              {labels.length === 0 && <p className={styles.note}>{t('launcher.explorer.labels.empty')}</p>}
            </SearchableMenu>
          </FilterChip>
        )}
      </FilterBar>
      <ExplorerResults
        read={read}
        candidates={isSearchable(text) ? read.candidates : filterRows(read.candidates, text)}
        providers={[provider]}
        hasScope={hasScope}
        matches={{ total: all.counts.get('all'), isCounting: all.isCounting }}
        showMine={() =>
          apply({ ...criteria, ...issueCriteriaForPreset('mine', { now, windowDays: defaultWindowDays }) })
        }
        question={scope.needsConfirmation && <ConfirmSelection scope={scope} />}
      />
    </>
  )
}

/**
 * Works like `IssueExplorer`, with three differences: an organization can be the scope, the
 * repository menu appears only if the provider supports it, and the filter menus show no counts,
 * so nothing has to track whether they are open.
 */
export function PullRequestExplorer(props: SearchExplorerProps<PullRequestCapabilities>) {
  const { provider, capabilities } = props
  const t = useTranslation()
  const client = useBackendClient()
  const { linked, providerPicked, text } = useExplorerPanel()
  const {
    now,
    criteria: chosen,
    apply,
    scope,
  } = useExplorerCriteria<PullRequestCriteria>(props, defaultPullRequestCriteria)
  const criteria = fitPullRequestCriteria(chosen, capabilities)
  const search = normalizeSearchText(text)
  const repos = repositoriesOfScope(scope.repoScope)
  const { org } = scope.repoScope
  // The order of the spreads matters: open pull requests are the default, and `states` from the
  // criteria replaces it because it comes later. Repositories and organization are left out when
  // there are none, instead of being sent empty.
  const request = {
    providerId: provider.id,
    ...(repos.length > 0 && { repos }),
    ...(org && { org }),
    criteria: { states: ['open' as const], ...criteria, ...(search && capabilities.text && { text: search }) },
  }
  // Any relationship makes the search a person's own. An empty list counts as none.
  const isOwn = Boolean(criteria.relationships?.length)
  // Unlike for issues, an organization is enough without any repository. With no relationship,
  // repository or organization, nothing is requested.
  const hasScope = isOwn || repos.length > 0 || org !== undefined
  const enabled = useEnabledWithAccess(hasScope && !scope.needsConfirmation)
  const result = useInfiniteQuery({ ...pullRequestSearchQuery(client, request), enabled })
  const read = toExplorerRead(useVisibleResult(result, hiddenFilters.allPullRequests))
  const all = usePullRequestCounts(provider.id, [{ ...request, key: 'all' }], !isOwn && enabled)
  return (
    <>
      <FilterBar
        activeCount={activeFilterCount({
          providerPicked,
          linked,
          explorer: { type: 'pr', criteria, capabilities, now },
        })}
      >
        {capabilities.repositoryScope && (
          <RepositoryFilter
            provider={provider}
            scope={scope}
            candidates={read.candidates}
            // Of several installations, a name alone doesn't tell which is meant.
            offersOrganizations={capabilities.organizationScope && !isSelfHostedProvider(provider.id)}
          />
        )}
        <FilterMenu
          label={t('taskDetail.addDialog.phone.provider.filterRelationship')}
          options={(custom) => pullRequestRelationshipOptions(t, capabilities, criteria, custom)}
          onApply={apply}
        />
        <FilterMenu
          label={t('taskDetail.addDialog.phone.provider.filterState')}
          options={() => pullRequestStateOptions(t, capabilities, criteria)}
          onApply={apply}
        />
        {capabilities.draft && (
          <FilterMenu
            label={t('taskDetail.addDialog.phone.provider.filterDraft')}
            options={() => draftOptions(t, criteria)}
            onApply={apply}
          />
        )}
        {capabilities.updatedAfter && (
          <FilterMenu
            label={t('taskDetail.addDialog.phone.provider.filterWindow')}
            options={() => windowOptions(t, criteria, now)}
            onApply={apply}
          />
        )}
      </FilterBar>
      <ExplorerResults
        read={read}
        candidates={isSearchable(text) ? read.candidates : filterRows(read.candidates, text)}
        providers={[provider]}
        hasScope={hasScope}
        matches={{ total: all.counts.get('all'), isCounting: all.isCounting }}
        showMine={() => apply({ ...criteria, ...defaultPullRequestCriteria(now) })}
        question={scope.needsConfirmation && <ConfirmSelection scope={scope} />}
      />
    </>
  )
}

/** The repositories were chosen under another connection, which may have seen others. */
function ConfirmSelection({ scope: { repoScope, setRepoScope } }: { scope: RepoScopeState }) {
  // Setting the same scope again is the confirmation. It goes through the wrapped setter, so the
  // confirmed scope is also stored with the current criteria. Until then the explorers keep their
  // query and the total count disabled.
  const t = useTranslation()
  return (
    <AddDialogEmptyState
      action={
        <Button variant="primary" onClick={() => setRepoScope(repoScope)}>
          {t('taskDetail.addDialog.provider.confirmUse')}
        </Button>
      }
    >
      {t('taskDetail.addDialog.provider.confirmSelection')}
    </AddDialogEmptyState>
  )
}
