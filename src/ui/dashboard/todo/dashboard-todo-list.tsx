import { useEffect, useMemo, useRef, useState } from 'react'
import { searchTerms, termsMatch } from '#common/task-query/search-terms.ts'
import { foldLetters } from '#common/text/fold-letters.ts'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { compileItemFilter } from '../items/item-filter.ts'
import { toggleFilter } from '../filters/facet-selection.ts'
import { groupDashboardItems } from '../items/item-sections.ts'
import { foldSyncedCopies, searchedTextsOf } from '../items/provider-items.ts'
import { isProviderItem, type TodoItem } from '../items/todo-item.ts'
import type { OpenPanels } from '../page/use-open-panels.ts'
import { todoListState } from './list-state.ts'
import { ProviderFailures, ReadErrorNotice, SkippedListsNote, TodoPendingNote } from './notices.tsx'
import { LoadMoreButton, LoadMoreSentinel } from './paging.tsx'
import { useProviderReadFailures, type ProviderReadFailure } from './read-failures.ts'
import type { ScopeView } from './scope-menu.tsx'
import { TodoRoom } from './todo-room.tsx'
import { TodoRows } from './todo-rows.tsx'
import { isProviderFilteredOut } from './todo-facets.ts'
import type { TodoScope } from './todo-scope.ts'
import { TodoToolbar, type TodoView } from './todo-toolbar.tsx'
import { useDashboardRefresh } from './use-dashboard-refresh.ts'
import { useTodoItems, type TodoItems } from './use-todo-items.ts'
import styles from './todo.module.css'

export interface DashboardTodoListProps {
  /** What scrolls the list, once it is there. */
  scroller: HTMLElement | null
  view: TodoView
  onViewChange: (changes: Partial<TodoView>) => void
  scope: TodoScope
  onScopeChange: (changes: Partial<TodoScope>) => void
  panels: OpenPanels
}

/**
 * One shared array, because a fresh `[]` as the default on each render would make the `sections`
 * memo recompute each time.
 */
const none: readonly never[] = []

/** The person's issues and pull requests, and what was begun without a task. */
export function DashboardTodoList(props: DashboardTodoListProps) {
  const { scroller, view, onViewChange, scope, onScopeChange, panels } = props
  const { search, groupBy, sort } = view
  const { q = '', filters = none, anyOf = none } = search
  const t = useTranslation()
  const now = useNow()
  const openIds = useMemo(() => new Set(panels.open), [panels.open])
  const todo = useTodoItems(scope)
  const { items, loose, connected } = todo
  const isConnected = connected.length > 0
  const { refresh, isRefreshing } = useDashboardRefresh()
  const { shownFailures, everyProviderFailed } = useProviderReadFailures(todo.repositoryRead)
  // Held here and not in the menu, since the note about skipped lists also opens the menu, at
  // `repos`.
  const [scopeView, setScopeView] = useState<ScopeView | null>(null)
  const [intro, setIntro] = useState<'due' | 'over'>()
  // Decided during render, once, when connecting has settled: `over` if something is connected,
  // otherwise `due`. The `undefined` check keeps this from looping, and a provider connected later
  // leaves `due` in place until `onEndIntro`.
  if (intro === undefined && !todo.isConnecting) setIntro(isConnected ? 'over' : 'due')
  useLogPrimaryInputs(todo)

  const all = useMemo(() => [...items, ...loose], [items, loose])
  const sections = useMemo(() => {
    const terms = searchTerms(q)
    const passes = compileItemFilter(filters, anyOf, now)
    // Provider items are matched on the texts that `searchedTextsOf` gives, loose ones on their
    // title alone, with its letters folded first.
    const isFound = (item: TodoItem) =>
      termsMatch(terms, isProviderItem(item) ? searchedTextsOf(item) : [foldLetters(item.title)])
    const found = all.filter((item) => isFound(item) && passes(item))
    // Only now: a search may mean the copy, and not what else would stand for it.
    const shown = foldSyncedCopies(found, openIds).map(([item]) => item!)
    return groupDashboardItems(shown, groupBy, sort, now)
  }, [all, q, filters, anyOf, openIds, groupBy, sort, now])
  const isLoading = todo.isConnecting || todo.isLoading
  const isEmpty = isConnected || todo.error !== null
  // The order decides: items win over loading, and loading over empty. With 3 items and a read
  // still running this is `listed`; with 0 items, nothing running and one provider connected it is
  // `empty`.
  const connectBranch = items.length > 0 ? 'listed' : isLoading ? 'loading' : isEmpty ? 'empty' : 'noProviders'
  // Takes `items` as well as `sections`, so a filter that hides everything isn't mistaken for
  // having nothing: 5 items and 0 sections give `filtered-loading` during a read and
  // `filtered-empty` after it.
  const state = todoListState({
    hasUnfilteredProviderItems: items.length > 0,
    everyProviderFailed: everyProviderFailed || todo.error !== null,
    connectBranch,
    refreshPending: isRefreshing,
    introDue: intro === 'due',
    groupCount: sections.length,
    feedLoading: isLoading,
  })
  const isFiltered = q !== '' || filters.length + anyOf.length > 0
  const { hasNextPage, isFetchingNextPage, isNextPageFailed, fetchNextPage: onLoadMore } = todo
  // A search that finds little would else read all that there is, and a host that refuses a page be asked again at once.
  const waitsForPress = isFiltered || isNextPageFailed
  const paging = { hasNextPage, isFetchingNextPage, onLoadMore }
  // Keeps the rest of the search and toggles just the exclusion of this provider. Its notice goes
  // because the failures pass through `isProviderFilteredOut` below; the toolbar still gets all of
  // `shownFailures`.
  function filterOut({ providerId, name }: ProviderReadFailure): void {
    onViewChange({ search: { ...search, filters: toggleFilter(filters, `!provider:${providerId}`) } })
    announceText(t('dashboard.todo.providerFailure.filteredOut', { provider: name }))
  }
  return (
    <section aria-label={t('dashboard.tabs.starterTodo')} className={styles.section}>
      {isConnected && (
        <TodoToolbar
          view={view}
          onViewChange={onViewChange}
          items={all}
          connected={connected}
          failures={shownFailures}
          now={now}
          scopeMenu={{ ...todo, scope, onChange: onScopeChange, view: scopeView, onView: setScopeView }}
          isRefreshing={isRefreshing}
          onRefresh={refresh}
        />
      )}
      <ProviderFailures
        failures={shownFailures.filter(({ providerId }) => !isProviderFilteredOut(filters, providerId))}
        onFilterOut={filterOut}
        onRetry={refresh}
        isRetrying={isRefreshing}
      />
      {todo.error && state !== 'failed' && <ReadErrorNotice error={todo.error} onRetry={todo.readAgain} />}
      <SkippedListsNote skipped={todo.skipped} chosen={scope.repos} onChoose={() => setScopeView('repos')} />
      <TodoPendingNote pending={todo.pending} />
      <TodoRoom
        state={state}
        isLoading={isLoading}
        isRefreshing={isRefreshing}
        isConnected={isConnected}
        hasMore={hasNextPage}
        error={todo.error}
        onRetry={todo.error ? todo.readAgain : refresh}
        onEndIntro={() => setIntro('over')}
        onClearSearch={() => onViewChange({ search: {} })}
        scope={scope}
        onScopeChange={onScopeChange}
      />
      {sections.length > 0 && (
        <TodoRows sections={sections} groupBy={groupBy} scroller={scroller} panels={panels} openIds={openIds} />
      )}
      {state === 'list' && todo.isReadingRepositories && <LoadingStatus label={t('dashboard.todo.loadingMore')} />}
      {items.length > 0 && !waitsForPress && (
        <LoadMoreSentinel scrollParent={scroller} loadingLabel={t('dashboard.todo.loadingMore')} {...paging} />
      )}
      {items.length > 0 && waitsForPress && <LoadMoreButton {...paging} />}
    </section>
  )
}

/** Says once per list how long the person had to wait for it, and whether it came from an earlier day. */
function useLogPrimaryInputs({ queries: { issues, pullRequests } }: TodoItems): void {
  // A ref, so that setting it causes no render. It keeps the log to once per mount, even if
  // `isReady` turns false and then true again.
  const isLogged = useRef(false)
  const isReady = !issues.isLoading && !pullRequests.isLoading
  useEffect(() => {
    if (!isReady || isLogged.current) return
    isLogged.current = true
    const sourceOf = (list: { isPlaceholderData: boolean }) => (list.isPlaceholderData ? 'snapshot' : 'network')
    pageLog('startup', 'dashboard todo primary inputs ready', () => ({
      issueCount: issues.data?.pages.reduce((sum, page) => sum + page.issues.length, 0) ?? 0,
      pullRequestCount: pullRequests.data?.pages.reduce((sum, page) => sum + page.pullRequests.length, 0) ?? 0,
      issuesFetchStatus: issues.fetchStatus,
      pullRequestsFetchStatus: pullRequests.fetchStatus,
      issuesSource: sourceOf(issues),
      pullRequestsSource: sourceOf(pullRequests),
    }))
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- what counts is how they stand at that moment
  }, [isReady])
}
