/*
 * Holds the scope, state, repositories and narrowing of an explorer and turns them into a list or
 * a search. `useItemList` reads the plain list, and `useTextSearch` takes that read as its
 * baseline and adds what a typed text finds. The filters in the bar change the state here, which
 * goes into both hooks on the next render. `ExplorerResults` then shows either the plain read or a
 * read put together from both.
 */
import { Info } from 'lucide-react'
import { useState } from 'react'
import { isGitHostProvider, isJiraProvider, providerNames } from '#common/providers/provider-ids.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { skippedListsNoteText } from '#ui/providers/data/lists/skipped-lists.ts'
import { useRepositoryHostMatches } from '#ui/providers/data/repository-matches.ts'
import { activeFilterCount } from '../criteria/active-filters.ts'
import { hostedRepositoryKey, repositoriesOfItems, type HostedRepository } from '../scope/list-repositories.ts'
import { localRepositories } from '../scope/repo-scope.ts'
import { restoreNarrowing, storeNarrowing } from '../scope/stored-project.ts'
import { noNarrowing, type TrackerNarrowing } from '../scope/tracker-projects.ts'
import type { OpenOrClosed } from '../search/text-search.ts'
import { useItemList, type ItemScope } from '../search/use-item-list.ts'
import { useTextSearch } from '../search/use-text-search.ts'
import styles from './explorer.module.css'
import { ExplorerResults } from './explorer-results.tsx'
import { FilterBar } from './filter-bar.tsx'
import { IssueScopeFilter } from './issue-scope-filter.tsx'
import { ListRepositoryFilter, StateFilter } from './list-filters.tsx'
import { useExplorerPanel } from './panel-context.ts'
import { JiraProjectFilter, LinearFilter } from './tracker-filters.tsx'

interface ListExplorerProps {
  /** The providers whose items are listed. */
  providers: readonly ProviderSummary[]
  /** The person has chosen it, and it has no search of its own. */
  tracker?: {
    provider: ProviderSummary
    /** From the last time. */
    stored: unknown
    /**
     * Takes the narrowing in its stored form, as `storeNarrowing` returns it.
     */
    save: (record: unknown) => void
  }
}

/** What all providers list together, or a tracker by itself. */
export function ListExplorer({ providers, tracker: own }: ListExplorerProps) {
  const t = useTranslation()
  const { chooseProvider, kind, linked, providerPicked, text } = useExplorerPanel()
  const tracker = own?.provider
  const [scope, setScope] = useState<ItemScope>('mine')
  const [state, setState] = useState<OpenOrClosed>('open')
  // Holds the repositories as they were chosen; what counts is `picked`, worked out below.
  const [chosen, choose] = useState<readonly HostedRepository[]>([])
  // Restored once, when the component mounts. Another `own` on a later render doesn't replace the
  // narrowing, so changing trackers needs a new mount.
  const [narrowing, setNarrowing] = useState(() => (own ? restoreNarrowing(own.stored, own.provider) : noNarrowing))
  const isOfRepositories = scope === 'repos'

  const { data: matches } = useRepositoryHostMatches()
  // Finds the provider's repositories among the local remotes and marks each with the provider's
  // id, by which `reposOf` later tells them apart.
  const localOf = (provider: ProviderSummary) =>
    matches
      .flatMap(({ remotes }) => localRepositories(remotes, provider))
      .map((each): HostedRepository => ({ ...each, providerId: provider.id }))
  const local = providers.flatMap(localOf)
  // In the scope 'repos' a chosen repository counts only if it is in this set. `chosen` itself
  // isn't cut down, so the choice is back when the scope changes again.
  const localKeys = new Set(local.map(hostedRepositoryKey))
  // Another scope may have offered more.
  const picked = isOfRepositories ? chosen.filter((each) => localKeys.has(hostedRepositoryKey(each))) : chosen
  // Picked repositories go first, then all local ones in the scope 'repos', otherwise none. With
  // nothing picked, 'repos' gives all local repositories of the provider and 'mine' gives an empty
  // list. `installation` is left out where it isn't set, so no key with undefined is passed on.
  const reposOf = ({ id }: ProviderSummary) =>
    (picked.length > 0 ? picked : isOfRepositories ? local : [])
      .filter(({ providerId }) => providerId === id)
      .map(({ owner, name, installation }) => ({ owner, name, ...(installation && { installation }) }))

  const { filter, jiraProjectPicked, linearProjectPicked, linearTeamPicked } = narrowing
  // Read during a search as well: it is the baseline of the search and supplies its paging.
  const {
    read: baseline,
    listed,
    skipped,
  } = useItemList({
    kind,
    providers,
    tracker,
    filter,
    scope,
    state,
    picked,
    reposOf,
  })
  // A text of nothing but spaces shows the plain list.
  const isSearching = text.trim() !== ''
  // Called on every render, as hooks must be; `enabled` is what turns the search off.
  const found = useTextSearch({
    kind,
    text,
    providers,
    state,
    // A list of everybody's issues is only searched where it is limited to repositories.
    visibility: scope === 'mine' ? 'mine' : 'repository',
    reposOf,
    requireRepoScope: picked.length > 0,
    baseline,
    enabled: isSearching,
  })
  // The picked names are passed in lower case, so "Ada/Busy" becomes "ada/busy". The note is shown
  // only with the plain list.
  const leftOut = skippedListsNoteText(
    t,
    skipped,
    picked.map(({ owner, name }) => `${owner}/${name}`.toLowerCase()),
  )
  // Only a Jira Server tracker has its narrowing saved. For others it lasts as long as the
  // component is mounted.
  function narrow(next: TrackerNarrowing): void {
    setNarrowing(next)
    if (own?.provider.id === 'jiraServer') own.save(storeNarrowing(next, own.provider))
  }
  // The state is counted as a filter only when it is 'closed', since 'open' is where it starts.
  // During a search, pages and `hasMore` are those of the baseline, the candidates are those of
  // the search, and loading lasts until both are done. `readOf` lets each provider's failure be
  // judged by itself.
  return (
    <>
      <FilterBar
        activeCount={activeFilterCount({
          providerPicked,
          jiraProjectPicked,
          linearProjectPicked,
          linearTeamPicked,
          linked,
          explorer: {
            type: 'client',
            scope,
            repoPicked: picked.length > 0,
            ...(state === 'closed' && { prState: state }),
          },
        })}
      >
        <IssueScopeFilter scope={scope} onChange={setScope} tracker={tracker} narrowing={narrowing} />
        {providers.some(({ id }) => isGitHostProvider(id)) && (
          <ListRepositoryFilter
            offered={isOfRepositories ? local : [...local, ...repositoriesOfItems(listed)]}
            picked={picked}
            onChange={choose}
          />
        )}
        {kind === 'pr' && <StateFilter state={state} onChange={setState} />}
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
            // Both reads are repeated, because a failure in either can leave items missing from
            // the search.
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
        <>
          {leftOut && (
            <p role="note" className={styles.catalogueLine}>
              <Info aria-hidden className={iconClass('sm')} />
              {leftOut}
            </p>
          )}
          <ExplorerResults read={baseline} providers={providers} />
        </>
      )}
    </>
  )
}
